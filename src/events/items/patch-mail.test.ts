import { describe, expect, it } from "vitest";
import { extractPatchDiff, extractPatchMessage, isCoverLetterSubject } from "./patch-mail";

const mail = (...lines: string[]) =>
  ["From 1234 Mon Sep 17 00:00:00 2001", "From: A <a@b.example>", ...lines].join("\n");
const diff = ["diff --git a/x b/x", "--- a/x", "+++ b/x", "+Subject: [PATCH] not this"];

describe("extractPatchMessage", () => {
  it.each([
    [
      "subject and body",
      ["Subject: [PATCH 2/5] Add parser", "", "It reads.", "", "Twice.", "---", " x | 2 ++"],
      "Add parser\n\nIt reads.\n\nTwice.",
    ],
    [
      "aligned diffstat",
      ["Subject: [PATCH] Add", "", "Why", "---", " long.ts |  3 +", " x.ts    | 12 ++"],
      "Add\n\nWhy",
    ],
    ["changed binary file", ["Subject: [PATCH] Add", "", "---", " a.png | Bin 0 -> 12 bytes"], "Add"],
    ["diffstat right after the subject", ["Subject: [PATCH] Add", " x | 2 ++"], "Add"],
    [
      "body right after the subject",
      ["Subject: [PATCH] Add", "Why", "Signed-off-by: A"],
      "Add\n\nWhy\nSigned-off-by: A",
    ],
    [
      "folded subject",
      ["Subject: [PATCH v2 1/2] One long", " subject line", "", "Why"],
      "One long subject line\n\nWhy",
    ],
    [
      "encoded subject with its mail headers",
      [
        "Subject: [PATCH] =?UTF-8?q?F=C3=BCr=20alle?=",
        " =?UTF-8?b?IOaXpeacrA==?=",
        "MIME-Version: 1.0",
        "Content-Type: text/plain; charset=UTF-8",
        "Content-Transfer-Encoding: 8bit",
        "",
        "Größe",
      ],
      "Für alle 日本\n\nGröße",
    ],
    ["no subject", ["Hello"], undefined],
  ])("reads a mail with %s", (_, lines, message) => {
    expect(extractPatchMessage(mail(...lines, ...diff))).toBe(message);
    expect(extractPatchMessage(mail(...lines, ...diff).replaceAll("\n", "\r\n"))).toBe(message);
  });

  it("stays quick on hostile text", () => {
    const hostile = `Subject: [PATCH] ${"=?a?q?".repeat(20_000)}\n ${" | ".repeat(50_000)}\n${"-".repeat(100_000)}`;
    const start = performance.now();
    extractPatchMessage(hostile);
    expect(performance.now() - start).toBeLessThan(5000);
  });
});

it("cuts the diff out of the mail", () => {
  expect(extractPatchDiff(mail("Subject: [PATCH] x", "", ...diff, ""))).toBe(diff.join("\n"));
  expect(extractPatchDiff("no diff")).toBe("");
});

it.each([
  ["[PATCH 0/4] Series", true],
  ["[PATCH RFC 0/12] x", true],
  ["[PATCH v2 00/12] x", true],
  ["[PATCH 1/4] x", false],
  ["[PATCH 10/14] x", false],
  ["[PATCH] x", false],
])("%s is a cover letter: %s", (subject, expected) => {
  expect(isCoverLetterSubject(subject)).toBe(expected);
});
