import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";

// A talk is what people said about a repository, in one text, told by days ago:
//
//   # issue 14 hiro [bug, search]: Title        "pr" and "patch" name their branch after the author
//   The text, in Markdown. {ada} mentions Ada.
//   @ben 13: A comment                          "@ben 13 src/cli.ts:7: …" stands at a line of the code, or at 7-9
//   @@hiro 12.5: A reply to the comment above
//   +ada elif                                   liked what stands above
//   $ada 2100                                   zapped it, with so many sats
//   !resolved 12 hiro                           also !closed, !merged, !update (a pull request's new commits)
//   !labelled 12 ada: bug, search               also !renamed (with the new title), !noted (with a cover note)

export interface Remark {
  author: string;
  daysAgo: number;
  text: string;
  /** 1 for a comment on the topic, 2 for a reply to that comment, … */
  depth: number;
  place?: { path: string; line: string };
  likedBy: string[];
  zaps: Zap[];
}

export interface Zap {
  sender: string;
  sats: number;
}

export interface Step {
  what: "resolved" | "closed" | "merged" | "update" | "labelled" | "renamed" | "noted";
  author: string;
  daysAgo: number;
  /** The labels, title or note. */
  text?: string;
}

export interface Topic {
  kind: "issue" | "pr" | "patch";
  author: string;
  daysAgo: number;
  branch?: string;
  labels: string[];
  title: string;
  text: string;
  likedBy: string[];
  zaps: Zap[];
  remarks: Remark[];
  steps: Step[];
}

const topicLine = /^# (issue|pr|patch) ([\d.]+) (\w+)(?: ([\w/-]+))? \[(.*?)\]: (.*)$/;
const remarkLine = /^(@+)(\w+) ([\d.]+)(?: ([^\s:]+):(\d+(?:-\d+)?))?: (.*)$/;
const stepLine = /^!(resolved|closed|merged|update|labelled|renamed|noted) ([\d.]+) (\w+)(?:: (.*))?$/;
const likesLine = /^\+([a-z ]+)$/;
const zapLine = /^\$([a-z]+) (\d+)$/;

export function readTalk(name: string): Topic[] {
  const talk = readFileSync(fileURLToPath(new URL(`stories/${name}.talk`, import.meta.url)), "utf8");
  const topics: Topic[] = [];
  for (const line of talk.split("\n")) {
    const topic = topics.at(-1);
    const latest = topic?.remarks.at(-1) ?? topic;
    const heading = topicLine.exec(line);
    if (heading) {
      const [, kind = "", daysAgo, author = "", branch, labels = "", title = ""] = heading;
      topics.push({
        kind: kind as Topic["kind"],
        author,
        daysAgo: Number(daysAgo),
        branch,
        labels: labels.split(", ").filter(Boolean),
        title,
        text: "",
        likedBy: [],
        zaps: [],
        remarks: [],
        steps: [],
      });
      continue;
    }
    if (!topic || !latest) throw new Error(`${name}.talk begins without a topic`);
    const [, depth, author = "", daysAgo, path, place = "", text = ""] = remarkLine.exec(line) ?? [];
    const [, step, stepDaysAgo, actor = "", stepText = ""] = stepLine.exec(line) ?? [];
    const [, likes] = likesLine.exec(line) ?? [];
    const [, sender, sats] = zapLine.exec(line) ?? [];
    if (depth) {
      topic.remarks.push({
        author,
        daysAgo: Number(daysAgo),
        text,
        depth: depth.length,
        ...(path && { place: { path, line: place } }),
        likedBy: [],
        zaps: [],
      });
    } else if (step) {
      const what = step as Step["what"];
      topic.steps.push({ what, author: actor, daysAgo: Number(stepDaysAgo), text: stepText });
    } else if (likes) latest.likedBy.push(...likes.split(" "));
    else if (sender) latest.zaps.push({ sender, sats: Number(sats) });
    else latest.text += `${line}\n`;
  }
  return topics;
}
