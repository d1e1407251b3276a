import type { EventTemplate, NostrEvent } from "nostr-tools/pure";
import type { RepositoryMembershipMutationRefusal } from "@/events/authority/membership-refusal";
import type { Role } from "@/events/authority/role-record";

/** How to end a self-authored role interval that was left in "defer". */
type SelfDeferRepair =
  | { readonly action: "continue" }
  | {
      readonly action: "end";
      /** In Unix seconds. */
      readonly boundary: number;
    };

/** One change of a repository's members, as the person behind it means it. */
export type MembershipIntent =
  | {
      readonly type: "update-roster";
      readonly addPubkeys: readonly string[];
      readonly removePubkeys: readonly string[];
    }
  | { readonly type: "accept" | "leave" }
  | { readonly type: "repair-self-defer"; readonly role: Role; readonly repair: SelfDeferRepair };

export interface MembershipChangeOptions {
  /** The own announcement that the person saw; by default the one in the store. */
  readonly expectedAnnouncementId?: string | undefined;
  /** The settings to save with a new roster. */
  readonly announcementFields?: Pick<EventTemplate, "content" | "tags"> | undefined;
  /** Whoever signed the branches last goes, and they go back to where others had signed them before. */
  readonly restoresBranches?: boolean;
}

/** Membership changes as screens offer them. */
export interface MembershipMutation {
  /** False while an earlier change is still being delivered. */
  readonly enabled: boolean;
  readonly deliveryBlocked: boolean;
  /** Fails with a refusal that `failure` tells as well. */
  readonly mutate: (intent: MembershipIntent, options?: MembershipChangeOptions) => Promise<NostrEvent>;
  readonly pendingIntent: MembershipIntent | undefined;
  /** What the pending change waits for, in words for people. */
  readonly waitingFor: string | undefined;
  readonly failure: RepositoryMembershipMutationRefusal | undefined;
  readonly clearFailure: () => void;
}
