/*
 * Checks which site is picked while the trust in some signers is still loading, and that a preview
 * is trusted no further than the lesser known of its signer and its builder. Short tuples become
 * job and result events, which go through the real buildCiRuns, while the trust they are judged by
 * is made up here from a list of known signers.
 */
import { expect, it } from "vitest";
import type { RunsTrust } from "@/ci/trust/runs-trust";
import { ciTrustResolutionLabel, settleCiTrustResolution } from "@/ci/trust/trust-classification";
import { buildCiRuns, type CiRunGroup } from "@/events/ci/ci-run-groups";
import { sampleEvent } from "@/events/sample-event";
import { bestKnownPreview, trustInPreview } from "./best-known-preview";

const [maintainers, stranger] = ["c".repeat(64), "e".repeat(64)];

type Published = [signer: string, site: string, created_at: number, builder?: string];

function runsWithSites(...published: Published[]): CiRunGroup[] {
  const jobs = published.map(([signer, site, , pubkey = signer]) =>
    sampleEvent({
      kind: 9841,
      pubkey,
      tags: [
        ["conclusion", "success"],
        ["output", "nsite", site],
      ],
    }),
  );
  // Each result names its job by id in a q tag, so the jobs must exist first, and the shared index
  // keeps the pairs together.
  const results = published.map(([pubkey, , created_at], i) =>
    sampleEvent({ kind: 9842, pubkey, created_at, tags: [["q", jobs[i]?.id ?? ""]] }),
  );
  return buildCiRuns(results, [], jobs);
}

/** The signers of whom everything is known that can be. */
function trustIn(...known: string[]): RunsTrust {
  const ofRun = ({ pubkey }: CiRunGroup) => {
    // A signer outside the list stays loading. A listed stranger is settled with no evidence at
    // all, which is what yields "No known context".
    if (!known.includes(pubkey)) return { phase: "loading" } as const;
    const evidence = {
      kind: "maintainer-request",
      classification: "maintainer-directed",
      summary: "",
      detail: "",
      scope: "run",
    } as const;
    return settleCiTrustResolution(pubkey === maintainers ? [evidence] : [], "complete");
  };
  return {
    requestBehind: () => undefined,
    ofRun,
    // A job is judged by whoever signed its result, so a copy of the run gets that key.
    ofJob: (run, { result }) => ofRun({ ...run, pubkey: result.pubkey }),
  };
}

it("never offers a stranger's newer site in place of the one that maintainers had built", () => {
  const runs = runsWithSites(
    [maintainers, "https://old.example/", 10],
    [maintainers, "https://real.example/", 20],
    [stranger, "https://trap.example/", 30],
  );
  const siteWhenKnown = (...known: string[]) => bestKnownPreview(runs, trustIn(...known))?.url;
  expect(siteWhenKnown(maintainers, stranger)).toBe("https://real.example/");
  expect(siteWhenKnown(maintainers)).toBe("https://real.example/");
  // The maintainers are loading here: they rank half a step ahead of the settled stranger, and a
  // best candidate that is loading gives no site.
  expect(siteWhenKnown(stranger)).toBeUndefined();
  expect(siteWhenKnown()).toBeUndefined();
  const [onlySite] = runsWithSites([stranger, "https://trap.example/", 30]);
  // A lone site has no rival, so it is returned without a look at trust.
  expect(onlySite && bestKnownPreview([onlySite], trustIn())?.url).toBe("https://trap.example/");
});

it("warns of what a good provider built for a stranger", () => {
  const trust = trustIn(maintainers, stranger);
  const labelOf = (signer: string) => {
    const preview = bestKnownPreview(runsWithSites([signer, "https://site.example/", 1, maintainers]), trust);
    return preview && ciTrustResolutionLabel(trustInPreview(preview, trust));
  };
  expect([maintainers, stranger].map(labelOf)).toEqual(["Maintainer-directed", "No known context"]);
});
