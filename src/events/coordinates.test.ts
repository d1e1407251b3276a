/*
 * Checks that coordinates are read strictly, whatever their identifier holds, and written back in
 * a single form.
 */
import { expect, it } from "vitest";
import { decodeRepoCoordinate, parseCoordinate, repositoryOwners, toRepoCoordinate } from "./coordinates";

const PUBKEY = "ab".repeat(32);

// Colons and line breaks belong to the identifier, and capitals in the key are lowered. A leading
// zero in the kind is refused.
it.each([
  [`30617:${PUBKEY}:my:repo\nof old`, "my:repo\nof old"],
  [`30617:${PUBKEY.toUpperCase()}:Repo`, "Repo"],
  [`30618:${PUBKEY}:r`, undefined],
  [`30617x:${PUBKEY}:r`, undefined],
  [`030617:${PUBKEY}:r`, undefined],
  [`repo:${PUBKEY}:r`, undefined],
  [`30617:${PUBKEY}:`, undefined],
  [`30617:${PUBKEY}`, undefined],
  [`30617:${PUBKEY}0:r`, undefined],
  ["30617:somebody:r", undefined],
  [undefined, undefined],
])("%j names the repository %j", (text, identifier) => {
  // Where no identifier is expected, the && passes undefined on, so both functions must return
  // exactly that.
  expect(decodeRepoCoordinate(text)).toEqual(identifier && { pubkey: PUBKEY, identifier });
  expect(toRepoCoordinate(text)).toBe(identifier && `30617:${PUBKEY}:${identifier}`);
});

it("reads coordinates of other kinds, and names each owner once", () => {
  expect(parseCoordinate(`32267:${PUBKEY}:app`)).toEqual({ kind: 32267, pubkey: PUBKEY, identifier: "app" });
  expect(repositoryOwners([`30617:${PUBKEY}:a`, `30617:${PUBKEY}:b`])).toEqual([PUBKEY]);
});
