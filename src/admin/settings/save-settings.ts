import type { EventTemplate, NostrEvent } from "nostr-tools/pure";
import type { MembershipMutation } from "@/admin/membership/membership-intent";
import { pendingChangeOf, pendingChanges } from "@/admin/membership/pending-changes";
import { probeStateCommitsAvailable } from "@/admin/membership/publication-checks";
import type { RosterChange } from "@/admin/membership/roster-role-tags";
import { branchesToSign, takeOverBranches } from "@/admin/membership/take-over-branches";
import {
  RepositoryMembershipMutationRefusal,
  refuseMembershipMutation,
} from "@/events/authority/membership-refusal";
import type { RepositoryView } from "@/events/authority/repository-view";
import { sameTexts, timeToSpeak } from "@/events/authority/speaking-announcement";
import { repoCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import { getRepoCloneUrls } from "@/events/repository/announcement";
import { MEMBERSHIP_TAG_NAMES } from "@/events/repository/announcement-builder";
import {
  getStateRefs,
  type PlacedRef,
  RepositoryState,
  RepositoryStateFactory,
} from "@/events/repository/state-event";
import { listedTagValues } from "@/events/tag-values";
import { type OpenServers, readRefsToKeep } from "@/git/push/read-refs-to-keep";
import { findLeftBehind, readOwnRefs } from "@/git/push/refs-on-servers";
import { type Action, actionRunner } from "@/identity/accounts/action-runner";
import { messageOf } from "@/lib/error-message";
import { replacementTime } from "@/lib/newest-first";
import { shortRefName } from "@/lib/ref-name";
import { unique, without } from "@/lib/sets";
import { currentReplaceableEvent, currentRepositoryTexts } from "@/nostr/loaders/current-replaceable";
import { publicationGroups } from "@/nostr/outbox/publish-groups";
import { replaceEvent } from "@/nostr/read-before-write/replace-event";
import {
  type CheckedReplaceables,
  type ReplaceableWriteRequest,
  UnreadRelaysError,
} from "@/repo/write-preflight/repository-preflight";

/** What a maintainer changed on the settings page, and from which versions. */
interface SettingsChanges {
  readonly fields: Pick<EventTemplate, "content" | "tags"> | undefined;
  readonly announcementId: string;
  readonly roster: RosterChange | undefined;
  /** With somebody who goes and signed the branches last, what they did to these goes as well. */
  readonly restoresBranches?: boolean;
  /** The new default branch. */
  readonly branch: string | undefined;
  readonly stateId: string | undefined;
  /** The person has been told that some relays couldn't be read, and saves all the same. */
  readonly acceptsUnreadRelays?: boolean;
}

interface SettingsPage {
  /** As the person's own copy shows it. */
  readonly repo: RepositoryView;
  /** As the page shows it. */
  readonly shown: RepositoryView;
  /** The default branch by the word of the git servers. */
  readonly servedHeadRef: string | undefined;
  readonly pubkey: string;
  readonly membership: MembershipMutation;
  readonly openServers: OpenServers;
  readonly execute: (
    request: ReplaceableWriteRequest,
    write: (checked: CheckedReplaceables) => Promise<CheckedReplaceables>,
  ) => Promise<CheckedReplaceables>;
}

/** A signer says only that it was refused, not what: both may ask for it, one after the other. */
async function namingWhatFailed(what: string, save: Promise<unknown>): Promise<void> {
  try {
    await save;
  } catch (failure) {
    const isExplained =
      failure instanceof RepositoryMembershipMutationRefusal || failure instanceof UnreadRelaysError;
    if (isExplained) throw failure;
    throw new Error(`${what} not saved: ${messageOf(failure, "please try again.")}`, { cause: failure });
  }
}

/** Publishes a new announcement, a new default branch, or both. All checks come before the first of them. */
export async function saveRepositorySettings(
  { repo, shown, servedHeadRef, pubkey, membership, openServers, execute }: SettingsPage,
  {
    fields,
    announcementId,
    roster,
    restoresBranches = false,
    branch,
    stateId,
    acceptsUnreadRelays = false,
  }: SettingsChanges,
): Promise<void> {
  const check = (kind: number, expectedEventId: string | undefined) =>
    execute(
      {
        kind,
        actorPubkey: pubkey,
        expectedEventId: expectedEventId ?? null,
        needs: acceptsUnreadRelays ? "nothing" : roster ? "most" : "some",
        relaysToCome: fields && listedTagValues(fields, "relays"),
      },
      async (found) => found,
    );
  const announcement =
    fields || roster ? (await check(REPO_ANNOUNCEMENT_KIND, announcementId)).actorEvent : undefined;
  const state = branch === undefined ? undefined : (await check(REPO_STATE_KIND, stateId)).winner;
  // What the person signs of the branches counts there as well, for more people than their own copy may name.
  const team = shown.confirmedMaintainers.includes(pubkey) ? shown : repo;
  const currentState = () =>
    currentReplaceableEvent(REPO_STATE_KIND, pubkey, repo.identifier, team.confirmedMaintainers);
  const remaining = fields && cloneUrlsWith(fields, repo, pubkey);
  /** The git servers are asked once for all that is saved. */
  let reading: Promise<readonly PlacedRef[]> | undefined;
  const readKept = () => {
    reading ??= readRefsToKeep(team, currentState(), openServers);
    return reading;
  };
  const refsToKeep = state ? await readKept() : [];
  // What somebody gone had pushed. While no server tells, new ones are the way on.
  const kept = remaining ? await readKept().catch(() => undefined) : undefined;
  const standing = currentState();
  if (remaining && without(repo.cloneUrls, remaining).length > 0) {
    await probeStateCommitsAvailable(standing && new RepositoryState(standing), remaining, openServers, true);
    await refuseEmptyServers(
      standing,
      kept ?? [],
      announcement,
      listedTagValues(fields, "clone"),
      openServers,
    );
  }

  if (roster) {
    const options = { expectedAnnouncementId: announcementId, announcementFields: fields, restoresBranches };
    const change = membership.mutate({ type: "update-roster", ...roster }, options);
    await namingWhatFailed("The settings were", change);
  } else if (fields) {
    const after = { ...team, cloneUrls: remaining ?? [] };
    const states = standing ? [standing] : [];
    const branches = kept && branchesToSign({ self: pubkey, before: team, after, states }, kept);
    if (branches) {
      const signing = actionRunner.run(takeOverBranches, repo, { ...branches, servedHeadRef });
      await namingWhatFailed("The settings were", signing);
    }
    const change = actionRunner.run(replaceAction, repo, announcement, REPO_ANNOUNCEMENT_KIND, async () => {
      const address = repoCoordinate(pubkey, repo.identifier);
      const pending = pendingChangeOf(pendingChanges.value, address);
      const onItsWay = pending?.isMistaken ? undefined : pending?.announcement;
      return {
        kind: REPO_ANNOUNCEMENT_KIND,
        created_at: replacementTime(onItsWay ?? announcement, timeToSpeak(repo.updatedAt)),
        ...(onItsWay ? withRolesOf(onItsWay, fields) : fields),
      };
    });
    await namingWhatFailed("The settings were", change);
  }
  if (branch === undefined || !state) return;
  // Whoever removed the last one to sign the branches has signed the same ones anew, or has just brought in a git server.
  const current = currentState();
  const repeated = await RepositoryStateFactory.takeOver(repo.identifier, state, refsToKeep, []);
  const isRepeated = current?.pubkey === pubkey && String(current.tags) === String(repeated.tags);
  const latest = isRepeated ? current : state;
  const change = actionRunner.run(replaceAction, team, latest, REPO_STATE_KIND, () =>
    RepositoryStateFactory.switchHead(latest, branch, refsToKeep),
  );
  await namingWhatFailed("The default branch was", change);
}

/** Colleagues' git servers go with them: whoever moves to other ones takes along what the old ones have. */
async function refuseEmptyServers(
  state: NostrEvent | undefined,
  kept: readonly PlacedRef[],
  announcement: NostrEvent | undefined,
  cloneUrls: readonly string[],
  openServers: OpenServers,
): Promise<void> {
  if (!announcement || cloneUrls.length === 0) return;
  const going = without(getRepoCloneUrls(announcement), cloneUrls);
  if (going.length === 0) return;
  // Where whoever had signed the branches is gone, they are only on the servers.
  const refs = [
    ...kept,
    ...(state ? getStateRefs(state) : await readOwnRefs(announcement, undefined, openServers)),
  ];
  const [missing] = await findLeftBehind(refs, going, cloneUrls, openServers);
  if (missing)
    refuseMembershipMutation(
      "unavailable_git_object",
      `Your new git servers don’t have all branches and tags yet (${shortRefName(missing.name)} is missing), so nothing was changed. Keep the old servers on the list, save, and push. Once the new ones have everything, take the old ones off.`,
    );
}

/** Where the code is once one maintainer has announced other servers. */
function cloneUrlsWith(
  fields: Pick<EventTemplate, "tags">,
  { confirmedAnnouncements }: RepositoryView,
  pubkey: string,
): string[] {
  const others = confirmedAnnouncements.filter((announcement) => announcement.pubkey !== pubkey);
  return unique([...listedTagValues(fields, "clone"), ...others.flatMap(getRepoCloneUrls)]);
}

/** Whom somebody has just invited stays invited, though no relay has given the invitation back yet. */
function withRolesOf(
  { tags }: NostrEvent,
  fields: Pick<EventTemplate, "content" | "tags">,
): Pick<EventTemplate, "content" | "tags"> {
  const isRole = ([name = ""]: string[]) => MEMBERSHIP_TAG_NAMES.has(name);
  return { ...fields, tags: [...fields.tags.filter((tag) => !isRole(tag)), ...tags.filter(isRole)] };
}

/** Publishes a new version, unless the same one was replaced in another window, or while people approved this change. */
function replaceAction(
  repo: RepositoryView,
  replaced: NostrEvent | undefined,
  kind: number,
  makeTemplate: () => PromiseLike<EventTemplate>,
): Action {
  const { identifier, confirmedMaintainers } = repo;
  return ({ self, sign, publish }) => {
    const refuseIfChanged = () => {
      const latest = currentReplaceableEvent(kind, self, identifier, confirmedMaintainers);
      const texts =
        kind === REPO_ANNOUNCEMENT_KIND && currentRepositoryTexts(identifier, confirmedMaintainers);
      if (latest?.id !== replaced?.id || (texts && !sameTexts(texts, repo)))
        throw new Error(
          "The repository announcement or state changed after this operation began. Review the latest value and try again.",
        );
    };
    return replaceEvent({
      address: { kind, pubkey: self, identifier },
      enough: async () => {}, // the relays were asked before anything was published
      make: async () => {
        refuseIfChanged();
        const event = await sign(await makeTemplate());
        refuseIfChanged();
        await publish(event, publicationGroups(event, [repoCoordinate(self, identifier)]));
      },
    });
  };
}
