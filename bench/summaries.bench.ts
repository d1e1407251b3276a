import type { NostrEvent } from "applesauce-core/helpers/event";
import { A, announcement, B, C, repositoryOf } from "@/events/authority/test-announcements";
import { judgeOf } from "@/events/authority/who-may-change-items";
import { sampleEvent } from "@/events/sample-event";
import { summarizeItems } from "../src/events/threads/current-item-state";
import { type Figure, timesOf } from "./figure";

interface Repository {
  issues: NostrEvent[];
  essentials: NostrEvent[];
  comments: NostrEvent[];
}

const MAINTAINERS = [A, B, C];
const judge = judgeOf(
  repositoryOf(A, ...MAINTAINERS.map((person) => announcement(person, "maintainers A B C"))),
);
const pubkey = (i: number) => (i % 5 === 0 ? MAINTAINERS[i % 3] : (i % 400).toString(16).padStart(64, "0"));

/** Issues with ten events around each: comments, statuses, labels and new titles. */
function makeRepository(issueCount: number): Repository {
  const repository: Repository = { issues: [], essentials: [], comments: [] };
  const coordinate = `30617:${MAINTAINERS[0]}:repo`;
  for (let i = 0; i < issueCount; i++) {
    const issue = sampleEvent({
      kind: 1621,
      pubkey: pubkey(i),
      content: "What happens, and what should happen. ".repeat(20),
      tags: [
        ["a", coordinate],
        ["p", MAINTAINERS[0] ?? ""],
        ["subject", `Issue ${i}`],
        ["t", "bug"],
      ],
    });
    repository.issues.push(issue);
  }
  for (let i = 0; i < issueCount * 10; i++) {
    // Talk comes soon after an issue is opened, while a few hundred others are open too.
    const issue = repository.issues[(Math.floor(i / 10) + ((i * 7919) % 300)) % issueCount];
    if (!issue) continue;
    const root = ["e", issue.id, "", "root"];
    const event = (kind: number, tags: string[][]) => sampleEvent({ kind, pubkey: pubkey(i), tags });
    if (i % 10 < 6) {
      const tags = [
        ["E", issue.id, "", issue.pubkey],
        ["K", "1621"],
        ["P", issue.pubkey],
        ["e", issue.id],
        ["k", "1621"],
      ];
      repository.comments.push(event(1111, tags));
    } else if (i % 10 < 8) repository.essentials.push(event(1630 + (i % 4), [root, ["a", coordinate]]));
    else repository.essentials.push(event(1985, [root, ["L", "#t"], ["l", `label-${i % 20}`, "#t"]]));
  }
  return repository;
}

/** What no summary can avoid: looking at each event once and finding the issue it belongs to. */
function walk({ issues, essentials, comments }: Repository): number {
  const newest = new Map(issues.map((issue) => [issue.id, issue.created_at]));
  for (const event of [...essentials, ...comments]) {
    const id = event.tags[0]?.[1] ?? "";
    newest.set(id, Math.max(newest.get(id) ?? 0, event.created_at));
  }
  return newest.size;
}

export async function measure(): Promise<Figure[]> {
  const summarize = ({ issues, essentials, comments }: Repository) =>
    summarizeItems(issues, essentials, comments, [], judge);
  const [repository, twice] = [makeRepository(5000), makeRepository(10_000)];
  const ms = await timesOf({
    once: () => summarize(repository),
    twice: () => summarize(twice),
    walkOnce: () => walk(repository),
    walkTwice: () => walk(twice),
  });
  // Twice the events no longer fit the processor's cache, so even a bare walk takes more than twice the time. Beside
  // that, summaries may take 2.3 times as long for twice as many.
  const growth = ms.walkTwice / ms.walkOnce;
  return [
    {
      name: "5,000 issues with 50,000 events around them",
      ms: ms.once,
      peer: { name: "a bare walk over the same events", ms: ms.walkOnce },
    },
    {
      name: "twice as many",
      ms: ms.twice,
      peer: { name: "what they take when they grow like the walk", ms: ms.once * growth },
      atMost: 2.3 / 2,
    },
  ];
}
