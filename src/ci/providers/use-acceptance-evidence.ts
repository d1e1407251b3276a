/*
 * Finds out whether coordinators accepted a provider's jobs in runs that people whom the viewer
 * follows had asked for. The observed job ids lead to the workflow results that quote them, those
 * results to runs, and the signers of the runs to the network activity to look at.
 * acceptanceEvidence then judges runs and network together. Nothing is searched without a viewer
 * or before the jobs are read.
 */
import { map, type Observable, of, switchMap } from "rxjs";
import { buildCiRuns } from "@/events/ci/ci-run-groups";
import type { CiJobResult } from "@/events/ci/workflow-records";
import { CI_WORKFLOW_RESULT_KIND } from "@/events/event-kinds";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { sortedSetKey, unique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { readFromRelays } from "@/nostr/subscriptions/read-from-relays";
import { combineReadings, type Reading } from "@/nostr/subscriptions/relay-progress";
import { watchAnswers } from "@/nostr/watch-stored-events";
import type { CiTrustEvidence } from "../trust/trust-classification";
import { watchNetworkActivity } from "../trust/viewer-network";
import { watchFollowedPeople } from "../trust/viewer-repository-graph";
import { useStreamOf } from "../use-stream-of";
import { acceptanceEvidence } from "./accepted-jobs";
import { type ObservedJobResults, watchProviderRelays } from "./use-observed-job-results";

export interface AcceptanceEvidence {
  readonly reading: Reading;
  readonly evidence: readonly CiTrustEvidence[];
}

const PENDING: AcceptanceEvidence = { reading: "loading", evidence: [] };
const NOTHING_TO_FIND: AcceptanceEvidence = { reading: "read", evidence: [] };

/** Requests name coordinators. Whether people whom the viewer follows rely on a provider shows in the jobs these accepted. */
export function useAcceptanceEvidence(
  provider: string,
  { jobs, reading }: ObservedJobResults,
  relayHints: readonly string[],
): AcceptanceEvidence {
  const viewer = useActivePubkey();
  const isWanted = viewer !== undefined && reading !== "loading" && jobs.length > 0;
  // Made from the viewer and the set of job ids, so a further job starts a new search while a mere
  // change of order doesn't.
  const key = isWanted ? `${viewer} ${sortedSetKey(jobs.map(({ event }) => event.id))}` : undefined;
  const found = useStreamOf(key, () =>
    viewer === undefined ? of(NOTHING_TO_FIND) : watchAcceptance(viewer, provider, jobs, relayHints),
  );
  // found is undefined until the stream gives its first answer.
  if (isWanted) return found ?? PENDING;
  // While the jobs are still being read, some may yet turn up, so the answer stays open. Without a
  // viewer, or with no jobs after reading, it is final.
  return viewer !== undefined && reading === "loading" ? PENDING : NOTHING_TO_FIND;
}

function watchAcceptance(
  viewer: string,
  provider: string,
  jobs: readonly CiJobResult[],
  relayHints: readonly string[],
): Observable<AcceptanceEvidence> {
  const results = { kinds: [CI_WORKFLOW_RESULT_KIND], "#q": jobs.map(({ event }) => event.id) };
  const reading$ = watchProviderRelays(provider, relayHints).pipe(
    switchMap((relays) => readFromRelays(relayPool, relays, [results], eventStore)),
  );
  // switchMap drops the network watch of an earlier answer as soon as a newer one comes, so old
  // runs can't overwrite new ones.
  return watchAnswers(eventStore, [results], reading$).pipe(
    switchMap(({ events, reading }) => {
      if (reading === "loading") return of(PENDING);
      // Runs that hold none of the given jobs say nothing about this provider and are dropped.
      const runs = buildCiRuns(
        events,
        [],
        jobs.map(({ event }) => event),
      ).filter((run) => run.jobs.length > 0);
      // Without runs there are no coordinators to ask about, so the network isn't watched at all.
      if (runs.length === 0) return of({ reading, evidence: [] });
      const coordinators = unique(runs.map(({ pubkey }) => pubkey));
      return watchNetworkActivity(viewer, watchFollowedPeople(viewer), coordinators).pipe(
        map((network) =>
          network
            ? {
                reading: combineReadings([reading, network.reading]),
                evidence: acceptanceEvidence(runs, network),
              }
            : PENDING,
        ),
      );
    }),
  );
}
