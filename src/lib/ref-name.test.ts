import { expect, test } from "vitest";
import { isValidGitRefName } from "./ref-name";

test("refuses and takes the names that git refuses and takes", () => {
  const refused = [
    "",
    "@",
    "-x",
    "/x",
    "x/",
    "x.",
    "a..b",
    "a//b",
    "a@{b",
    "a b",
    "a~b",
    "a^b",
    "a:b",
    "a?b",
    "a*b",
    "a[b",
  ].concat("a\\b", "a/.b", "a/b.lock", "x.lock", "a\nb", "a\x7fb");
  const taken = ["main", "feature/login", "release-2.0", "a@b", "a.lock.b", "größe"];
  expect(refused.filter(isValidGitRefName)).toEqual([]);
  expect(taken.filter(isValidGitRefName)).toEqual(taken);
});
