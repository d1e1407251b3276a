import { LoaderCircle, SearchX } from "lucide-react";
import { Link } from "react-router";
import { isHex64 } from "@/lib/identifier-patterns";
import { useEventById } from "@/nostr/use-event";
import { EventNotFoundPanel } from "@/repo/event-search/event-not-found-panel";
import type { ItemThreadSearch } from "@/repo/items/use-item-thread-search";
import { useRepoContext } from "@/repo/repo-context";
import { Button } from "@/ui/controls/button";
import { StatusPage } from "@/ui/status-page";
import { useIsLate } from "@/ui/use-is-late";

/** Long enough for the repository's relays to answer, in most cases. */
const NOT_FOUND_DELAY_MS = 1500;

interface MissingItemProps extends ItemThreadSearch {
  itemId: string;
  /** What the texts call it, such as "Issue". */
  itemLabel: string;
  backPath: string;
  backLabel: string;
}

type WordsProps = Pick<MissingItemProps, "itemLabel" | "backPath" | "backLabel">;

/** In place of an item that isn't at hand: it is awaited for a moment, then the reader sees how the search goes. */
export function MissingItem(props: MissingItemProps) {
  const { itemId, search, searchMore, ...words } = props;
  const { isPrivate } = useRepoContext().itemRelays;
  const isHeld = useEventById(itemId) !== undefined;
  const isLate = useIsLate(NOT_FOUND_DELAY_MS);
  if (!isHex64(itemId)) return <NoSuchItem {...words} />;
  if (isHeld) return <HeldItem {...words} />;
  if (search && isLate && !search.found) {
    return (
      <EventNotFoundPanel
        search={search}
        eventId={itemId}
        {...words}
        {...(searchMore && search.settled && { onSearchMore: searchMore })}
        searchMoreActive={!searchMore && !isPrivate}
      />
    );
  }
  return <Fetching {...words} />;
}

/** An event that is at hand shows at any moment, or else it is none that belongs on this page. */
function HeldItem(words: WordsProps) {
  return useIsLate(NOT_FOUND_DELAY_MS) ? <NoSuchItem {...words} /> : <Fetching {...words} />;
}

const isIssue = ({ itemLabel }: WordsProps) => itemLabel === "Issue";

function NoSuchItem(words: WordsProps) {
  const { itemLabel, backPath, backLabel } = words;
  return (
    <StatusPage
      icon={SearchX}
      title={`${itemLabel} not found`}
      actions={
        <Button variant="outline" asChild>
          <Link to={backPath}>{backLabel}</Link>
        </Button>
      }
    >
      <p>This address names no {isIssue(words) ? "issue" : "pull request"}.</p>
    </StatusPage>
  );
}

function Fetching(words: WordsProps) {
  return (
    <div role="status" className="flex min-h-[40dvh] items-center justify-center gap-2 px-4 text-muted">
      <LoaderCircle className="size-5 animate-spin" aria-hidden />
      Fetching {isIssue(words) ? "issue" : words.itemLabel}…
    </div>
  );
}
