import type { NostrEvent } from "nostr-tools/pure";
import type { Observable } from "rxjs";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { LiveRelayGroup } from "@/nostr/repository-relay-group";
import type { RelayProgress } from "@/nostr/subscriptions/relay-progress";
import type { EventSearch } from "../event-search/event-search-state";
import type { ReplaceableWriteWindow } from "../write-preflight/replaceable-write-window";
import type { AnnouncementReading } from "./announcement-discovery";

/** Whether a repository is a private one that the signed-in person can read. Public relays are asked only if "absent". */
export type PrivateRepositoryProbe =
  | { readonly status: "loading" }
  /** In doubt, the person may have private relays that nobody told of in time: public ones don't hear the name. */
  | { readonly status: "absent"; readonly isInDoubt: boolean }
  /** It was open on this page, but not for who is signed in now, if anybody. */
  | { readonly status: "closed" }
  | {
      readonly status: "found";
      /** The private relays that hold the repository. */
      readonly relayUrls: readonly string[];
      readonly repo: RepositoryView;
    }
  | {
      readonly status: "unavailable";
      /** A sentence for the screen. */
      readonly error: string;
    };

/** How far the relays of a repository are read, and what a write of its announcement or state needs of that. */
export interface FollowedReplaceables {
  /** How far announcements, states and the deletions that name their addresses are read. */
  readonly replaceableProgress: RelayProgress;
  /** How far the deletions that name the candidate events are read. */
  readonly replaceableDeletionProgress: RelayProgress;
  /** The announcements and states whose deletion is being watched, sorted. */
  readonly replaceableDeletionCandidateIds: readonly string[];
  /** Does nothing while the write window is held. */
  readonly restartReplaceables: (kind: "base" | "deletions") => void;
  /** Before a write: until then, relays aren't asked for the states that are known here. */
  readonly readAllStates: () => void;
  readonly replaceableWriteWindow: ReplaceableWriteWindow;
  /** The newest state of each maintainer that each relay served, by relay URL: also what is outdated elsewhere. */
  readonly relayStates$: Observable<ReadonlyMap<string, readonly NostrEvent[]>>;
}

/**
 * A repository that was found. A new object comes with each change, and what is said of relays in it is replaced when
 * maintainers change: whoever waits for one has to look here again.
 */
export interface ResolvedRepository extends FollowedReplaceables {
  readonly repo: RepositoryView;
  /** For a private repository exactly the relays that hold it. */
  readonly repoRelayGroup: LiveRelayGroup;
  /** Relays where maintainers publish and read, beside those of the repository; none for a private one. */
  readonly extraRelaysForMaintainerMailboxCoverage: LiveRelayGroup;
}

export interface RepositoryResolution {
  readonly resolved?: ResolvedRepository | undefined;
  /** The search on public relays; none while the repository may be private. */
  readonly repoSearch?: EventSearch | undefined;
  readonly announcements: AnnouncementReading;
  readonly privateProbe: PrivateRepositoryProbe;
}
