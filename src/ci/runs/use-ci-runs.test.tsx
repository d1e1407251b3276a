// @vitest-environment jsdom
import "fake-indexeddb/auto";
import "@/nostr/test-bytes";
import { cleanup, renderHook } from "@testing-library/react";
import { addSeenRelay } from "applesauce-core/helpers/relays";
import type { NostrEvent } from "nostr-tools/pure";
import type { ReactNode } from "react";
import { afterEach, expect, it } from "vitest";
import { resolveRepositoryView } from "@/events/authority/resolve-repository";
import { eventStore } from "@/nostr/event-store";
import { createRelayGroup } from "@/nostr/repository-relay-group";
import { startRelay } from "@/nostr/test-relays";
import { RepoContext, type RepoContextValue } from "@/repo/repo-context";
import { person } from "../../../world/people";
import { useCommitsCiRuns } from "./use-ci-runs";

// Unmounting ends the subscriptions of the hook, so one test does not keep loading during the
// next.
afterEach(cleanup);

const [ada, loom, mallory] = [person("ada"), person("loom"), person("mallory")];

/** Whose runs show beside the commit. */
function shownSigners(commit: string, announcement: NostrEvent, relays: string[]) {
  const repo = resolveRepositoryView([announcement], ada.pubkey, "tools");
  if (!repo) throw new Error("no repository");
  const itemRelays = { repoRelayGroup: createRelayGroup(relays), isPrivate: repo.isPrivate };
  // Only the two fields that the hook reads are filled in. The cast hides the rest from the
  // compiler, so a hook that starts to read another field finds undefined here.
  const context = { repo, itemRelays } as unknown as RepoContextValue;
  const wrapper = ({ children }: { children: ReactNode }) => (
    <RepoContext value={context}>{children}</RepoContext>
  );
  const { result } = renderHook(() => useCommitsCiRuns([commit]), { wrapper });
  // Returns a function, not a set, so that a test can poll it while results arrive. Before there
  // are any, the set is empty.
  return () => new Set(result.current?.get(commit)?.map(({ pubkey }) => pubkey));
}

const announce = (...tags: string[][]) => ada.sign({ kind: 30617, tags: [["d", "tools"], ...tags] });
const tools = ["a", `30617:${ada.pubkey}:tools`];

it("finds what the requested service ran among any number of invented runs", async () => {
  const commit = "1".repeat(40);
  const result = (by: typeof loom, created_at: number) =>
    by.sign({ kind: 9842, created_at, tags: [tools, ["c", commit], ["w", `${created_at}.yml`]] });
  // These 60 are dated 2000 to 2059, all newer than the one real result at 1000, so a newest-first
  // page of 10 holds none but invented ones.
  const invented = Array.from({ length: 60 }, (_, i) => result(mallory, 2_000 + i));
  const relay = await startRelay(result(loom, 1_000), ...invented);
  // As many as a page reads of what anybody says.
  Object.assign(relay.relay.conduct, {
    maxPage: 10,
    // Asking for older pages needs an until, which is refused. Paging back therefore cannot reach
    // the real result; only a query narrowed to its signer can.
    refuseRequest: (filters: unknown) =>
      JSON.stringify(filters).includes("until") ? "error: no more" : undefined,
  });
  // The maintainer's request names the service, which is how watchProjectServices learns whose
  // results to load separately.
  eventStore.add(ada.sign({ kind: 9843, tags: [tools, ["p", loom.pubkey]] }));
  const signers = shownSigners(commit, announce(["relays", relay.url]), [relay.url]);
  await expect.poll(signers).toContain(loom.pubkey);
});

it("shows beside the commits of a private repository what its own relays tell, and nothing of public copies", () => {
  const commit = "2".repeat(40);
  const heard = (by: typeof loom, place: string, relay: string) => {
    const event = by.sign({
      kind: 9842,
      tags: [
        ["a", place],
        ["c", commit],
      ],
    });
    addSeenRelay(event, relay);
    eventStore.add(event);
  };
  // The trailing slash is missing in the announcement below, so this run shows only if relay
  // addresses are normalized before they are compared.
  heard(loom, tools[1] ?? "", "wss://private.example/");
  // Names the right repository but was seen only on a relay that is not its own.
  heard(mallory, tools[1] ?? "", "wss://public.example");
  // Came from the right relay but belongs to another person's copy, which a private repository
  // does not show.
  heard(person("fork's service"), `30617:${mallory.pubkey}:tools`, "wss://private.example");
  const announcement = announce(["private", "true"], ["relays", "wss://private.example"]);
  // No polling is needed: for a private repository the hook asks no relay and reads what the store
  // already holds.
  expect([...shownSigners(commit, announcement, [])()]).toEqual([loom.pubkey]);
});
