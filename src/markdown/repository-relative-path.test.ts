/*
 * Pins down how targets in a repository's files become paths, which of them count as repository
 * files at all, and which slug a heading gets. All three are plain functions from strings to
 * strings or booleans, so tables of examples suffice.
 */
import { expect, test } from "vitest";
import { headingSlug } from "./anchored-heading";
import { isRepoRelativeHref, isRepoRelativeSrc, resolveRepoRelativePath } from "./repository-relative-path";

// Steps above the root stop there, query and fragment are dropped, and escapes are decoded.
// "50%.md" is no valid escape, so decoding throws and the target comes back as written.
test.each([
  ["docs/guide/README.md", "../img/a.png", "docs/img/a.png"],
  ["docs/guide/README.md", "./b.md", "docs/guide/b.md"],
  ["docs/guide/README.md", "/logo.png", "logo.png"],
  ["docs/guide/README.md", "../../../x.md", "x.md"],
  ["a b/100%.md", "my%20file.png?raw=true#part", "a b/my file.png"],
  ["README.md", "50%.md", "50%.md"],
])("in %s the target %s is %s", (filePath, target, path) => {
  expect(resolveRepoRelativePath(filePath, target)).toBe(path);
});

test("only what is neither in the page, on the site nor elsewhere is a file of the repository", () => {
  const hrefs = [
    "setup.md#install",
    "",
    "#install",
    "?plain=1",
    "/search",
    "HTTPS://x.example",
    "mailto:ada@x.example",
  ];
  // A leading slash is where the two differ: "/search" is a page of the site, "/logo.png" below a
  // file of the repository.
  expect(hrefs.filter(isRepoRelativeHref)).toEqual(["setup.md#install"]);
  const sources = [
    "a.png",
    "/logo.png",
    "https://x.example/a.png",
    "//x.example/a.png",
    "data:image/png;base64,AA",
  ];
  expect(sources.filter(isRepoRelativeSrc)).toEqual(["a.png", "/logo.png"]);
});

test.each([
  ["Hello, World!", "hello-world"],
  ["Version 2.0 Notes", "version-20-notes"],
  ["Überblick", "überblick"],
  ["🚀 A & B", "a-b"],
  [" - - ", ""],
])("the heading %s is linked to as #%s", (text, slug) => {
  expect(headingSlug(text)).toBe(slug);
});
