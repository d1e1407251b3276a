import type { NostrEvent } from "nostr-tools/pure";
import type { RepositoryView } from "@/events/authority/repository-view";
import { repoCoordinate } from "@/events/coordinates";
import { REPO_STATE_KIND } from "@/events/event-kinds";
import type { BranchesToSign, StandingBranches } from "@/events/repository/counting-state";
import { RepositoryStateFactory } from "@/events/repository/state-event";
import type { OpenServers } from "@/git/push/read-refs-to-keep";
import { readRefsAfterMove } from "@/git/push/refs-on-servers";
import type { Action } from "@/identity/accounts/action-runner";
import { isDatedAhead } from "@/lib/newest-first";
import { unique, without } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { publicationGroups } from "@/nostr/outbox/publish-groups";
import { replaceEvent } from "@/nostr/read-before-write/replace-event";

/**
 * What has to be signed before people come or go, or before there are other git servers. New ones may know nothing of what
 * somebody gone had pushed: these would outvote the ones that have it.
 */
export async function findBranchesToTakeOver(
  repo: RepositoryView,
  cloneUrls: readonly string[],
  latest: NostrEvent | undefined,
  toSign: BranchesToSign | undefined,
  openServers: OpenServers,
): Promise<StandingBranches | undefined> {
  const isServerNew = without(cloneUrls, repo.cloneUrls).length > 0;
  if (!toSign && !isServerNew) return undefined;
  const { kept: elsewhere } = await readRefsAfterMove(repo, latest, cloneUrls, openServers);
  if (toSign) return { ...toSign, elsewhere };
  return elsewhere.length > 0 ? { state: latest, elsewhere, rival: latest } : undefined;
}

/** Signs the branches as they stand, which only counted because of somebody who goes. */
export function takeOverBranches(
  {
    identifier,
    selectedCoordinate,
    isPrivate,
  }: Pick<RepositoryView, "identifier" | "selectedCoordinate" | "isPrivate">,
  { state, elsewhere, rival }: StandingBranches,
): Action {
  return ({ self, sign, publish }) =>
    replaceEvent({
      address: { kind: REPO_STATE_KIND, pubkey: self, identifier },
      enough: async () => {}, // the relays were asked before
      make: async () => {
        const own = eventStore.getReplaceable(REPO_STATE_KIND, self, identifier);
        // A time that no clock shows is left to whoever signed it, and goes with them; also where they stay, and say the same.
        const isSaid = rival?.id === state?.id && elsewhere.length === 0;
        const outdone = [own, isSaid ? undefined : rival, state && !isDatedAhead(state) ? state : undefined];
        const event = await sign(
          await RepositoryStateFactory.takeOver(identifier, state, elsewhere, outdone),
        );
        // Who has just been invited to a private repository has no copy there, or a public one.
        const ofOwn = isPrivate ? [] : [repoCoordinate(self, identifier)];
        await publish(event, publicationGroups(event, unique([selectedCoordinate, ...ofOwn])));
      },
    });
}
