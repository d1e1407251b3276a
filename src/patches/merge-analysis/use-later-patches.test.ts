// @vitest-environment jsdom
import "fake-indexeddb/auto";
import { renderHook } from "@testing-library/react";
import { of } from "rxjs";
import { expect, it, vi } from "vitest";
import { person } from "@/../world/people";
import { PATCH_KIND } from "@/events/event-kinds";
import { eventStore } from "@/nostr/event-store";
import { startRelay } from "@/nostr/test-relays";
import { useAreLaterPatchesAwaited } from "./use-later-patches";

const patch = (...tags: string[][]) => person("dmitri").sign({ kind: PATCH_KIND, tags });

it("waits until nobody has a patch that follows the last one", async () => {
  eventStore.verifyEvent = () => true; // this environment has its own kind of bytes
  const first = patch(["t", "root"]);
  // Names the first patch in an e tag, which is what the hook's filter asks relays for.
  const second = patch(["e", first.id, "", "reply"]);
  const { url, relay } = await startRelay(first, second);
  // Holds back the end of the stored events, so that the second patch arrives while the read is
  // still going on.
  relay.conduct.endOfStoredAfter = 300;
  const relays$ = of([url]);
  const page = renderHook(({ ids }) => useAreLaterPatchesAwaited(ids, relays$), {
    initialProps: { ids: [first.id] },
  });
  expect(page.result.current).toBe(true);
  await vi.waitFor(() => expect(eventStore.getEvent(second.id)).toBeDefined());
  expect(page.result.current).toBe(true);
  // Other ids make another request, and the answer turns false only when that one hands back
  // exactly these ids.
  page.rerender({ ids: [first.id, second.id] });
  expect(page.result.current).toBe(true);
  await vi.waitFor(() => expect(page.result.current).toBe(false), 3000);
  // An answer for two ids doesn't count for three, so the wait begins again at once.
  page.rerender({ ids: [first.id, second.id, patch().id] });
  expect(page.result.current).toBe(true);
  page.unmount();
});
