import { useState } from "react";
import { useNavigate } from "react-router";
import { RepositoryMembershipMutationRefusal } from "@/events/authority/membership-refusal";
import { repoQueryCoordinates } from "@/events/authority/repository-coordinates";
import { marksAsPrivate } from "@/events/repository/announcement";
import { openGitServers } from "@/git/access/open-git-servers";
import type { OpenServers } from "@/git/push/read-refs-to-keep";
import { accounts } from "@/identity/accounts/accounts";
import { useSignerAccount } from "@/identity/accounts/use-signer-account";
import { messageOf } from "@/lib/error-message";
import { bringAlong } from "@/nostr/moving/bring-along";
import { useRepoContext } from "@/repo/repo-context";
import { UnreadRelaysError } from "@/repo/write-preflight/repository-preflight";
import { useRepositoryReplaceablePreflight } from "@/repo/write-preflight/use-repository-preflight";
import { toast } from "@/ui/feedback/toast-store";
import { rememberPage } from "@/ui/still-here";
import { saveAndFollow } from "./follow-save";
import { saveRepositorySettings } from "./save-settings";
import type { SettingsEditing } from "./use-settings-editing";
import type { OwnRepository, useUnsavedSettings } from "./use-unsaved-settings";

/**
 * Why it isn't saved, and what can be done: change something first, try again, save over what relays may hold, or wait
 * until what is signed has arrived.
 */
interface SaveProblem {
  readonly reason: string;
  readonly wayOn: "change" | "retry" | "overrule" | "wait";
}

function wayOnAfter(failure: unknown): SaveProblem["wayOn"] {
  if (failure instanceof UnreadRelaysError) return "overrule";
  if (!(failure instanceof RepositoryMembershipMutationRefusal)) return "retry";
  if (failure.code === "publication_pending") return "wait";
  return failure.mayPass ? "retry" : "change";
}

/** Saves what was changed, and tells how that is getting on. */
export function useSavingSettings(
  { resolved, repo, announcement }: OwnRepository,
  { form, forget }: SettingsEditing,
  { membership, isReady, changes }: ReturnType<typeof useUnsavedSettings>,
  /** Gives a text that was typed and not added to anything, if there is one. */
  findLeftText: () => string | undefined,
) {
  const { basePath, git } = useRepoContext();
  const navigate = useNavigate();
  const { execute } = useRepositoryReplaceablePreflight(resolved);
  const account = useSignerAccount();
  const [isSaving, setIsSaving] = useState(false);
  const [problem, setProblem] = useState<SaveProblem>();

  const findMistake = (): string | undefined => {
    const left = findLeftText();
    if (left !== undefined) return `“${left}” is not added yet. Add it, or clear the field.`;
    if (form.customTags.some(marksAsPrivate))
      return "A tag can’t make this repository private: it is public already. Remove the tag “private”, and create a new repository that is private from the start.";
    return undefined;
  };

  const save = async (acceptsUnreadRelays: boolean) => {
    if (!membership || !account) return;
    const mistake = findMistake();
    if (mistake !== undefined) return setProblem({ reason: mistake, wayOn: "change" });
    const isSamePage = rememberPage();
    const isStillHere = () => isSamePage() && accounts.active?.pubkey === account.pubkey;
    setIsSaving(true);
    setProblem(undefined);
    const { pubkey } = announcement;
    const openServers: OpenServers = (cloneUrls, signal) =>
      openGitServers(cloneUrls, repo.isPrivate, account, signal);
    const servedHeadRef = git.pool?.getState().headRef;
    const page = { repo, shown: resolved.repo, servedHeadRef, pubkey, membership, openServers, execute };
    try {
      const changed = changes();
      await saveAndFollow(() => saveRepositorySettings(page, { ...changed, acceptsUnreadRelays }), {
        ...{ repo, announcement, saved: form, branch: changed.branch },
      });
      forget();
      void bringAlong(pubkey, repoQueryCoordinates(repo), repo.relays);
      if (isStillHere()) navigate(`${basePath}/about`);
    } catch (failure) {
      const reason = messageOf(failure, "Failed to save changes");
      setProblem({ reason, wayOn: wayOnAfter(failure) });
      if (!isStillHere())
        toast({
          variant: "destructive",
          title: `The settings of ${repo.name} were not saved`,
          description: reason,
        });
    } finally {
      setIsSaving(false);
    }
  };

  const isOver = problem?.wayOn === "wait" && !membership?.deliveryBlocked;
  return { maySave: isReady && !isSaving, isSaving, problem: isOver ? undefined : problem, save };
}
