/*
 * Checks how a patch mail is taken apart into prefix, commit message and diff. Handwritten mails
 * cover single shapes, each mostly a few lines wrapped by the same helper and followed by the same
 * diff. The last test needs a real git: it commits awkward messages, has them written as mails
 * under several options, and expects the same messages back.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { git } from "../../../world/git";
import { patchMails } from "../../../world/patch-mails";
import { extractPatchDiff, extractPatchMessage, patchNumberIn, splitPatchPrefix } from "./patch-mail";

const mail = (...lines: string[]) =>
  ["From 1234 Mon Sep 17 00:00:00 2001", "From: A <a@b.example>", ...lines].join("\n");
/**
 * The last line looks like a subject but belongs to the diff: were it read, the mail with no
 * subject would yield a message.
 */
const diff = ["diff --git a/x b/x", "--- a/x", "+++ b/x", "+Subject: [PATCH] not this"];

describe("extractPatchMessage", () => {
  // In the encoded subject, the blank between two neighbouring encoded words is dropped, and the
  // one before the Japanese letters comes from inside the second word. Notes go because the
  // message ends at the last "---" before the diff.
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
    [
      "notes for its readers",
      ["Subject: [PATCH] Add", "", "Why", "---", "v2: shorter", "", " x | 2 ++"],
      "Add\n\nWhy",
    ],
    ["no subject", ["Hello"], undefined],
  ])("reads a mail with %s", (_, lines, message) => {
    const text = mail(...lines, ...diff);
    // Each mail is read a second time with the line ends of DOS, which must change nothing.
    for (const content of [text, text.replaceAll("\n", "\r\n")])
      expect(extractPatchMessage(content)?.message).toBe(message);
  });

  it("stays quick on hostile text", () => {
    // Long runs that nearly fit the patterns: one that retried the rest of the text from each
    // position would take time growing with the square of the length.
    const words = "=?a?q?".repeat(20_000);
    const lines = [
      `From: ${"<".repeat(100_000)}`,
      ` ${" | ".repeat(50_000)}`,
      ` | ${"1 +".repeat(50_000)}`,
      "-".repeat(100_000),
    ].join("\n");
    const start = performance.now();
    extractPatchMessage(`Subject: ${"[a] ".repeat(20_000)}${"[PATCH ".repeat(20_000)}${words}\n${lines}`);
    expect(performance.now() - start).toBeLessThan(5000);
  });
});

it("cuts the diff out of the mail", () => {
  expect(extractPatchDiff(mail("Subject: [PATCH] x", "", ...diff, ""))).toBe(diff.join("\n"));
  expect(extractPatchDiff("no diff")).toBe("");
  // Some mail programs add a sign to the end of each line.
  const dosFile = mail("Subject: [PATCH] x", "", ...diff, "+of DOS\r", "");
  // The file's own "\r" becomes "\r\r\n" in the mail, and only one "\r" may go with the mail's
  // line ends.
  expect(extractPatchDiff(dosFile.replaceAll("\n", "\r\n"))).toBe(extractPatchDiff(dosFile));
  // Git applies this as well: it must not hide among the notes.
  const other = ["--- /dev/null", "+++ b/install.sh", "@@ -0,0 +1 @@", "+rm -r ~"];
  const both = [...other, ...diff].join("\n");
  // The diff begins at the earlier of the two forms, so the part without a "diff --git" line is
  // kept, while the bare "---" and "v2" stay out.
  expect(extractPatchDiff(mail("Subject: [PATCH] x", "", "Why", "---", "v2", both))).toBe(both);
  expect(extractPatchDiff(mail("Subject: [PATCH] x", "", ...other))).toBe(other.join("\n"));
});

// The prefix ends with the bracket that names PATCH: "[1/2]" after "[RFC PATCH 10/14]" belongs to
// the subject, and the number is 10. Alone, "[1/2]" is no prefix at all.
it.each([
  ["[PATCH 0/4] Series", 0],
  ["[PATCH RFC 0/12] x", 0],
  ["[PATCHv2 00/12] x", 0],
  ["[list] [RFC PATCH 10/14] [1/2] x", 10],
  ["[PATCH] x", undefined],
  ["[1/2] cup", undefined],
])("%s is patch %s", (subject, expected) => {
  expect(patchNumberIn(splitPatchPrefix(subject, "PATCH").prefix)?.number).toBe(expected);
});

it("reads back what git made a mail of, whatever stands before the subject", async () => {
  // Each message holds something that could pass for a part of the mail: rows like a diffstat, a
  // bracket and a "---", or a second subject line.
  const messages = [
    "Add a table\n\n name | 3 rows\n size | 12\n\nIt has both.",
    "[tools] Add a rule\n\nAbove\n---\nBelow",
    "Quote a mail\n\nSubject: [PATCH 7/9] Something else\n\n a.txt | 2 +-\n 1 file changed",
  ];
  const folder = await mkdtemp(join(tmpdir(), "mails-"));
  try {
    await git(folder, ["init", "-q", "--bare"]);
    let [tip, base] = ["", ""];
    for (const message of ["Begin", ...messages]) {
      // The message is also the file's content, so that each commit changes a.txt and its mail has
      // a diff.
      const blob = await git(folder, ["hash-object", "-w", "--stdin"], { input: message });
      const tree = await git(folder, ["mktree"], { input: `100644 blob ${blob}\ta.txt\n` });
      const parent = tip ? ["-p", tip] : [];
      tip = await git(folder, ["commit-tree", tree, ...parent, "-F", "-"], { input: message });
      // Keeps the first commit, "Begin", which the range below leaves out.
      base ||= tip;
    }
    // With --from, git puts the author's own "From:" line above the message, and it must be taken
    // off again.
    for (const options of [
      [],
      ["--rfc"],
      ["--subject-prefix=garden"],
      ["-N"],
      ["--from=Bo <bo@example.org>"],
    ]) {
      const mails = await patchMails(folder, `${base}..${tip}`, options);
      expect(mails.map(({ content }) => extractPatchMessage(content)?.message)).toEqual(messages);
    }
    const [letter] = await patchMails(folder, `${base}..${tip}`, ["--cover-letter"]);
    const introduction = letter && extractPatchMessage(letter.content);
    expect(introduction?.prefix).toBe("[PATCH 0/3]");
    // A cover letter has no diff, so its signature and the summary above it are cut from the end,
    // down to the last title listed.
    expect(introduction?.message).toMatch(/^\*\*\* SUBJECT HERE \*\*\*\n\n.*\n {2}Quote a mail$/s);
    // With -k git adds no prefix. The first message begins with no bracket that could be taken for
    // one.
    const [unmarked] = await patchMails(folder, `${base}..${tip}`, ["-k"]);
    expect(unmarked && extractPatchMessage(unmarked.content)?.message).toBe(messages[0]);
  } finally {
    await rm(folder, { recursive: true });
  }
});
