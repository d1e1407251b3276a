import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Judge } from "@/events/authority/who-may-change-items";
import type { ItemEventLists } from "./item-events";
import { isPatchEvent, patchEvent } from "./patch-event";
import { buildPatchRevisions } from "./patch-revisions";
import { newestCode, pullRequestVersions } from "./pull-request-versions";

/** The commit that the newest version of a pull request or patch series ends with, as far as it names any. */
export function tipCommitOf(
  root: NostrEvent,
  related: (id: string) => Pick<ItemEventLists, "patches" | "prUpdateEvents">,
  judge: Judge,
  lastPushId?: string,
): string | undefined {
  if (isPatchEvent(root)) {
    const patchesNaming = (id: string) => related(id).patches.map(patchEvent);
    return buildPatchRevisions(patchEvent(root), patchesNaming, judge).at(-1)?.chain.at(-1)?.commitId;
  }
  return newestCode(pullRequestVersions(root, related(root.id).prUpdateEvents, judge, lastPushId))
    .tipCommitId;
}
