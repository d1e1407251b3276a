/*
 * Feeds signed announcements one by one to the model of a repository's relay group and compares
 * the group's addresses with the people looked up. The checks follow each step without waiting, so
 * both must change synchronously.
 */
import { EventStore } from "applesauce-core/event-store";
import { NEVER } from "rxjs";
import { expect, test } from "vitest";
import { person } from "../../world/people";
import { type LiveRelayGroup, observeRelayGroupUrls, RepoRelayGroupModel } from "./repository-relay-group";

const [ada, ben, cleo] = [person("ada"), person("ben"), person("cleo")];

test("a repository lives on its owner's relays; its members' announcements are looked up as they are met", () => {
  const store = new EventStore();
  const asked: string[] = [];
  // Records who is looked up and never answers, so announcements enter the store only through the
  // calls below.
  store.eventLoader = (pointer) => {
    if ("pubkey" in pointer) asked.push(pointer.pubkey);
    return NEVER;
  };
  const announce = (someone: typeof ada, relays: string[], maintainers: string[], created_at = 1) =>
    store.add(
      someone.sign({
        kind: 30617,
        created_at,
        tags: [
          ["d", "garden"],
          ["relays", ...relays],
          ["maintainers", ...maintainers],
        ],
      }),
    );

  const emitted: LiveRelayGroup[] = [];
  let urls: readonly string[] = [];
  const watch = store.model(RepoRelayGroupModel, ada.pubkey, "garden").subscribe((group) => {
    // Observing the first group is enough, as later emissions bring the same object.
    if (emitted.push(group) === 1) observeRelayGroupUrls(group).subscribe((next) => (urls = next));
  });
  expect(asked).toEqual([ada.pubkey]);
  announce(ada, ["wss://A.example/", "my relay", "https://web.example"], [ben.pubkey]);
  expect([urls, asked]).toEqual([["wss://a.example"], [ada.pubkey, ben.pubkey]]);
  announce(ben, ["wss://c.example"], [ada.pubkey, cleo.pubkey]);
  // Ben's relay doesn't join, since only the owner's count, but the person he names is looked up.
  expect([urls, asked.at(-1)]).toEqual([["wss://a.example"], cleo.pubkey]);
  announce(ada, ["wss://b.example"], [ben.pubkey], 2);
  expect(urls).toEqual(["wss://a.example", "wss://b.example"]); // none leaves while it is in use
  expect(new Set(emitted).size).toBe(1);
  // One on subscribing and one for each of the three announcements.
  expect(emitted).toHaveLength(4);
  watch.unsubscribe();
});
