import type { NostrEvent } from "nostr-tools/pure";
import { filter, map, merge, type Observable, type Subscription, take, takeUntil, timer } from "rxjs";
import { forgetWithAccess } from "@/device/private-memory";
import type { RepositoryView } from "@/events/authority/repository-view";
import { REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import { MEMBERSHIP_TAG_NAMES, withCurrentTexts } from "@/events/repository/announcement-builder";
import { getStateHeadRef } from "@/events/repository/state-event";
import { tagValue } from "@/events/tag-values";
import { beginningOf } from "@/lib/excerpt";
import { isNewerEvent, unixNow } from "@/lib/newest-first";
import { branchRef } from "@/lib/ref-name";
import { eventStore, isValidEvent } from "@/nostr/event-store";
import { currentReplaceableEvent, currentRepositoryTexts } from "@/nostr/loaders/current-replaceable";
import { toast } from "@/ui/feedback/toast-store";
import {
  changedFields,
  FIELD_LABELS,
  type SettingsField,
  type SettingsForm,
  settingsFormOf,
  settingText,
} from "./settings-form";

/** So long may a save be on its way that began with the version before this one. */
const CROSSING_MS = 60_000;
/** Nobody reads what a colleague saved, and changes it, within that time. */
const AT_ONCE_SECONDS = 10;
/** What any maintainer says of the repository as a whole. All else is about their own copy. */
const SHARED_FIELDS: readonly SettingsField[] = ["name", "description", "websites", "topics"];
/** A message has room for so much of each field. */
const MOST_CHARACTERS = 200;

interface SavedSettings {
  readonly repo: RepositoryView;
  /** The version that was replaced. */
  readonly announcement: NostrEvent;
  readonly saved: SettingsForm;
  /** The new default branch. */
  readonly branch: string | undefined;
}

let following: Subscription | undefined;
forgetWithAccess(() => following?.unsubscribe());

/** Two people, or two devices, may save without knowing of each other. Whoever's change is lost by that is told of it. */
export async function saveAndFollow(save: () => Promise<void>, settings: SavedSettings): Promise<void> {
  following?.unsubscribe(); // who saves again means to replace what they saved before
  await save();
  following = merge(lostChanges(settings), replacedUnseen(settings)).subscribe((words) =>
    toast({ variant: "destructive", duration: Number.POSITIVE_INFINITY, ...words }),
  );
}

interface Words {
  readonly title: string;
  readonly description: string;
}

/** The person's announcement with what counts now; none once it is deleted, which has a notice of its own. */
function currentVersion({ repo, announcement }: SavedSettings): NostrEvent | undefined {
  const { identifier, confirmedMaintainers } = repo;
  const own = eventStore.getReplaceable(REPO_ANNOUNCEMENT_KIND, announcement.pubkey, identifier);
  const texts = currentRepositoryTexts(identifier, confirmedMaintainers);
  return own && texts && withCurrentTexts(own, texts);
}

/** Tells once when somebody who saved at the same moment has taken back what was changed here. */
function lostChanges(settings: SavedSettings): Observable<Words> {
  const { repo, announcement, saved, branch } = settings;
  const { identifier, confirmedMaintainers } = repo;
  const before = settingsFormOf(announcement);
  const changed = changedFields(before, saved);
  const savedAt = unixNow();

  const lostFields = (newer: NostrEvent) => {
    const current = currentVersion(settings);
    if (!current) return [];
    const now = settingsFormOf(current);
    // Later on, only what is as before was overwritten unseen: the rest may well be the next change.
    const mayBeMeant = newer.created_at > savedAt + AT_ONCE_SECONDS ? changedFields(before, now) : [];
    return changedFields(saved, now)
      .filter((field) => changed.includes(field) && !mayBeMeant.includes(field))
      .map((field) => FIELD_LABELS[field]);
  };
  const lostBranch = () => {
    const { pubkey } = announcement;
    const state = currentReplaceableEvent(REPO_STATE_KIND, pubkey, identifier, confirmedMaintainers);
    const isKept = !branch || !state || getStateHeadRef(state) === branchRef(branch);
    return isKept ? [] : ["Default branch"];
  };

  return eventStore.insert$.pipe(
    filter(({ kind, tags }) => {
      const isAboutRepository = kind === REPO_ANNOUNCEMENT_KIND || kind === REPO_STATE_KIND;
      return isAboutRepository && tagValue({ tags }, "d") === identifier;
    }),
    map((newer) => [...lostFields(newer), ...lostBranch()]),
    filter((lost) => lost.length > 0),
    take(1),
    takeUntil(timer(CROSSING_MS)),
    map((lost) => ({
      title: `The settings of ${repo.name} were saved elsewhere at the same time`,
      description: `Not as you saved it: ${lost.join(", ")}. Look at the repository’s settings again.`,
    })),
  );
}

/** Tells once when a relay that couldn't be read before turns out to hold what this save has replaced. */
function replacedUnseen(settings: SavedSettings): Observable<Words> {
  const { repo, announcement } = settings;
  const before = settingsFormOf(announcement);
  const written = eventStore.versionToReplace(announcement);

  const replacedIn = (event: NostrEvent) => {
    const current = currentVersion(settings);
    const isOwn = event.pubkey === announcement.pubkey;
    const wasSeen = event.created_at <= (isOwn ? announcement.created_at : repo.updatedAt);
    if (!current || wasSeen || !written || !isNewerEvent(written, event) || !isValidEvent(event)) return [];
    const theirs = settingsFormOf(event);
    const gone = changedFields(settingsFormOf(current), theirs);
    const fields = changedFields(before, theirs).filter(
      (field) => gone.includes(field) && (isOwn || SHARED_FIELDS.includes(field)),
    );
    const hasOtherRoles =
      isOwn && [announcement, current].every((version) => rolesIn(version) !== rolesIn(event));
    return [
      ...fields.map((field) => {
        const text = beginningOf(settingText(theirs, field), MOST_CHARACTERS);
        return text ? `${FIELD_LABELS[field]} “${text}”` : FIELD_LABELS[field];
      }),
      ...(hasOtherRoles ? ["Maintainers"] : []),
    ];
  };

  return merge(eventStore.insert$, eventStore.outdated$).pipe(
    filter(
      ({ kind, pubkey, tags }) =>
        kind === REPO_ANNOUNCEMENT_KIND &&
        repo.confirmedMaintainers.includes(pubkey) &&
        tagValue({ tags }, "d") === repo.identifier,
    ),
    map(replacedIn),
    filter((replaced) => replaced.length > 0),
    take(1),
    map((replaced) => ({
      title: `The settings of ${repo.name} had been saved elsewhere, too`,
      description: `Your save replaced this: ${replaced.join(", ")}. If it should stay, change it back in the repository’s settings.`,
    })),
  );
}

/** Who maintains the repository by this announcement. */
function rolesIn({ tags }: NostrEvent): string {
  return JSON.stringify(tags.filter(([name = ""]) => MEMBERSHIP_TAG_NAMES.has(name)));
}
