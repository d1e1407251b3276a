// @vitest-environment jsdom
import { act, renderHook } from "@testing-library/react";
import { expect, it } from "vitest";
import { forgetPrivateMemory } from "@/device/private-memory";
import { repoCoordinate } from "@/events/coordinates";
import { useRepoListState } from "./list-view-state";

/**
 * Arguments after the first are the confirmed maintainers: copyOf("ada", "ada", "ben") is the copy
 * of ada, with ada and ben confirmed.
 */
const copyOf = (selected: string, ...maintainers: string[]) => ({
  selectedCoordinate: repoCoordinate(selected, "gate"),
  confirmedMaintainerCoordinates: maintainers.map((pubkey) => repoCoordinate(pubkey, "gate")),
});

it("keeps what is being typed when further maintainers become known, and shares it with their copies", () => {
  const { result, rerender } = renderHook((repo) => useRepoListState(repo, "issues"), {
    initialProps: copyOf("ada", "ada"),
  });
  const type = (searchQuery: string) => act(() => result.current.update({ searchQuery }));
  const searchIn = (...copy: Parameters<typeof copyOf>) => {
    rerender(copyOf(...copy));
    return result.current.state.searchQuery;
  };
  type("hing");
  // The longer list of maintainers makes new keys, but the text is still found under the key of
  // ada.
  expect(searchIn("ada", "ada", "ben")).toBe("hing");
  type("hinge");
  // Found because "hinge" was typed while ben was a maintainer, and so was written under both
  // keys.
  expect(searchIn("ben", "ben")).toBe("hinge");
  expect(searchIn("jonas", "jonas")).toBe("");
  // Both must be maintainers again here, or the reset would delete one key only.
  searchIn("ben", "ada", "ben");
  act(() => result.current.reset());
  expect(searchIn("ada", "ada")).toBe("");
  type("owl");
  forgetPrivateMemory("ada");
  expect(searchIn("ada", "ada")).toBe("");
});
