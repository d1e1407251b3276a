/*
 * Lists the repositories found through somebody's private services, and tells how the encrypted
 * list of those services stands. One hook gives both the repositories and the state of that list.
 * The state is first put into words, and those words decide whether there is a panel at all;
 * RepositoryPanel then does the sorting, filtering and drawing.
 */
import { LockKeyhole } from "lucide-react";
import { Link } from "react-router";
import { type PrivateGitRelayListState, retryPrivateGitRelayList } from "@/git/access/private-relay-session";
import { countedText } from "@/lib/number-text";
import { newestFirst } from "@/repo/lists/repository-list-models";
import { usePrivateServiceRepositories } from "@/repo/lists/use-repository-lists";
import { Alert, AlertDescription, AlertTitle } from "@/ui/controls/alert";
import { Button } from "@/ui/controls/button";
import { RepositoryPanel } from "./repository-panel";

/**
 * The text is shown in any case; a problem adds the alert with its retry button.
 */
interface ServicesInWords {
  readonly text: string;
  /** Why the list may be an old one, and what can be done. */
  readonly problem?: string;
}

/** How the list of somebody's private services stands; nothing for those who have none. */
function describePrivateServices(
  { pubkey: owner, status, relayUrls }: PrivateGitRelayListState,
  pubkey: string,
): ServicesInWords | undefined {
  // The state may still belong to another account, for instance just after a switch. Its services
  // must not be shown as this person's.
  if (owner !== pubkey) return undefined;
  const count = relayUrls.length;
  // In every other status, no services means no panel: people who use none see nothing of this.
  if (status !== "unavailable")
    return count > 0 ? { text: `Querying ${countedText(count, "private service")}` } : undefined;
  // An unavailable list always gives a panel, even with a count of 0, since the retry button is in
  // it. With 2 addresses left from the last decryption the text counts those 2; with none it says
  // that the list is unavailable.
  return count > 0
    ? {
        text: `Using ${countedText(count, "last decrypted service")}`,
        problem: "Repositories from the last decrypted list remain available.",
      }
    : {
        text: "Encrypted service list unavailable",
        problem: "Retry decryption to restore private repository discovery.",
      };
}

/** The repositories on the private services that somebody uses. */
export function AccessiblePrivateRepositoriesPanel({ pubkey }: { pubkey: string }) {
  const { repos, state } = usePrivateServiceRepositories(pubkey);
  // Worked out after the hook above, which has to run on every render, also when the panel is then
  // left out.
  const services = describePrivateServices(state, pubkey);
  if (!services) return null;
  // Without any address there are no placeholders, so the loading area stays empty and
  // RepositoryPanel hides it. The retry passes on the generation of the state that is on screen.
  return (
    <RepositoryPanel
      heading={
        <span className="inline-flex items-center gap-1.5">
          <LockKeyhole className="size-4 shrink-0 text-muted" aria-hidden />
          Accessible private repositories
        </span>
      }
      action={
        <Button variant="ghost" size="sm" asChild>
          <Link to="/settings#private-git-services">Configure</Link>
        </Button>
      }
      note={
        <>
          <p className="text-sm text-muted">{services.text}</p>
          {services.problem && (
            <Alert className="mt-2">
              <AlertTitle>Current private service list could not be decrypted</AlertTitle>
              <AlertDescription className="flex flex-col items-start gap-2">
                <p>{services.problem}</p>
                <Button
                  variant="outline"
                  size="sm"
                  onClick={() => retryPrivateGitRelayList(state.generation)}
                >
                  Retry decryption
                </Button>
              </AlertDescription>
            </Alert>
          )}
        </>
      }
      repositories={repos}
      compare={newestFirst}
      many="private repositories"
      placeholders={state.relayUrls.length > 0 ? 3 : 0}
      empty={
        <div className="mt-3 text-muted">
          <p className="font-medium text-ink">No accessible private repositories</p>
          <p className="text-sm">Repositories shared through your services will appear here.</p>
        </div>
      }
    />
  );
}
