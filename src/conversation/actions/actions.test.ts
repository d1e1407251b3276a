import { addSeenRelay } from "applesauce-core/helpers/relays";
import { repoCoordinate } from "@/events/coordinates";
import "fake-indexeddb/auto";
import type { EventTemplate, NostrEvent } from "applesauce-core/helpers/event";
import { npubEncode } from "nostr-tools/nip19";
import { expect, it } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import type { Action } from "@/identity/accounts/action-runner";
import { unixNow } from "@/lib/newest-first";
import { eventStore } from "@/nostr/event-store";
import { person } from "../../../world/people";
import {
  markThreadResolvedAction,
  postCommentAction,
  postInlineReviewCommentAction,
} from "./comment-actions";
import {
  addLabelsAction,
  createIssueAction,
  renameSubjectAction,
  saveCoverNoteAction,
  setItemStatusAction,
} from "./item-actions";

const [owner, author, replier, mentioned] = ["a", "b", "c", "d"].map((sign) => sign.repeat(64)) as [
  string,
  string,
  string,
  string,
];
const maintainer = person("ada");
const ownersRepo = `30617:${owner}:hedge` as const;
const maintainersRepo = `30617:${maintainer.pubkey}:hedge` as const;
const repoCoords = [maintainersRepo, ownersRepo];

const issue = sampleEvent({
  kind: 1621,
  pubkey: author,
  tags: [`30023:${author}:how-to-trim`, ...repoCoords].map((value) => ["a", value]),
});
const patch = sampleEvent({ kind: 1617, pubkey: author });
const scope = [
  ["E", issue.id, "", author],
  ["K", "1621"],
  ["P", author],
];
const comment = sampleEvent({ kind: 1111, pubkey: replier, tags: scope });

async function perform(action: Action): Promise<{ event: NostrEvent; groups: readonly string[] }> {
  const published: { event: NostrEvent; groups: readonly string[] }[] = [];
  await action({
    self: maintainer.pubkey,
    sign: async (template: EventTemplate) => maintainer.sign(template),
    publish: async (event, groups = []) => void published.push({ event, groups }),
  });
  const [first] = published;
  if (!first || published.length > 1) throw new Error(`${published.length} events published`);
  return first;
}

const itemTag = ["e", issue.id];
const repositoryTags = repoCoords.map((value) => ["a", value]);

it.each<[string, Action, Partial<NostrEvent>, readonly string[]]>([
  [
    "files an issue",
    createIssueAction(repoCoords, "Gate", "It #squeaks", {
      labels: ["garden"],
      contentTags: [["p", mentioned]],
    }),
    {
      kind: 1621,
      content: "It #squeaks",
      tags: [
        ...repositoryTags,
        ["p", maintainer.pubkey],
        ["p", owner],
        ["subject", "Gate"],
        ["t", "squeaks"],
        ["alt", "Git issue: Gate"],
        ["t", "garden"],
        ["p", mentioned],
      ],
    },
    [...repoCoords, `inbox:${owner}`, `inbox:${mentioned}`],
  ],
  [
    "closes it",
    setItemStatusAction(issue, repoCoords, "closed"),
    {
      kind: 1632,
      content: "",
      tags: [
        ["e", issue.id, "", "root"],
        ...repositoryTags,
        ["alt", "Status change"],
        ["p", author],
        ["p", owner],
        ["k", "1621"],
      ],
    },
    [...repoCoords, `inbox:${author}`, `inbox:${owner}`],
  ],
  [
    "renames it",
    renameSubjectAction(issue, "Garden gate", repoCoords),
    { kind: 1985, content: "", tags: [itemTag, ["L", "#subject"], ["l", "Garden gate", "#subject"]] },
    [...repoCoords, `inbox:${author}`],
  ],
  [
    "labels it",
    addLabelsAction(issue, ["garden", "ui"], repoCoords),
    { kind: 1985, content: "", tags: [itemTag, ["L", "#t"], ["l", "garden", "#t"], ["l", "ui", "#t"]] },
    [...repoCoords, `inbox:${author}`],
  ],
  [
    "pins a note above it",
    saveCoverNoteAction(issue, "Oil it", repoCoords, { extraTags: [["imeta", "url x"]] }),
    {
      kind: 1624,
      content: "Oil it",
      tags: [
        ["e", issue.id, "", "root"],
        ["p", author],
        ["k", "1621"],
        ["alt", "Cover note for a git issue or PR"],
        ["imeta", "url x"],
      ],
    },
    [...repoCoords, `inbox:${author}`],
  ],
  [
    "answers a comment; only the repository that the item is judged in hears of it, and everybody who is named",
    postCommentAction(comment, `Ask ${npubEncode(mentioned)} #now`, issue, [ownersRepo]),
    {
      kind: 1111,
      content: `Ask nostr:${npubEncode(mentioned)} #now`,
      tags: [
        ...scope,
        ["e", comment.id, "", replier],
        ["k", "1111"],
        ["p", replier],
        ["p", mentioned],
        ["t", "now"],
      ],
    },
    [ownersRepo, `inbox:${author}`, `inbox:${replier}`, `inbox:${mentioned}`],
  ],
  [
    "comments on removed lines of a later patch",
    postInlineReviewCommentAction(issue, patch, `Why, ${npubEncode(mentioned)}?`, {
      filePath: "gate.ts",
      commitId: "f00",
      line: "3-5",
      lineSide: "del",
      repoCoords: [ownersRepo],
    }),
    {
      kind: 1111,
      content: `Why, nostr:${npubEncode(mentioned)}?`,
      tags: [
        ["e", patch.id, "", author],
        ["k", "1617"],
        ["p", author],
        ["p", mentioned],
        ...scope,
        ["f", "gate.ts"],
        ["alt", "Inline code review comment on gate.ts"],
        ["c", "f00"],
        ["line", "3-5", "del"],
        ["q", ownersRepo, ""],
      ],
    },
    [ownersRepo, `inbox:${author}`, `inbox:${mentioned}`],
  ],
  [
    "resolves a thread",
    markThreadResolvedAction(issue, comment, repoCoords),
    {
      kind: 1111,
      content: "marked as resolved",
      tags: [
        ["E", issue.id, "", author],
        ["K", "1621"],
        ["P", author, ""],
        ["e", comment.id, "", replier],
        ["k", "1111"],
        ["p", replier],
        ["l", "resolved"],
      ],
    },
    [...repoCoords, `inbox:${author}`, `inbox:${replier}`],
  ],
])("%s", async (_, action, expected, groups) => {
  const published = await perform(action);
  expect(published.event).toMatchObject(expected);
  expect(published.groups).toEqual([`outbox:${maintainer.pubkey}`, ...groups]);
});

