/*
 * Turns a wish to change the maintainers into a signed announcement and follows it until a relay
 * gives it back. changeMembership first plans against what the relays say now, then checks the
 * branches, then asks the signer, and only after that publishes and reads the result back. The
 * plan, with the relay view it was made from, is handed from step to step, so the later checks
 * measure against the same reading. Refusals before publishing leave the announcement unpublished,
 * while a failure afterwards leaves it with the relays or the outbox. Public and private
 * repositories part ways at delivery: only public changes are recorded as pending.
 */
import type { NostrEvent } from "nostr-tools/pure";
import { distinct, filter, from, mergeMap, type Observable } from "rxjs";
import {
  mistakenChangeRefusal,
  publicationPendingRefusal,
  refuseMembershipMutation,
} from "@/events/authority/membership-refusal";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveRepositoryView } from "@/events/authority/resolve-repository";
import { sameTexts } from "@/events/authority/speaking-announcement";
import { repoCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { newestStateOf, type StandingBranches } from "@/events/repository/counting-state";
import { getStateRefs, type PlacedRef } from "@/events/repository/state-event";
import { openGitServers } from "@/git/access/open-git-servers";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import type { OpenServers } from "@/git/push/read-refs-to-keep";
import { findUnmovedBranches, readRefsAfterMove } from "@/git/push/refs-on-servers";
import { actionRunner } from "@/identity/accounts/action-runner";
import type { SignerAccount } from "@/identity/accounts/use-signer-account";
import { graspServiceEndpoint } from "@/lib/grasp-service-address";
import { isDatedAhead, isNewerEvent, newestEventOf } from "@/lib/newest-first";
import { normalizeRelayUrlList } from "@/lib/relay-url";
import { unique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { currentRepositoryTexts, findRepositoryStates } from "@/nostr/loaders/current-replaceable";
import { outboxStore } from "@/nostr/outbox/outbox";
import { relaysWithEvent } from "@/nostr/outbox/outbox-item";
import { timeAfterLastWordOf } from "@/repo/items/last-word";
import type {
  CheckedReplaceables,
  ReplaceableWriteRequest,
} from "@/repo/write-preflight/repository-preflight";
import { followChange, publishChange, publishPrivateChange } from "./follow-changes";
import { keepsRoles } from "./kept-roles";
import type { MembershipChangeOptions, MembershipIntent } from "./membership-intent";
import { matchesMembershipExpectation } from "./membership-outcome";
import { type MembershipPlan, preflightMembershipIntent } from "./membership-preflight";
import { copyToChange } from "./own-list";
import { addPendingChange, pendingChangeOf, pendingChanges } from "./pending-changes";
import { probeStateCommitsAvailable, readBackPublishedAnnouncement } from "./publication-checks";
import { loadMembershipRelayView, type MembershipRelayView } from "./relay-view";
import { rosterChangeOf } from "./roster-role-tags";
import { branchesToSign, findBranchesOfJoining, takeOverBranches } from "./take-over-branches";

/**
 * Counts from the start of the confirmation, so time spent waiting for the signer or for the
 * branches does not use it up.
 */
const ACKNOWLEDGEMENT_LIMIT_MS = 15_000;

/** The repository as the page shows it, and what the page can do with it. */
interface MembershipPage {
  readonly repo: RepositoryView;
  /**
   * Without a pool no unmoved branches are looked for, and no served head ref is passed on when
   * branches are signed.
   */
  readonly pool: GitServerPool | undefined;
  readonly relayUrls: readonly string[];
  readonly account: SignerAccount;
  /** Told in words for people what the change waits for. */
  readonly onWait?: (waitingFor: string) => void;
  /** Runs a write once the repository's relays have told their latest. */
  readonly execute: <Result>(
    request: ReplaceableWriteRequest,
    write: (checked: CheckedReplaceables) => Promise<Result>,
  ) => Promise<Result>;
}

/**
 * Changes who belongs to the repository. Done when a relay has given the new announcement back and it means exactly
 * what was meant. Once signed it stays on its way, whatever fails after that.
 */
export async function changeMembership(
  page: MembershipPage,
  intent: MembershipIntent,
  options: MembershipChangeOptions = {},
): Promise<NostrEvent> {
  const { account, onWait } = page;
  // Planning and signing work on this copy, not on the repository the page handed in. The
  // coordinate looked up below joins the acting account with its identifier, so a pending change
  // blocks only further changes of that person's own announcement.
  const repo = copyToChange(page.repo, account.pubkey, intent);
  const { identifier, isPrivate } = repo;
  const refuseWhilePending = () => {
    if (pendingChangeOf(pendingChanges.value, repoCoordinate(account.pubkey, identifier)))
      throw publicationPendingRefusal();
  };
  // Asked before any relay, so that a second change fails at once instead of after a long wait.
  refuseWhilePending();

  onWait?.("Asking the relays who belongs to the repository. A slow one can take up to 20 seconds.");
  const planned = await planChange({ ...page, repo }, intent, options);
  const { known, plan } = planned;
  const openServers: OpenServers = (cloneUrls, signal) =>
    openGitServers(cloneUrls, isPrivate, account, signal);
  onWait?.("Asking the git servers for all branches.");
  // Comes before the signer, so a change that would leave branches unreachable is refused before
  // the person is asked to approve anything.
  const branches = await readBranchesToSign(planned, page, options, openServers);
  const delivery = deliveryRelays(known, plan, isPrivate);
  onWait?.("Waiting for your signer.");
  // The signed event is only held here. It reaches neither the outbox nor a relay until the checks
  // below have passed.
  const signed = await refuseUnsigned(() => account.signer.signEvent(plan.template));
  // Approving may take a minute, in which another window or device changed the same announcement.
  const refuseIfChanged = () => {
    refuseWhilePending();
    // When the store gives no current texts there is nothing to compare, and only the replaced
    // version decides. Otherwise both must still match the plan: the version this event would
    // replace, and the texts of the view it was planned from.
    const texts = currentRepositoryTexts(identifier, known.view.confirmedMaintainers);
    if (
      eventStore.versionToReplace(signed)?.id !== plan.replacedId ||
      (texts && !sameTexts(texts, known.view))
    )
      refuseMembershipMutation(
        "concurrent_change",
        "The repository was changed elsewhere while this waited for your signature, so your change was not published. Look at the maintainers again, then try once more.",
      );
  };
  refuseIfChanged();
  if (branches) {
    const signBranches = takeOverBranches(repo, {
      ...branches,
      servedHeadRef: page.pool?.getState().headRef,
    });
    // The action gets a wrapped sign function, so a refusal while signing branches reads the same
    // as one for the announcement. A failure here stops the change before the announcement is
    // published.
    await actionRunner.run(
      () => (context) =>
        signBranches({ ...context, sign: (template) => refuseUnsigned(() => context.sign(template)) }),
    );
    // Signing the branches may have taken as long as the first approval, so the earlier check no
    // longer says enough.
    refuseIfChanged();
  }
  onWait?.("Waiting until a relay of the repository has the change.");
  if (isPrivate) await publishPrivateChange(signed, repo.selectedCoordinate);
  else {
    // The outbox must have taken the event before it is recorded as pending. If publishing fails,
    // no pending entry is left to block the next attempt.
    await publishChange(signed, delivery.all);
    addPendingChange({ announcement: signed, signedAt: Date.now() });
  }
  // Recording the pending change may already have started this through followPendingChanges. A
  // second call with the same id returns at once. For a private change, which is not recorded,
  // this call is what starts the watch.
  followChange(signed);
  return confirmChange(signed, known, plan, delivery.confirming).catch((error: unknown) => {
    // Whatever made the confirmation fail, a newer version with other roles explains it better. If
    // the newer version keeps the roles, or there is none, the first error is passed on.
    const latest = eventStore.versionToReplace(signed);
    if (latest && isNewerEvent(latest, signed) && !keepsRoles(signed, latest))
      refuseMembershipMutation(
        "concurrent_change",
        "Another device changed the repository at the same moment, so your change has no effect. Look at the maintainers again, then try once more.",
      );
    throw error;
  });
}

/** A change as it would be now. */
interface PlannedMembership {
  readonly known: MembershipRelayView;
  readonly plan: MembershipPlan;
  /** The state that says where the branches are. */
  readonly latest: NostrEvent | undefined;
}

async function planChange(
  { repo, relayUrls, account, execute }: MembershipPage,
  intent: MembershipIntent,
  { expectedAnnouncementId, announcementFields }: MembershipChangeOptions,
): Promise<PlannedMembership> {
  const { pubkey } = account;
  // The announcement and the state are read before the first wait, so they stand for what was
  // shown when the change was asked for. Reading them after the relays have answered would hide
  // the very difference that is looked for below.
  const shown = eventStore.getReplaceable(REPO_ANNOUNCEMENT_KIND, pubkey, repo.identifier)?.id;
  const shownState = newestEventOf(findRepositoryStates(repo.identifier, repo.confirmedMaintainers));
  const request = {
    kind: REPO_ANNOUNCEMENT_KIND,
    actorPubkey: pubkey,
    expectedEventId: expectedAnnouncementId ?? shown ?? null,
  };
  // The callback only returns what was checked. Nothing is written here; the write comes later,
  // after signing.
  const checked = await execute(request, async (current) => current);
  const known = await loadMembershipRelayView(repo, pubkey, intent, {
    pageRelays: relayUrls,
    absentAuthors: checked.actorEvent ? [] : [pubkey],
    focusedOutboxRelays: checked.focusedOutboxRelays,
    repositoryRelays: checked.repositoryRelays,
  });

  const latest = newestStateOf(known.view.confirmedMaintainers, known.states);
  // Two missing states count as equal, so a repository without any signed state passes.
  if (latest?.id !== shownState?.id)
    refuseMembershipMutation(
      "concurrent_change",
      "Somebody has just pushed or merged here, so nothing was changed. Try again once the page shows it.",
    );
  // Matters only when this change carries such fields itself, as it would then overwrite what the
  // other maintainer wrote.
  if (announcementFields && !sameTexts(known.view, repo))
    refuseMembershipMutation(
      "concurrent_change",
      "Another maintainer has just changed the repository's name, description, websites or topics, so nothing was changed. Look at them again, then try once more.",
    );
  // A roster change names those it removes. Without one, only the intent to leave removes
  // somebody, namely the acting person, and otherwise the list is empty.
  const leaving = rosterChangeOf(intent)?.removePubkeys ?? (intent.type === "leave" ? [pubkey] : []);
  // Addresses that yield no service endpoint drop out of the list. The time is worked out from
  // those leaving, so it is awaited before the plan is made.
  const plan = preflightMembershipIntent(known, {
    actor: pubkey,
    intent,
    fields: announcementFields,
    graspServers: known.view.graspServerAddresses.flatMap((address) => graspServiceEndpoint(address) ?? []),
    now: await timeAfterLastWordOf(leaving, relayUrls),
  });
  return { known, plan, latest };
}

/**
 * A later ref replaces an earlier one of the same name but keeps its place: main at 1, dev at 2,
 * main at 3 gives main at 3, dev at 2. Callers therefore put the refs that should win last.
 */
const lastOfEachName = (refs: readonly PlacedRef[]) => [
  ...new Map(refs.map((ref) => [ref.name, ref])).values(),
];

/**
 * The branches as the person has to sign them before the change, if so. Refuses a change after which some could be fetched from
 * nowhere.
 */
async function readBranchesToSign(
  { known, plan, latest }: PlannedMembership,
  { account, pool }: MembershipPage,
  { restoresBranches = false }: MembershipChangeOptions,
  openServers: OpenServers,
): Promise<StandingBranches | undefined> {
  const { after } = plan;
  const { cloneUrls } = after;
  // Judged by the maintainers after the change. Someone who leaves signs no branches, and the
  // newest state of those who remain counts instead of the latest one.
  const maySign = after.confirmedMaintainers.includes(account.pubkey);
  const restored = restoresBranches ? branchesToSign(plan)?.older : undefined;
  const counting = maySign ? latest : newestStateOf(after.confirmedMaintainers, known.states);
  const state = restored ?? counting;
  // Restoring goes back to an older state, so what the servers hold unmoved is left out.
  const unmoved = restored || !pool ? [] : await findUnmovedBranches(pool);
  const refs = lastOfEachName([...(state ? getStateRefs(state) : []), ...unmoved]);
  const { kept } =
    maySign && !restored ? await readRefsAfterMove(known.view, latest, cloneUrls, openServers) : { kept: [] };
  // Where nobody has signed any, git servers keep what they have.
  const brought =
    maySign && state ? await findBranchesOfJoining(known, after, [...refs, ...kept], openServers) : [];
  // Looks for the commits at the clone addresses that remain after the change, since the ones it
  // drops no longer help anybody to fetch.
  await probeStateCommitsAvailable({ refs: [...refs, ...brought] }, cloneUrls, openServers);

  const elsewhere = [...kept, ...brought];
  const branches = maySign ? branchesToSign(plan, elsewhere) : undefined;
  // A restored state goes ahead of the usual choice. The latest state is passed along as its rival
  // unless it is dated ahead.
  if (restored)
    return { state: restored, elsewhere, rival: latest && isDatedAhead(latest) ? undefined : latest };
  // Undefined means there is nothing to sign, and changeMembership then goes straight on to
  // publishing. Kept and brought refs come after the unmoved ones and so win over them.
  return branches && { ...branches, elsewhere: lastOfEachName([...unmoved, ...elsewhere]) };
}

interface DeliveryRelays {
  /** Where the announcement must arrive. */
  readonly all: readonly string[];
  /** Those whose word says that it is published. */
  readonly confirming: readonly string[];
}

function deliveryRelays(
  { view, relayUrls, indexRelayUrls }: MembershipRelayView,
  { after }: MembershipPlan,
  isPrivate: boolean,
): DeliveryRelays {
  if (isPrivate) return { all: relayUrls, confirming: relayUrls };
  // Only relays that were read for the plan may confirm. If a and b were read and the change adds
  // c, the announcement is sent to c as well, but c's word alone does not count.
  const read = new Set(relayUrls);
  const confirming = unique(
    normalizeRelayUrlList([...view.relays, ...after.relays, ...indexRelayUrls]),
  ).filter((url) => read.has(url));
  // Reached before the signer is asked, so nobody approves a change that no relay could confirm.
  if (confirming.length === 0)
    refuseMembershipMutation(
      "incomplete_relay_view",
      "None of the repository's relays can be reached, so nothing was changed. Try again in a moment, or add another relay in the settings.",
    );
  return {
    all: unique(normalizeRelayUrlList([...relayUrls, ...after.relays, ...indexRelayUrls])),
    confirming,
  };
}

/**
 * Matches whole words in either case: "User rejected" counts as declined, "rejection" does not.
 */
const SIGNER_REFUSAL = /\b(?:denied|declined|rejected|cancelled|canceled|aborted)\b/i;

/** Nothing is published before all of a change is signed. */
async function refuseUnsigned(sign: () => Promise<NostrEvent>): Promise<NostrEvent> {
  try {
    // The await keeps a rejected promise inside this try; returned bare, it would pass the catch
    // by.
    return await sign();
  } catch (failure) {
    // Anything other than an Error or a string gives an empty text, and the message below then
    // leaves out the brackets.
    const text = (
      failure instanceof Error ? failure.message : typeof failure === "string" ? failure : ""
    ).trim();
    if (SIGNER_REFUSAL.test(text))
      refuseMembershipMutation(
        "signing_rejected",
        "Your signer declined this change of the maintainers, so nothing was published.",
      );
    return refuseMembershipMutation(
      "signing_failed",
      `Your signer could not sign this change of the maintainers${text && ` (${text})`}, so nothing was published.`,
    );
  }
}

/** Proves that the signed announcement has arrived and means what was meant. */
async function confirmChange(
  signed: NostrEvent,
  { view, announcements, deletions }: MembershipRelayView,
  { expectation }: MembershipPlan,
  confirming: readonly string[],
): Promise<NostrEvent> {
  // Private relays are all asked at once. For a public change each one is asked when the outbox
  // reports that it has the event.
  const taking$ = view.isPrivate ? from(confirming) : relaysTaking(signed);
  const event = await readBackPublishedAnnouncement(
    signed,
    taking$.pipe(filter((url) => confirming.includes(url))),
    Date.now() + ACKNOWLEDGEMENT_LIMIT_MS,
  );
  // Ends the wait in followChange, which forgets the pending entry. The entry for a mistaken
  // change is added only after this, so neither that nor the dismissal below removes it again.
  eventStore.add(event);
  // Drops the acting person's former announcements, so the one read back speaks for them when the
  // repository is resolved.
  const others = announcements.filter(({ pubkey }) => pubkey !== event.pubkey);
  const resolved = resolveRepositoryView(
    [...view.historicalAnnouncements, ...others, ...deletions, event],
    view.selectedMaintainer,
    view.identifier,
  );
  if (matchesMembershipExpectation(expectation, resolved)) return event;
  if (!view.isPrivate) {
    addPendingChange({ announcement: signed, signedAt: Date.now(), isMistaken: true });
    void outboxStore.dismiss(signed.id);
  }
  throw mistakenChangeRefusal();
}

/** Each relay as soon as it has the event from the outbox. */
function relaysTaking({ id }: NostrEvent): Observable<string> {
  // The outbox emits its whole list on each change, so without distinct the same relay would be
  // told again and again.
  return outboxStore.items$.pipe(
    mergeMap((items) => items.filter((item) => item.id === id).flatMap(relaysWithEvent)),
    distinct(),
  );
}
