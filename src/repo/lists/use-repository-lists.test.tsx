// @vitest-environment jsdom
import { renderHook, waitFor } from "@testing-library/react";
import { expect, it } from "vitest";
import { gitIndexRelaysSetting } from "@/device/settings";
import { useRepositoriesByAuthor } from "./use-repository-lists";

it("says nothing of somebody before their own repositories were looked for", async () => {
  gitIndexRelaysSetting.next([]);
  const said: unknown[] = [];
  const page = renderHook(({ pubkey }) => said.push(useRepositoriesByAuthor(pubkey)), {
    initialProps: { pubkey: "a".repeat(64) },
  });
  await waitFor(() => expect(said.at(-1)).toBe("unread"), { timeout: 10_000 });
  said.length = 0;
  page.rerender({ pubkey: "b".repeat(64) });
  expect(said[0]).toBe("loading");
});