it.each([
  renameSubjectAction(issue, `My ${maintainer.nsec}`, repoCoords),
  addLabelsAction(issue, ["garden", maintainer.nsec], repoCoords),
])("doesn't publish a secret key that was pasted into the wrong field", async (action) => {
  await expect(perform(action)).rejects.toThrow("Secret key detected");
});

it("a change overrules what a member dated ahead, by a clock that may as well be right, whatever strangers wrote", async () => {
  const item = { id: "e".repeat(64), pubkey: author, kind: 1621 };
  const inMinutes = (minutes: number) => unixNow() + minutes * 60;
  const change = (who: string, kind: number, minutes: number) =>
    person(who).sign({
      kind,
      content: "",
      created_at: inMinutes(minutes),
      tags: [["e", item.id, "", "root"], ...(kind === 1985 ? [["l", "New", "#subject"]] : [])],
    });
  const members = [repoCoordinate(person("ben").pubkey, "hedge")];
  for (const kind of [1632, 1985, 1624])
    for (const event of [change("ben", kind, 60), change("ben", kind, 3000), change("cleo", kind, 90)])
      eventStore.add(event);
  for (const action of [
    setItemStatusAction(item, members, "open"),
    renameSubjectAction(item, "Newer", members),
    saveCoverNoteAction({ ...issue, ...item }, "Newer", members),
  ]) {
    const { event } = await perform(action);
    expect(event.created_at).toBeGreaterThan(inMinutes(60) - 2);
    expect(event.created_at).toBeLessThan(inMinutes(61));
  }
  // What authors date ahead doesn't count before its time.
  const own = { ...item, pubkey: maintainer.pubkey };
  await expect(perform(setItemStatusAction(own, members, "open"))).rejects.toThrow("Check the clock");
});

it("a member overrules what an author dated ahead, once a relay of the repository has taken that date", async () => {
  const [ben, cleo] = [person("ben"), person("cleo")];
  const shed = ["d", "shed"];
  eventStore.add(ben.sign({ kind: 30617, tags: [shed, ["relays", "wss://shed.example"]] }));
  const later = unixNow() + 3600;
  for (const [relay, expected] of [
    ["wss://cleo.example", unixNow()],
    ["wss://shed.example", later + 1],
  ] as const) {
    const item = cleo.sign({ kind: 1621, content: relay });
    const closing = cleo.sign({ kind: 1632, created_at: later, tags: [["e", item.id, "", "root"]] });
    addSeenRelay(closing, relay);
    for (const event of [item, closing]) eventStore.add(event);
    const { event } = await perform(setItemStatusAction(item, [repoCoordinate(ben.pubkey, "shed")], "open"));
    expect(Math.abs(event.created_at - expected)).toBeLessThan(5);
  }
});
