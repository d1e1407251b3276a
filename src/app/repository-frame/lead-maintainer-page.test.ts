import { expect, it } from "vitest";
import { leadMaintainerRedirectPath } from "./lead-maintainer-page";

it("goes to the same page of the lead's copy, once the lead is certain", () => {
  const lead = "a".repeat(64);
  const page = {
    selectedPubkey: "b".repeat(64),
    identifier: "docs",
    relayHints: ["wss://a.example"],
    pageSuffix: "/issues",
    search: "?x=1",
    hash: "#y",
    leadResolution: { source: "explicit", leadMaintainer: lead, path: [] },
  } as const;
  expect(leadMaintainerRedirectPath(page)).toMatch(/^\/npub1[^/]+\/a\.example\/docs\/issues\?x=1#y$/);
  const { path } = page.leadResolution;
  const staying = [
    { selectedPubkey: lead },
    { leadResolution: { source: "legacy_inferred", isOwnChoice: false, leadMaintainer: lead, path } },
    { leadResolution: { source: "pending", path } },
  ] as const;
  for (const change of staying) expect(leadMaintainerRedirectPath({ ...page, ...change })).toBeUndefined();
});
