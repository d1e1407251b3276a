import { FolderGit2, LoaderCircle, Search, TriangleAlert } from "lucide-react";
import { type ReactNode, useMemo, useReducer } from "react";
import { Link } from "react-router";
import type { RepositoryView } from "@/events/authority/repository-view";
import { groupBy } from "@/lib/group-by";
import { asItLooks } from "@/lib/plain-letters";
import { relayPool } from "@/nostr/relay-pool";
import { Alert, AlertDescription } from "@/ui/controls/alert";
import { Input } from "@/ui/controls/input";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { useAutoRetry } from "@/ui/feedback/use-auto-retry";
import { PageHead } from "@/ui/page-head";
import { useNearEnd } from "@/ui/use-near-end";
import { useSteadyRows } from "@/ui/use-steady-rows";
import { NamecoinSearchBanner } from "./namecoin-search-banner";
import { pageNamedBy } from "./named-page";
import { NamedPageLink } from "./named-page-link";
import { RelayPillRow, RelayStatusRow } from "./relay-status-pills";
import { RepositoryDirectoryCard, RepositoryDirectoryCardSkeleton } from "./repository-directory-card";
import { useQueryBox } from "./use-query-box";
import { type RepositorySearchResult, useRepositorySearch } from "./use-repository-search";

interface RepositoryDirectoryPageProps {
  /** Lists and searches these relays in place of the usual ones. Memoise it. */
  relayOverride?: readonly string[];
  /** Names them in the title. */
  relayLabel?: string;
  relayStatusBanner?: ReactNode;
}

const LIST = "overflow-clip rounded-lg border bg-surface";
const TALLEST_ROW = 200;
const PLACES = ["first", "second", "third", "fourth", "fifth", "sixth"];

/** Whoever comes back finds the list where they left it: a focus that scrolls would lose the place. */
const focusInPlace = (box: HTMLInputElement | null) => box?.focus({ preventScroll: true });

export function RepositoryDirectoryPage({
  relayOverride,
  relayLabel,
  relayStatusBanner,
}: RepositoryDirectoryPageProps) {
  const { text, setText, isSecret, typed, asked, submit } = useQueryBox();
  const [attempt, tryAgain] = useReducer((attempts: number) => attempts + 1, 0);
  const search = useRepositorySearch({ typed, asked, relayOverride, attempt });
  const { repos, isLoading, relays, profileRelays, namecoin } = search;
  const named = useMemo(() => pageNamedBy(typed), [typed]);

  const allRelays = [...relays.values(), ...profileRelays.values()];
  const hasFailures = allRelays.some(({ isAwaited, told }) => !isAwaited && told !== "all");
  const recovery = useAutoRetry({
    resourceKey: `${asked}:${relayOverride?.join(",") ?? ""}`,
    failed: hasFailures,
    busy: isLoading,
    onRetry() {
      relayPool.connectNow([...relays.keys(), ...profileRelays.keys()]);
      tryAgain();
    },
  });
  return (
    <div className="mx-auto max-w-[1280px] space-y-3 px-4 py-4">
      <PageHead
        title={relayLabel ? `Repositories on ${relayLabel}` : "Repositories"}
        description={`Browse git repositories on ${relayLabel ?? "Nostr"}`}
      />
      <h1 className="text-xl font-semibold">{relayLabel ?? "Repository announcements"}</h1>
      {relayStatusBanner}
      <search>
        <form
          className="relative"
          onSubmit={(event) => {
            event.preventDefault();
            submit();
          }}
        >
          <Search aria-hidden className="absolute top-1/2 left-3 size-4 -translate-y-1/2 text-muted" />
          <Input
            type="search"
            ref={focusInPlace}
            aria-label="Search repositories"
            placeholder="Search repositories…"
            className="h-10 pl-9"
            value={text}
            onChange={(event) => setText(event.target.value)}
          />
          {isLoading && repos !== undefined && repos.length > 0 && (
            <span
              role="status"
              className="pointer-events-none absolute top-1/2 right-9 flex -translate-y-1/2 items-center gap-1.5 bg-surface pl-2 text-sm text-muted"
            >
              <LoaderCircle aria-hidden className="size-4 animate-spin" />
              Loading…
            </span>
          )}
        </form>
      </search>
      {isSecret && (
        <Alert variant="destructive">
          <TriangleAlert aria-hidden />
          <AlertDescription>
            This is a secret key. It was not searched for: whoever sees it can sign in your name.
          </AlertDescription>
        </Alert>
      )}
      {/* One line, whatever becomes of the relays, so that the list stays where it is. They aren't asked for addresses. */}
      {!named?.isAddress && (
        <div className="flex min-h-9 items-center gap-3">
          <div className="relative flex min-w-0 flex-1 gap-4 overflow-x-auto py-1 [scrollbar-width:none]">
            <RelayStatusRow relays={relays} />
            {profileRelays.size > 0 && <RelayPillRow label="User Profile Search:" relays={profileRelays} />}
          </div>
          {hasFailures && <RetryControls recovery={recovery} />}
        </div>
      )}
      {namecoin.isNamecoinQuery && <NamecoinSearchBanner query={asked} namecoin={namecoin} />}
      {named && <NamedPageLink page={named} query={typed} />}
      {repos?.length ? (
        <FoundRepositories repositories={repos} search={search} />
      ) : isLoading || !repos ? (
        // The browser looks for the place that people come back to before there are rows.
        <ul className={LIST} aria-busy style={{ minHeight: search.countBefore * TALLEST_ROW }}>
          {PLACES.map((place) => (
            <RepositoryDirectoryCardSkeleton key={place} />
          ))}
        </ul>
      ) : (
        !named?.isAddress && (
          <NoRepositories
            isAnybodyAsked={relays.size > 0}
            isPartial={allRelays.some(({ told }) => told !== "all")}
            isSearch={typed !== ""}
            isOneRelay={relayOverride !== undefined}
          />
        )
      )}
    </div>
  );
}

