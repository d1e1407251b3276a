/*
 * Puts each text through all three functions, to show side by side how they treat port and closing
 * slash.
 */
import { expect, it } from "vitest";
import { displayUrlHostPath, urlHostAndPath, urlHostname } from "./url-text";

// The "git@" form has no scheme, so it doesn't parse and comes back unchanged.
it.each([
  ["https://git.example:8443/a/b.git/", "git.example", "git.example/a/b.git/", "git.example:8443/a/b.git"],
  ["https://git.example/", "git.example", "git.example", "git.example"],
  [
    "git@git.example:a/b.git",
    "git@git.example:a/b.git",
    "git@git.example:a/b.git",
    "git@git.example:a/b.git",
  ],
])("%s", (text, hostname, hostAndPath, withPort) => {
  expect([urlHostname(text), urlHostAndPath(text), displayUrlHostPath(text)]).toEqual([
    hostname,
    hostAndPath,
    withPort,
  ]);
});
