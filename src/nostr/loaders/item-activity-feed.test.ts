import "fake-indexeddb/auto";
import { expect, it } from "vitest";
import { repoCoordinate } from "@/events/coordinates";
import { normalizeRelayUrl } from "@/lib/relay-url";
import { person } from "../../../world/people";
import { deletionTombstones, eventStore } from "../event-store";
import { startRelay } from "../test-relays";
import { activityFeedOf } from "./item-activity-feed";

it("learns from one relay that its author has deleted what another one still sends", async () => {
  const ada = person("ada");
  const issue = ada.sign({ kind: 1621 });
  const closing = ada.sign({ kind: 1632, tags: [["e", issue.id, "", "root"]] });
  const unaware = await startRelay(issue, closing);
  const obedient = await startRelay(issue, ada.sign({ kind: 5, tags: [["e", closing.id]] }));
  const feed = activityFeedOf(repoCoordinate(ada.pubkey, "garden"));
  const following = feed.events$.subscribe();
  feed.load(
    issue.id,
    [unaware, obedient].map(({ url }) => normalizeRelayUrl(url)),
  );
  await expect.poll(() => deletionTombstones.check(closing), { timeout: 8000 }).toBe(true);
  expect(eventStore.hasEvent(closing.id)).toBe(false);
  following.unsubscribe();
}, 10_000);
