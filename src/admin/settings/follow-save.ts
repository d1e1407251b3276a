import type { NostrEvent } from "nostr-tools/pure";
import { filter, map, type Subscription, take, takeUntil, timer } from "rxjs";
import type { RepositoryView } from "@/events/authority/repository-view";
import { REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import { withCurrentTexts } from "@/events/repository/announcement-builder";
import { getStateHeadRef } from "@/events/repository/state-event";
import { tagValue } from "@/events/tag-values";
import { unixNow } from "@/lib/newest-first";
import { branchRef } from "@/lib/ref-name";
import { eventStore } from "@/nostr/event-store";
import { currentReplaceableEvent, currentRepositoryTexts } from "@/nostr/loaders/current-replaceable";
import { toast } from "@/ui/feedback/toast-store";
import { changedFields, FIELD_LABELS, type SettingsForm, settingsFormOf } from "./settings-form";

/** So long may a save be on its way that began with the version before this one. */
const CROSSING_MS = 60_000;
/** Nobody reads what a colleague saved, and changes it, within that time. */
const AT_ONCE_SECONDS = 10;

interface SavedSettings {
  readonly repo: RepositoryView;
  readonly pubkey: string;
  readonly before: SettingsForm;
  readonly saved: SettingsForm;
  /** The new default branch. */
  readonly branch: string | undefined;
}

let following: Subscription | undefined;

/** Two people, or two devices, may save at the same moment. Whoever's change is lost by that hears of it. */
export async function saveAndFollow(save: () => Promise<void>, settings: SavedSettings): Promise<void> {
  following?.unsubscribe(); // who saves again means to replace what they saved before
  await save();
  following = followSave(settings);
}

function followSave({ repo, pubkey, before, saved, branch }: SavedSettings): Subscription {
  const { identifier, confirmedMaintainers } = repo;
  const changed = changedFields(before, saved);
  const savedAt = unixNow();

  const lostFields = (newer: NostrEvent) => {
    const own = eventStore.getReplaceable(REPO_ANNOUNCEMENT_KIND, pubkey, identifier);
    const texts = currentRepositoryTexts(identifier, confirmedMaintainers);
    if (!own || !texts) return []; // deleted, which has a notice of its own
    const now = settingsFormOf(withCurrentTexts(own, texts));
    // Later on, only what is as before was overwritten unseen: the rest may well be the next change.
    const mayBeMeant = newer.created_at > savedAt + AT_ONCE_SECONDS ? changedFields(before, now) : [];
    return changedFields(saved, now)
      .filter((field) => changed.includes(field) && !mayBeMeant.includes(field))
      .map((field) => FIELD_LABELS[field]);
  };
  const lostBranch = () => {
    const state = currentReplaceableEvent(REPO_STATE_KIND, pubkey, identifier, confirmedMaintainers);
    const isKept = !branch || !state || getStateHeadRef(state) === branchRef(branch);
    return isKept ? [] : ["Default branch"];
  };

  return eventStore.insert$
    .pipe(
      filter(({ kind, tags }) => {
        const isAboutRepository = kind === REPO_ANNOUNCEMENT_KIND || kind === REPO_STATE_KIND;
        return isAboutRepository && tagValue({ tags }, "d") === identifier;
      }),
      map((newer) => [...lostFields(newer), ...lostBranch()]),
      filter((lost) => lost.length > 0),
      take(1),
      takeUntil(timer(CROSSING_MS)),
    )
    .subscribe((lost) =>
      toast({
        variant: "destructive",
        duration: Number.POSITIVE_INFINITY,
        title: `The settings of ${repo.name} were saved elsewhere at the same time`,
        description: `Not as you saved it: ${lost.join(", ")}. Look at the repository’s settings again.`,
      }),
    );
}
