/*
 * Checks which patch of a series patchSnippetSource cuts a commented line from, with three
 * one-line patches of which the last touches another file.
 */
import { expect, it } from "vitest";
import { patchEvent } from "@/events/items/patch-event";
import { sampleEvent } from "@/events/sample-event";
import { patchSnippetSource } from "./inline-snippets";

/** A patch that puts one line in place of another. */
function patch(commit: string, path: string, before: string, after: string) {
  const content = [
    `From ${commit} Mon Sep 17 00:00:00 2001`,
    "From: Elif <elif@people.example>",
    `Subject: [PATCH] ${after}`,
    "",
    "---",
    `diff --git a/${path} b/${path}`,
    `--- a/${path}`,
    `+++ b/${path}`,
    "@@ -1 +1 @@",
    `-${before}`,
    `+${after}`,
    "",
  ].join("\n");
  return patchEvent(sampleEvent({ kind: 1617, id: commit, content, tags: [["commit", commit]] }));
}

it("a comment on all that a series changes shows its lines, whichever patch they come from", async () => {
  const series = [
    patch("c1", "roses.txt", "red", "white"),
    patch("c2", "roses.txt", "white", "yellow"),
    patch("c3", "trees.txt", "oak", "elm"),
  ];
  const [first] = series;
  if (!first) throw new Error("no patch");
  const read = async (commitId: string, side?: "del") => {
    const snippet = await patchSnippetSource(series, first)("roses.txt", [1, 1], side, commitId);
    return snippet?.find(({ prefix }) => prefix === (side ? "-" : "+"))?.content;
  };
  // c3 leaves roses.txt alone, so the search moves to the earlier patches: backwards for new
  // lines, where c2 comes first with yellow, and forwards for deleted ones, where c1 comes first
  // with red. c1 changes the file itself, so its own new line is found at once.
  expect(await read("c3")).toBe("yellow");
  expect(await read("c3", "del")).toBe("red");
  expect(await read("c1")).toBe("white");
});
