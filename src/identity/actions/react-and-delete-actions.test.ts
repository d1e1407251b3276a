/*
 * Tests of what deletion actions sign and to whom they send it. Each action is called with a small
 * context whose publish records its arguments, while signing is done by test people. The event
 * store and the outbox are the real shared ones, so a test first puts in what the action should
 * find there.
 */
import { addSeenRelay } from "applesauce-core/helpers/relays";
import type { NostrEvent } from "nostr-tools/pure";
import { expect, it } from "vitest";
import { isDeletedByAuthor } from "@/events/authority/author-deletions";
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

// Each row holds a name, the event to delete and the relay groups expected after the author's own
// outbox. The order counts: in the second row hiro, who commented, comes before grace, whom the
// comment names.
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
  // The label in the first row names no person; grace is found only by looking up the issue it
  // points to.
  eventStore.add(issue);
  const tags = [
    ["E", discussed.id],
    ["p", grace.pubkey],
  ];
  eventStore.add(hiro.sign({ kind: 1111, tags }));
  // The two relays of the last row have different sources: this mark on the event object itself,
  // and the successful delivery in the outbox below.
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

it("takes back branches dated far ahead with the repository, though this device never read them: its name would stay taken", async () => {
  const tags = [["d", "pond"]];
  // The date lies in the year 2096. The state is kept out of the event store, so the action has to
  // ask the relay that the announcement names.
  const state = ada.sign({ kind: 30618, created_at: 4_000_000_000, tags });
  const { url } = await startRelay(state);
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
  // One request: no relay can take parts of it in another order, and no signer refuse one of them.
  expect(
    sent.map((request) => [state, announcement].map((event) => isDeletedByAuthor(event, [request]))),
  ).toEqual([[true, true]]);
});

it("deletes one version only together with what brings the earlier texts back: relays keep no other", async () => {
  const roles = [
    ["M", ada.pubkey],
    ["m", grace.pubkey],
  ];
  const wrong = ada.sign({ kind: 30617, tags: [["d", "lake"], ["name", "Lkae"], ...roles] });
  // Without this the action would stop with "The announcement has changed meanwhile", as it checks
  // that the store still holds this version.
  eventStore.add(wrong);
  const sent: NostrEvent[] = [];
  const deleteWrong = (sign: (kind: number) => void) =>
    deleteRepoAnnouncementAction(wrong, {
      backTo: { name: "Lake", description: "", webUrls: [], labels: [] },
    })({
      self: ada.pubkey,
      sign: async (template) => {
        sign(template.kind);
        return ada.sign(template);
      },
      publish: async (event) => void sent.push(event),
    });
  const refusal = deleteWrong((kind) => {
    // Kind 5 is signed second, after the replacement. Since everything is signed before anything
    // is published, a refusal here must leave nothing sent.
    if (kind === 5) throw new Error("refused");
  });
  await expect(refusal).rejects.toThrow("refused");
  expect(sent).toEqual([]);

  await deleteWrong(() => {});
  // The replacement goes out ahead of the request that deletes the wrong version.
  const [restored, request] = sent;
  // A replaceable event gives way only to a newer one, so an equal or earlier date could leave the
  // wrong text standing.
  expect(restored?.created_at).toBeGreaterThan(wrong.created_at);
  expect(restored?.tags).toEqual(expect.arrayContaining([["name", "Lake"], ...roles]));
  // The same request has to hit the wrong version and spare its replacement.
  expect([wrong, restored].map((event) => event && request && isDeletedByAuthor(event, [request]))).toEqual([
    true,
    false,
  ]);
});
