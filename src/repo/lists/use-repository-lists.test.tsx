// @vitest-environment jsdom
import { renderHook, waitFor } from "@testing-library/react";
import { expect, it } from "vitest";
import { extraRelaysSetting, gitIndexRelaysSetting } from "@/device/settings";
import { eventStore } from "@/nostr/event-store";
import { startRelay } from "@/nostr/test-relays";
import { type Person, person } from "../../../world/people";
import { useRepositoriesByAuthor } from "./use-repository-lists";

it("says nothing of somebody before their own repositories were looked for", async () => {
  // Without relays to ask, the reading ends as "unread".
  gitIndexRelaysSetting.next([]);
  const said: unknown[] = [];
  const page = renderHook(({ pubkey }) => said.push(useRepositoriesByAuthor(pubkey)), {
    initialProps: { pubkey: "a".repeat(64) },
  });
  await waitFor(() => expect(said.at(-1)).toBe("unread"), { timeout: 10_000 });
  // Cleared so that `said[0]` is the first render for the new person. The hook still holds the
  // answer about the former one then, and must not pass it on.
  said.length = 0;
  page.rerender({ pubkey: "b".repeat(64) });
  expect(said[0]).toBe("loading");
});

it("says that somebody has none only once those were looked for who may count them among theirs", async () => {
  eventStore.verifyEvent = () => true; // the sample relays' events are made outside of this page
  const [ada, ben] = [person("ada"), person("ben")];
  const announce = (owner: Person, ...tags: string[][]) =>
    owner.sign({ kind: 30617, tags: [["d", "hedge"], ...tags] });
  // Ada's announcement is on her own relay only, and the index has just Ben's, which declares that
  // relay. Her side is therefore found only by a search that goes on to the declared relays.
  const theirs = await startRelay(announce(ada, ["m", ben.pubkey]));
  const index = await startRelay(announce(ben, ["M", ada.pubkey], ["relays", theirs.url]));
  gitIndexRelaysSetting.next([index.url]);
  extraRelaysSetting.next([]);
  const said: unknown[] = [];
  renderHook(() => said.push(useRepositoriesByAuthor(ben.pubkey)));
  await waitFor(() => expect(said.at(-1)).toMatchObject([{ identifier: "hedge" }]), { timeout: 10_000 });
  // Checks every render, not just the last: while the index has been read but Ada's relay has not,
  // the list must not pass for empty.
  expect(said).not.toContainEqual([]);
});
