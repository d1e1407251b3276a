import type { NostrEvent } from "nostr-tools/pure";
import type { RepositoryView } from "@/events/authority/repository-view";
import { sameTexts } from "@/events/authority/speaking-announcement";
import { repoCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { actionRunner } from "@/identity/accounts/action-runner";
import { eventStore } from "@/nostr/event-store";
import { currentRepositoryTexts } from "@/nostr/loaders/current-replaceable";
import { publicationGroups } from "@/nostr/outbox/publish-groups";
import type {
  CheckedReplaceables,
  ReplaceableWriteRequest,
} from "@/repo/write-preflight/repository-preflight";
import { takeOverBranches } from "../membership/take-over-branches";
import { buildAdvancedRepairAnnouncement } from "./repair-announcement";
import type { RepairedBranches } from "./repaired-branches";

interface Repair {
  readonly repo: RepositoryView;
  /** The person's own, as they saw it. */
  readonly announcement: NostrEvent;
  readonly roleTags: readonly string[][];
  readonly branches: RepairedBranches;
  /** The default branch by the word of the git servers. */
  readonly servedHeadRef: string | undefined;
  readonly needs: ReplaceableWriteRequest["needs"];
  readonly execute: (
    request: ReplaceableWriteRequest,
    write: (checked: CheckedReplaceables) => Promise<void>,
  ) => Promise<void>;
  readonly onPublished: (eventId: string) => void;
}

/** Replaces the person's role records, and signs the branches that would not count any more. */
export async function publishRepair({
  repo,
  announcement,
  roleTags,
  branches: { takeOver, areRecordsFirst },
  servedHeadRef,
  needs,
  execute,
  onPublished,
}: Repair): Promise<void> {
  const request = {
    kind: REPO_ANNOUNCEMENT_KIND,
    actorPubkey: announcement.pubkey,
    expectedEventId: announcement.id,
    needs,
  };
  await execute(request, ({ actorEvent }) => {
    if (!actorEvent) throw new Error("Your repository announcement is no longer available.");
    // Another maintainer may have changed them while relays were asked.
    const findTexts = () => currentRepositoryTexts(repo.identifier, repo.confirmedMaintainers);
    const current = { ...repo, ...findTexts() };
    const { template } = buildAdvancedRepairAnnouncement(actorEvent, roleTags, current);
    return actionRunner.run(() => async (account) => {
      const signed = await account.sign(template);
      const texts = findTexts();
      if (eventStore.versionToReplace(signed)?.id !== actorEvent.id || (texts && !sameTexts(texts, current)))
        throw new Error("The repository's announcement changed while this waited for your signature.");
      const publishRoles = async () => {
        const coordinate = repoCoordinate(repo.selectedMaintainer, repo.identifier);
        await account.publish(signed, publicationGroups(signed, [coordinate]));
        onPublished(signed.id);
      };
      const signBranches = takeOver && takeOverBranches(repo, { ...takeOver, servedHeadRef });
      if (signBranches && areRecordsFirst) {
        // While the person still belongs to another team, its git servers would follow what they sign for this one.
        const publish: typeof account.publish = async (...state) => {
          await publishRoles();
          await account.publish(...state);
        };
        return signBranches({ ...account, publish });
      }
      await signBranches?.(account);
      await publishRoles();
    });
  });
}