function FoundRepositories({
  repositories,
  search,
}: {
  repositories: readonly RepositoryView[];
  search: RepositorySearchResult;
}) {
  const { answered, matchedUserPubkeys, hasMore, hasMoreAtHand, isLoading, loadMore } = search;
  const { rows, handlers } = useSteadyRows(repositories, ({ componentId }) => componentId, answered);
  const namesakes = groupBy(rows, ({ name }) => asItLooks(name));
  return (
    <>
      <ul className={LIST} aria-label="Repositories" {...handlers}>
        {rows.map((repository) => (
          <RepositoryDirectoryCard
            key={repository.componentId}
            repository={repository}
            tellsWhose={answered !== "" || (namesakes.get(asItLooks(repository.name))?.length ?? 0) > 1}
            isUserMatch={repository.confirmedMaintainers.some((pubkey) => matchedUserPubkeys.has(pubkey))}
          />
        ))}
      </ul>
      {hasMore && (
        <EndOfList key={rows.length} isLoading={isLoading && !hasMoreAtHand} onReached={loadMore} />
      )}
    </>
  );
}

/** Asks for more as soon as people come near it: again whenever loading has ended, since a short page may not move it. */
function EndOfList({ isLoading, onReached }: { isLoading: boolean; onReached: () => void }) {
  const marker = useNearEnd<HTMLDivElement>(isLoading ? undefined : onReached);
  return (
    <div ref={marker} className="flex h-12 items-center justify-center">
      {isLoading && <LoaderCircle aria-hidden className="size-5 animate-spin text-muted" />}
    </div>
  );
}

interface NoRepositoriesProps {
  /** There are relays that know repositories. */
  isAnybodyAsked: boolean;
  /** Some relays haven't answered. */
  isPartial: boolean;
  isSearch: boolean;
  isOneRelay: boolean;
}

function NoRepositories(props: NoRepositoriesProps) {
  const [main, hint] = props.isAnybodyAsked
    ? wordsForNone(props)
    : [
        "No relay for finding repositories is set",
        <Link key="settings" to="/settings" className="text-accent hover:underline">
          Add one in the settings
        </Link>,
      ];
  return (
    <div className="rounded-lg border border-dashed px-4 py-14 text-center">
      <FolderGit2 aria-hidden className="mx-auto mb-3 size-7 text-muted" />
      <p className="font-medium">{main}</p>
      <p className="text-sm text-muted">{hint}</p>
    </div>
  );
}

function wordsForNone({
  isPartial,
  isSearch,
  isOneRelay,
}: Omit<NoRepositoriesProps, "isAnybodyAsked">): [string, string] {
  if (isPartial)
    return [
      "No repositories found in the available responses",
      "Some configured relays are unavailable or still searching",
    ];
  const laterHint = "Try a different search or check back later";
  if (isSearch) return ["No repositories match your search", laterHint];
  if (isOneRelay) return ["Search repositories on this relay", "Enter a repository or maintainer name above"];
  return ["No repositories found", laterHint];
}
