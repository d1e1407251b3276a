/*
 * Checks that a link's content is resolved from the folder that holds the link, and that absolute
 * paths or too many ".." give undefined.
 */
import { expect, test } from "vitest";
import { linkTarget } from "./linked-file";

test.each([
  ["README.md", "docs/README.md", "docs/README.md"],
  ["docs/README.md", "../README.md", "README.md"],
  ["docs/latest", "./v2//", "docs/v2"],
  ["docs/all", "..", ""],
  ["docs/secret", "../../secret", undefined],
  ["passwords", "/etc/passwd", undefined],
])("a symbolic link at %s to %s leads to %s", (path, content, target) => {
  expect(linkTarget(path, new TextEncoder().encode(content))).toBe(target);
});
