import { addSeenRelay } from "applesauce-core/helpers/relays";
import type { NostrEvent } from "nostr-tools/pure";
import { expect, it } from "vitest";
import { isDeletedByAuthor } from "@/events/authority/author-deletions";
import { isDatedAhead } from "@/lib/newest-first";
import { eventStore } from "@/nostr/event-store";
import { outboxStore } from "@/nostr/outbox/outbox";
import { fixedRelayGroupId } from "@/nostr/outbox/relay-group-id";
import { startRelay } from "@/nostr/test-relays";
import { person } from "../../../world/people";
import { deleteEventsAction, deleteRepoAnnouncementAction } from "./react-and-delete-actions";

const [ada, grace, hiro] = [person("ada"), person("grace"), person("hiro")];
const issue = grace.sign({ kind: 1621 });
const discussed = ada.sign({ kind: 1621 });
const closing = ada.sign({ kind: 1632 });

it.each([
  [
    "a title where it was sent: to the issue's author",
    ada.sign({ kind: 1985, tags: [["e", issue.id]] }),
    [`inbox:${grace.pubkey}`],
  ],
  [
    "an issue from whoever has commented on it, and was called there",
    discussed,
    [hiro, grace].map(({ pubkey }) => `best-effort:inbox:${pubkey}`),
  ],
  [
    "a status from relays that have it, though nobody names them any more",
    closing,
    [`best-effort:${fixedRelayGroupId(["wss://sent.example", "wss://seen.example"])}`],
  ],
])("takes back %s", async (_, event, told) => {
  eventStore.add(issue);
  const tags = [
    ["E", discussed.id],
    ["p", grace.pubkey],
  ];
  eventStore.add(hiro.sign({ kind: 1111, tags }));
  addSeenRelay(closing, "wss://seen.example");
  outboxStore.items$.next([
    {
      id: closing.id,
      event: closing,
      broadlySent: true,
      relays: [{ url: "wss://sent.example", groups: [], status: "success", message: "", attempts: [] }],
      createdAt: 1,
      relayGroupDefs: [],
    },
  ]);
  let groups: readonly string[] | undefined;
  await deleteEventsAction([event])({
    self: ada.pubkey,
    sign: async (template: { kind: number }) => ada.sign(template),
    publish: async (_, sentTo) => {
      groups = sentTo;
    },
  });
  expect(groups).toEqual([`outbox:${ada.pubkey}`, ...told]);
});

it("gives branches dated far ahead a true date as the repository goes: its name would stay taken, and a colleague would lose what was pushed", async () => {
  const tags = [["d", "pond"]];
  const branches = [...tags, ["refs/heads/main", "1".repeat(40)]];
  const state = ada.sign({ kind: 30618, created_at: 4_000_000_000, tags: branches });
  const { url } = await startRelay(state); // this device never read them
  const sent: NostrEvent[] = [];
  const announcement = ada.sign({ kind: 30617, tags: [...tags, ["relays", url]] });
  await deleteRepoAnnouncementAction(
    announcement,
    "repo",
  )({
    self: ada.pubkey,
    sign: async (template) => ada.sign(template),
    publish: async (event) => void sent.push(event),
  });
  const deletions = sent.filter(({ kind }) => kind === 5);
  expect([state, announcement].map((event) => isDeletedByAuthor(event, deletions))).toEqual([true, true]);
  const again = sent.filter(({ kind }) => kind === 30618);
  expect(again).toEqual([expect.objectContaining({ tags: branches })]);
  expect(again.filter((event) => isDatedAhead(event) || isDeletedByAuthor(event, deletions))).toEqual([]);
});
