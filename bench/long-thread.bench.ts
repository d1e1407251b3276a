/*
 * Measures what one more comment costs in a long thread. The thread is built once without its
 * newest comment; the timed step then builds it in full and runs it against the earlier result.
 * The limit is half the time between two updates, 25 ms of 50.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { A, announcement, repositoryOf } from "@/events/authority/test-announcements";
import { listItemEvents } from "@/events/items/item-events";
import { sampleEvent } from "@/events/sample-event";
import { keepUnchangedThreads } from "@/events/threads/unchanged-threads";
import { buildItemDetail } from "@/repo/items/item-detail";
import { type Figure, timesOf } from "./figure";

const EVENTS = 3000;

/** While a thread is loading, its page is worked out anew this often. */
const UPDATED_EVERY_MS = 50;

export async function measure(): Promise<Figure[]> {
  const issue = sampleEvent({ kind: 1621 });
  const repository = repositoryOf(A, announcement(A, ""));
  const comments: NostrEvent[] = [];
  const essentials: NostrEvent[] = [];
  for (let i = 0; i < EVENTS; i++) {
    // The index runs up to twice the number of comments, and in the upper half it finds nothing,
    // which makes the issue itself the parent. At i = 105 there are 94 comments, and 831,495 % 188
    // = 159 is past their end. Parents are always older than their answers.
    const parent = comments[(i * 7919) % (comments.length * 2 || 1)] ?? issue;
    // Capital letters name the issue at the root of the thread, small ones the event that is
    // answered directly.
    const answer = [
      ["E", issue.id, "", issue.pubkey],
      ["K", "1621"],
      ["P", issue.pubkey],
      ["e", parent.id, "", parent.pubkey],
      ["k", String(parent.kind)],
    ];
    const label = [
      ["e", issue.id, "", "root"],
      ["l", `label-${i % 20}`, "#t"],
    ];
    // Each tenth event is a label and the rest are comments: 300 and 2,700.
    if (i % 10 > 0) comments.push(sampleEvent({ kind: 1111, tags: answer }));
    else essentials.push(sampleEvent({ kind: 1985, tags: label }));
  }
  const related = { ...listItemEvents([]), essentials };
  const read = (newest: number) =>
    buildItemDetail<never>(issue, { ...related, comments: comments.slice(0, newest) }, repository)
      .timelineNodes;
  // slice(0, -1) leaves out the newest comment. This first state is built outside the timed step.
  const before = read(-1);
  const { update } = await timesOf({ update: () => keepUnchangedThreads(before, read(comments.length)) });
  return [
    {
      name: "one more comment in a thread of 3,000 events",
      ms: update,
      peer: { name: "the time between two updates", ms: UPDATED_EVERY_MS },
      atMost: 0.5,
    },
  ];
}
