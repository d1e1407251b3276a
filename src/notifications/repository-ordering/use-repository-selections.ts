/*
 * Gives components the scores of a person's repositories and the means to record a selection or
 * steer its sync. Recording goes to the local store, whose document$ then yields new scores;
 * retrying and enabling go through the notification session.
 */
import { use$ } from "applesauce-react/hooks/use-$";
import { useMemo } from "react";
import type { RepoCoordinate } from "@/events/coordinates";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { useNotificationSession } from "../read-state/use-notifications";
import { type SelectionScores, summedSelectionScores } from "./selection-scores";
import { type RepoOrderingStatus, repoSelectionStoreFor } from "./selection-store";

export interface RepositorySelections {
  readonly scores: SelectionScores;
  readonly recordSelection: (coordinate: RepoCoordinate) => void;
  readonly sync: RepoOrderingStatus;
  readonly retrySync: () => void;
  readonly enableSync: () => void;
}

/** How often whoever is here opens which repository. Without an account that stays on this device. */
export function useRepositorySelections(): RepositorySelections {
  const pubkey = useActivePubkey() ?? "anonymous";
  const session = useNotificationSession(); // while it runs, the devices hear of each other
  const store = useMemo(() => repoSelectionStoreFor(pubkey), [pubkey]);
  const document = use$(store.document$);
  // The time is read when the document changes, not on each render, so the scores stay the same
  // object between changes.
  const scores = useMemo(() => summedSelectionScores(document, Date.now()), [document]);
  return {
    scores,
    recordSelection: (coordinate) => store.record(coordinate),
    sync: use$(store.status$),
    // Without a session, retrying and enabling do nothing, while recording still works.
    retrySync: () => session?.notificationSync.retry(),
    enableSync: () => session?.notificationSync.enableRepoSelectionSync(),
  };
}
