import { describe, expect, it } from "vitest";
import {
  coordinatePubkey,
  decodeRepoCoordinate,
  parseCoordinate,
  parseRepoCoordinateParts,
} from "./coordinates";

const PUBKEY = "ab".repeat(32);

describe("readers of coordinates", () => {
  it.each([
    [`30617:${PUBKEY}:my:repo`, { decode: "my:repo", parts: "my:repo", any: "my:repo", pubkey: PUBKEY }],
    [`30617:${PUBKEY.toUpperCase()}:r`, { decode: "r", parts: undefined, any: "r", pubkey: undefined }],
    [`30618:${PUBKEY}:r`, { decode: undefined, parts: "r", any: "r", pubkey: PUBKEY }],
    [`30617:${PUBKEY}:`, { decode: undefined, parts: undefined, any: undefined, pubkey: PUBKEY }],
    [`30617:${PUBKEY}`, { decode: undefined, parts: undefined, any: undefined, pubkey: undefined }],
    ["30617:somebody:r", { decode: undefined, parts: undefined, any: "r", pubkey: undefined }],
    [`repo:${PUBKEY}:r`, { decode: undefined, parts: "r", any: undefined, pubkey: PUBKEY }],
    ["", { decode: undefined, parts: undefined, any: undefined, pubkey: undefined }],
  ])("%s", (text, expected) => {
    expect({
      decode: decodeRepoCoordinate(text)?.identifier,
      parts: parseRepoCoordinateParts(text)?.dTag,
      any: parseCoordinate(text)?.dTag,
      pubkey: coordinatePubkey(text),
    }).toEqual(expected);
  });

  it("reads the leading digits of the kind", () => {
    expect(parseCoordinate("30617x:p:d")).toEqual({ kind: 30617, pubkey: "p", dTag: "d" });
  });
});
