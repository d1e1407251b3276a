import "fake-indexeddb/auto";
import { expect, test } from "vitest";
import { extraRelaysSetting, gitIndexRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { resolveRepositoryView } from "@/events/authority/resolve-repository";
import { eventStore } from "@/nostr/event-store";
import { startRelay } from "@/nostr/test-relays";
import { person } from "../../../world/people";
import { preflightMembershipIntent } from "./membership-preflight";
import { loadMembershipRelayView } from "./relay-view";
import { inviting } from "./test-intents";

const options = { pageRelays: [], absentAuthors: [], focusedOutboxRelays: [], repositoryRelays: [] };

function askOnly(relay: string): void {
  for (const setting of [lookupRelaysSetting, gitIndexRelaysSetting]) setting.next([relay]);
  extraRelaysSetting.next([]);
}

test("who is invited back brings no branches that they dated ahead and deleted since", async () => {
  const [ada, ben] = [person("ada"), person("ben")];
  const ahead = Math.floor(Date.now() / 1000) + 1_000_000_000;
  const state = ben.sign({ kind: 30618, created_at: ahead, tags: [["d", "docs"]] });
  const relay = await startRelay(
    ben.sign({ kind: 5, created_at: ahead, tags: [["e", state.id]] }), // its address couldn't be used again
  );
  askOnly(relay.url);
  const [announcement, ofBen] = [ada, ben].map((by) =>
    by.sign({
      kind: 30617,
      tags: [
        ["d", "docs"],
        ["relays", relay.url],
        ["M", ada.pubkey],
      ],
    }),
  );
  if (!announcement || !ofBen) throw new Error("nobody announced it");
  for (const event of [announcement, ofBen, state]) eventStore.add(event);
  const view = resolveRepositoryView([announcement], ada.pubkey, "docs");
  if (!view) throw new Error("no repository");

  const intent = inviting(ben.pubkey);
  const { states } = await loadMembershipRelayView(view, ada.pubkey, intent, options);
  expect(states).toEqual([]);
});

test("whoever is invited belongs to the team that others lead today, not when the device last heard of them", async () => {
  const [ada, ben, chioma] = [person("ada"), person("ben"), person("chioma")];
  const announce = (by: typeof ada, lead: typeof ada, created_at: number) =>
    by.sign({
      kind: 30617,
      created_at,
      tags: [
        ["d", "notes"],
        ["M", lead.pubkey],
      ],
    });
  const latest = announce(chioma, ada, 2000);
  const relay = await startRelay(latest);
  const lists = [ben, chioma].map((by) => by.sign({ kind: 10002, tags: [["r", relay.url]] }));
  askOnly(relay.url);
  const own = announce(ada, ada, 1000);
  for (const event of [own, announce(ben, chioma, 1000), announce(chioma, chioma, 1000), ...lists])
    eventStore.add(event);
  const view = resolveRepositoryView([own], ada.pubkey, "notes");
  if (!view) throw new Error("no repository");

  const intent = inviting(ben.pubkey);
  const { announcements } = await loadMembershipRelayView(view, ada.pubkey, intent, options);
  expect(announcements.find(({ pubkey }) => pubkey === chioma.pubkey)?.id).toBe(latest.id);
});

test("who deleted a copy of their own, as they were asked to, sees the invitation that follows", async () => {
  const [ada, ben] = [person("ada"), person("ben")];
  const now = Math.floor(Date.now() / 1000);
  const announce = (by: typeof ada, root: string) =>
    by.sign({
      kind: 30617,
      created_at: now - 100,
      tags: [
        ["d", "fork"],
        ["r", root.repeat(40), "euc"],
        ["M", by.pubkey, "1000"],
        ["maintainers", by.pubkey],
      ],
    });
  const own = announce(ada, "a");
  const address = `30617:${ben.pubkey}:fork`;
  const deletion = ben.sign({ kind: 5, created_at: now - 10, tags: [["a", address]] });
  const relay = await startRelay(own, deletion);
  askOnly(relay.url);
  const ofBen = ben.sign({ kind: 10002, tags: [["r", relay.url]] });
  for (const event of [own, announce(ben, "b"), ofBen]) eventStore.add(event);
  const view = resolveRepositoryView([own], ada.pubkey, "fork");
  if (!view) throw new Error("no repository");

  const intent = inviting(ben.pubkey);
  const known = await loadMembershipRelayView(view, ada.pubkey, intent, options);
  const change = { actor: ada.pubkey, intent, graspServers: [], now };
  const invitation = ada.sign(preflightMembershipIntent(known, change).template);
  const shown = resolveRepositoryView([invitation, deletion], ada.pubkey, "fork");
  expect(shown?.invitedMaintainers).toEqual([ben.pubkey]);
});

test("who deleted by its id alone a copy that the page still remembers sees the invitation that follows, and keeps their past", async () => {
  const [ada, ben, chioma] = [person("ada"), person("ben"), person("chioma")];
  const now = Math.floor(Date.now() / 1000);
  const announce = (by: typeof ada, listed: typeof ada) =>
    by.sign({
      kind: 30617,
      created_at: now - 100,
      tags: [
        ["d", "left"],
        ["M", ada.pubkey],
        ["m", listed.pubkey, "1000"],
        ["maintainers", ada.pubkey, listed.pubkey],
      ],
    });
  const [own, ofChioma, ofBen] = [announce(ada, chioma), announce(chioma, ben), announce(ben, ben)];
  const deletion = ben.sign({ kind: 5, created_at: now - 10, tags: [["e", ofBen.id]] });
  const relay = await startRelay(own, ofChioma, deletion);
  askOnly(relay.url);
  const relaysOfBen = ben.sign({ kind: 10002, tags: [["r", relay.url]] });
  for (const event of [own, ofChioma, ofBen, deletion, relaysOfBen]) eventStore.add(event);
  const view = resolveRepositoryView([own, ofChioma, ofBen, deletion], ada.pubkey, "left");
  if (!view) throw new Error("no repository");

  const intent = inviting(ben.pubkey);
  const known = await loadMembershipRelayView(view, ada.pubkey, intent, options);
  const change = { actor: ada.pubkey, intent, graspServers: [], now };
  const invitation = ada.sign(preflightMembershipIntent(known, change).template);
  expect(invitation.tags).toContainEqual(["m", ben.pubkey, "1000", `${now - 10}`, `${now}`]);
  const shown = resolveRepositoryView([invitation, ofChioma, ofBen, deletion], ada.pubkey, "left");
  expect(shown?.invitedMaintainers).toEqual([ben.pubkey]);
});

test("who accepts on a new device brings the branches that they signed before, of which only their own relays tell", async () => {
  const [ada, ben] = [person("ada"), person("ben")];
  const state = ben.sign({ kind: 30618, tags: [["d", "mill"]] });
  const [ofBen, index] = await Promise.all([startRelay(state), startRelay()]);
  askOnly(index.url);
  const announcements = [
    ada.sign({
      kind: 30617,
      tags: [
        ["d", "mill"],
        ["M", ada.pubkey],
        ["m", ben.pubkey],
      ],
    }),
    ben.sign({
      kind: 30617,
      tags: [
        ["d", "mill"],
        ["relays", ofBen.url],
        ["M", ben.pubkey],
      ],
    }),
  ];
  for (const event of announcements) eventStore.add(event);
  const view = resolveRepositoryView(announcements, ada.pubkey, "mill");
  if (!view) throw new Error("no repository");

  const { states } = await loadMembershipRelayView(view, ben.pubkey, { type: "accept" }, options);
  expect(states.map(({ id }) => id)).toEqual([state.id]);
});
