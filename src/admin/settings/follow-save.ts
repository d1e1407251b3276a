import { filter, map, take, takeUntil, timer } from "rxjs";
import type { RepositoryView } from "@/events/authority/repository-view";
import { REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import { withCurrentTexts } from "@/events/repository/announcement-builder";
import { getStateHeadRef } from "@/events/repository/state-event";
import { tagValue } from "@/events/tag-values";
import { eventStore } from "@/nostr/event-store";
import { currentReplaceableEvent, currentRepositoryTexts } from "@/nostr/loaders/current-replaceable";
import { toast } from "@/ui/feedback/toast-store";
import { changedFields, FIELD_LABELS, type SettingsForm, settingsFormOf } from "./settings-form";

/** So long may a save be on its way that began with the version before this one. */
const CROSSING_MS = 60_000;

interface SavedSettings {
  readonly repo: RepositoryView;
  readonly pubkey: string;
  readonly before: SettingsForm;
  readonly saved: SettingsForm;
  /** The new default branch. */
  readonly branch: string | undefined;
}

/** Two people, or two devices, may save at the same moment. Whoever's change is lost by that hears of it. */
export function followSave({ repo, pubkey, before, saved, branch }: SavedSettings): void {
  const { identifier, confirmedMaintainers } = repo;
  const changed = changedFields(before, saved);

  const lostFields = () => {
    const own = eventStore.getReplaceable(REPO_ANNOUNCEMENT_KIND, pubkey, identifier);
    const texts = currentRepositoryTexts(identifier, confirmedMaintainers);
    if (!own || !texts) return []; // deleted, which has a notice of its own
    const now = changedFields(saved, settingsFormOf(withCurrentTexts(own, texts)));
    return now.filter((field) => changed.includes(field)).map((field) => FIELD_LABELS[field]);
  };
  const lostBranch = () => {
    const state = currentReplaceableEvent(REPO_STATE_KIND, pubkey, identifier, confirmedMaintainers);
    const isKept = !branch || !state || getStateHeadRef(state) === `refs/heads/${branch}`;
    return isKept ? [] : ["Default branch"];
  };

  eventStore.insert$
    .pipe(
      filter(({ kind, tags }) => {
        const isAboutRepository = kind === REPO_ANNOUNCEMENT_KIND || kind === REPO_STATE_KIND;
        return isAboutRepository && tagValue({ tags }, "d") === identifier;
      }),
      map(() => [...lostFields(), ...lostBranch()]),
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
