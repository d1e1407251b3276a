import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { buildRepository, type HistoryWriter, type Identity } from "./build-repository";

// A story tells a repository's whole history in one text. First its commits, oldest first:
//
//   a1 412 ada main: Subject            id, days ago, author, branch
//     The rest of the message, indented
//   b1 318 ben search<a7: Subject       opens the branch at a7
//   a9 311 ada main+search: Subject     merges a branch
//
// A branch named "patch/…" is no branch of the repository: it was only ever sent as patches.
//
// Then its files, each with the commit that added it: "=== path a1". A line that came later or went away
// says so: "a4| text" is there from a4 on, "-a9| text" until a9, "a4-a9| text" from a4 until a9.

interface StoryCommit {
  id: string;
  daysAgo: number;
  author: string;
  branch: string;
  parents: string[];
  message: string;
  /** The ids of all that it builds on, and its own. */
  holds: ReadonlySet<string>;
}

const commitLine = /^(\w+) (\d+) (\w+) ([\w/-]+)(?:<(\w+)|\+([\w/-]+))?: (.*)$/;
const markedLine = /^(?=[a-z-])([a-z]\d+)?(?:-([a-z]\d+))?\| ?(.*)$/;

function readCommits(text: string): StoryCommit[] {
  const commits = new Map<string, StoryCommit>();
  const heads = new Map<string, string>();
  for (const line of text.split("\n").filter(Boolean)) {
    const match = commitLine.exec(line);
    const last = [...commits.values()].at(-1);
    if (!match) {
      if (!line.startsWith("  ") || !last) throw new Error(`Not a commit: ${line}`);
      last.message += `${last.message.includes("\n\n") ? "\n" : "\n\n"}${line.trim()}`;
      continue;
    }
    const [, id = "", daysAgo = "", author = "", branch = "", opensAt, merged, message = ""] = match;
    const parents = [opensAt ?? heads.get(branch), merged && heads.get(merged)].filter(
      (parent) => parent !== undefined,
    );
    const holds = new Set([id, ...parents.flatMap((parent) => [...(commits.get(parent)?.holds ?? [])])]);
    commits.set(id, { id, daysAgo: Number(daysAgo), author, branch, parents, message, holds });
    heads.set(branch, id);
  }
  return [...commits.values()];
}

function fileAt(lines: string[], addedBy: string, { holds }: StoryCommit): string | undefined {
  const visible = lines.flatMap((line) => {
    const [, from, until, text] = markedLine.exec(line) ?? [undefined, undefined, undefined, line];
    return holds.has(from ?? addedBy) && !(until && holds.has(until)) ? [text ?? ""] : [];
  });
  return holds.has(addedBy) ? `${visible.join("\n").trimEnd()}\n` : undefined;
}

/** Builds the repository that `stories/<name>.story` tells, as it would stand at that time. */
export function buildStory(
  name: string,
  now: number,
  identityOf: (person: string) => Identity,
): Promise<string> {
  const story = readFileSync(fileURLToPath(new URL(`stories/${name}.story`, import.meta.url)), "utf8");
  return buildRepository(name, `${now} ${story}`, (history: HistoryWriter) => {
    const [commitText = "", ...fileTexts] = story.split(/^=== /m);
    const files = fileTexts.map((text) => {
      const [heading = "", ...lines] = text.split("\n");
      const [path = "", addedBy = ""] = heading.split(" ");
      return { path, addedBy, lines };
    });
    const marks = new Map<string, number>();
    for (const commit of readCommits(commitText)) {
      const mark = history.commit({
        ref: commit.branch.startsWith("patch/") ? `refs/${commit.branch}` : `refs/heads/${commit.branch}`,
        parents: commit.parents.flatMap((id) => marks.get(id) ?? []),
        author: identityOf(commit.author),
        time: now - commit.daysAgo * 86_400 - commit.message.length * 61,
        message: commit.message,
        tree: "whole",
        files: files.flatMap(({ path, addedBy, lines }) => {
          const text = fileAt(lines, addedBy, commit);
          return text === undefined ? [] : [[path, text] as const];
        }),
      });
      marks.set(commit.id, mark);
      const release = /^Release (\S+)/.exec(commit.message)?.[1];
      if (release) {
        history.annotatedTag(
          `v${release}`,
          mark,
          identityOf(commit.author),
          now - commit.daysAgo * 86_400,
          commit.message,
        );
      }
    }
  });
}
