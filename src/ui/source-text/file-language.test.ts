/*
 * Pins how file names map to languages, among them bare names, mixed case, several dots, and the
 * inherited property name "constructor", which must stay plain text.
 */
import { expect, it } from "vitest";
import { languageForFilename } from "./file-language";

it.each([
  ["Dockerfile.dev", "dockerfile"],
  ["dev.Dockerfile", "dockerfile"],
  ["GNUmakefile", "makefile"],
  ["Makefile.am", "text"],
  ["index.TS", "typescript"],
  ["Cargo.lock", "toml"],
  [".env", "bash"],
  ["go", "go"],
  ["archive.tar.gz", "text"],
  ["README", "text"],
  ["a.constructor", "text"],
])("reads %s as %s", (name, language) => {
  expect(languageForFilename(name)).toBe(language);
});
