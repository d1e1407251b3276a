import { expect, it } from "vitest";
import { legacyDestination } from "./legacy-paths";

it.each([
  ["/r/alice/docs", "/alice/docs?a=1#b"],
  ["/e//other.example/x", "/other.example/x?a=1#b"],
  ["/p/\\other.example/x", "/other.example/x?a=1#b"],
  ["/repo/hello%20world", "/search?a=1&q=hello+world#b"],
  ["/search/hello", "/search?a=1&q=hello#b"],
  ["/repos/anything", "/search?a=1#b"],
  ["/repo/", null],
  ["/alice/docs/pr/12", "/alice/docs/prs/12?a=1#b"],
  ["/alice/docs/proposals/12/files", "/alice/docs/prs/12/files?a=1#b"],
  ["/alice/pr/issues", "/alice/prs/issues?a=1#b"],
  ["/alice/pr", null],
  ["/alice/docs/tree/main/proposals/0001.md", null],
  ["/alice/docs/tree/pr/readme", null],
  ["/alice/docs/issues/12", null],
])("%s leads to %s", (path, to) => {
  expect(legacyDestination(path, "?a=1", "#b")).toEqual(to && { kind: "redirect", to });
});

it("leaves an naddr to be decoded", () => {
  expect(legacyDestination("/naddr1xyz/proposals/abc", "", "")).toEqual({
    kind: "naddr",
    naddr: "naddr1xyz",
    subPath: "prs/abc",
  });
  expect(legacyDestination("/naddr1xyz", "", "")).toBeNull();
});
