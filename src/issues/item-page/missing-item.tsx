/*
 * Decides what stands on an item's page while the item itself can't be shown. A full 64-digit id
 * goes through waiting, then a search panel or a not-found page, depending on whether the event is
 * held and how much time has passed. Any shorter text is taken as the beginning of an id and
 * compared with the repository's known items, which ends in a redirect, a choice, or a not-found
 * page. The wording and the way back travel through all these branches as one bundle of props.
 */
import { LoaderCircle, SearchX } from "lucide-react";
import type { ReactNode } from "react";
import { Link, Navigate, useLocation } from "react-router";
import { BegunTexts } from "@/conversation/drafts/begun-texts";
import type { ItemSummary } from "@/events/threads/current-item-state";
import { isHex64 } from "@/lib/identifier-patterns";
import { matchesEventReference } from "@/links/event-reference";
import { pathSegments } from "@/links/path-segments";
import { repositoryPageSuffix } from "@/links/repository-path";
import { knownItems, mayLackSome } from "@/nostr/subscriptions/relay-progress";
import { useEventById } from "@/nostr/use-event";
import { EventNotFoundPanel } from "@/repo/event-search/event-not-found-panel";
import { useRepoItems } from "@/repo/items/repo-items-context";
import type { ItemThreadSearch } from "@/repo/items/use-item-thread-search";
import { useRepoContext } from "@/repo/repo-context";
import { Button } from "@/ui/controls/button";
import { nameText } from "@/ui/name";
import { StatusPage } from "@/ui/status-page";
import { useIsLate } from "@/ui/use-is-late";
import { itemPath } from "../lists/item-rows";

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
  // What is left over in words is passed on to whichever view is chosen, so they share the label
  // and the link back.
  const { itemId, search, searchMore, ...words } = props;
  const { isPrivate } = useRepoContext().itemRelays;
  const isHeld = useEventById(itemId) !== undefined;
  const isLate = useIsLate(NOT_FOUND_DELAY_MS);
  // Comes after the hooks, which must run on every render, and before the search, which needs a
  // whole id.
  if (!isHex64(itemId)) return <ItemOfNumber number={itemId} {...words} />;
  const begunTexts = isLate && <BegunTexts subject={itemId} />;
  // The panel needs all four: the event isn't held, a search exists, the delay is over, and
  // nothing has been found. A search that has found the event falls through to the fetching view
  // until the event is held.
  if (!isHeld && search && isLate && !search.found)
    return (
      <EventNotFoundPanel
        search={search}
        eventId={itemId}
        {...words}
        {...(searchMore && search.settled && { onSearchMore: searchMore })}
        searchMoreActive={!searchMore && !isPrivate}
      >
        {begunTexts}
      </EventNotFoundPanel>
    );
  // Before the delay is over begunTexts is false, which leaves the wrapper below empty; its
  // empty:hidden then takes the padding away too.
  return (
    <>
      {isHeld ? <HeldItem {...words} /> : <Fetching {...words} />}
      <div className="mx-auto w-full max-w-2xl px-4 pb-10 empty:hidden">{begunTexts}</div>
    </>
  );
}

/** An event that is at hand shows at any moment, or else it is none that belongs on this page. */
function HeldItem(words: WordsProps) {
  // The delay counts from when this component mounts, not from when the page opened, so an event
  // that arrives late still gets its full moment.
  return useIsLate(NOT_FOUND_DELAY_MS) ? <NoSuchItem {...words} /> : <Fetching {...words} />;
}

/**
 * The label is more than wording: this comparison also picks the list to look in and the path to
 * link to. Changing the text "Issue" at a caller would send issues down the pull request branch.
 */
const isIssue = ({ itemLabel }: WordsProps) => itemLabel === "Issue";

const nameOf = (words: WordsProps) => (isIssue(words) ? "issue" : "pull request");

/** Leads on to the item whose id begins so, as the lists show it. Until all are known, another one may begin alike. */
function ItemOfNumber({ number, ...words }: WordsProps & { number: string }) {
  const { basePath, repo } = useRepoContext();
  const { issues, prs, reading, askAgain } = useRepoItems();
  const { pathname, search, hash } = useLocation();
  // Gives back a test for ids, used first on the text itself and then on each known item.
  const isMeant = matchesEventReference(number);
  if (!isMeant(number.toLowerCase())) return <NoSuchItem {...words} />; // no id begins with such a text
  // Nothing is decided while the lists still load: a single match now could turn out to be one of
  // several.
  if (reading === "loading") return <Fetching {...words} />;

  const page = isIssue(words) ? "issues" : "prs";
  // Items not known yet count as an empty list; whether that means "none" is settled further down
  // by how far the reading got.
  const known: readonly ItemSummary[] = knownItems(isIssue(words) ? issues : prs) ?? [];
  const meant = known.filter(({ id }) => isMeant(id));
  // Skips the first two segments and keeps the rest, so that a link to a tab survives. From the
  // segments "prs", "12ab" and "commits", "commits" is left and goes behind the full id, followed
  // by the query and the hash.
  const [, , ...tab] = pathSegments(repositoryPageSuffix(pathname));
  const pathTo = ({ id }: ItemSummary) =>
    `${[itemPath(basePath, page, id, repo), ...tab].join("/")}${search}${hash}`;
  // Two names are enough to tell none, one and several apart.
  const [item, another] = meant;
  // Replaces the history entry; otherwise the Back button would land on the short address and be
  // sent forward again.
  if (item && !another) return <Navigate replace to={pathTo(item)} />;
  if (item)
    return (
      <NotOneItem title={`Several ${nameOf(words)}s begin with ${number}`} {...words}>
        <ul className="space-y-2">
          {meant.map((each) => (
            <li key={each.id}>
              <Link to={pathTo(each)} className="text-accent hover:underline">
                {nameText(each.currentSubject)}
              </Link>
            </li>
          ))}
        </ul>
      </NotOneItem>
    );
  // No match is final only if no relay could still add items. Otherwise the page says so and
  // offers to ask again.
  if (!mayLackSome(reading)) return <NoSuchItem {...words} />;
  return (
    <NotOneItem title={`${words.itemLabel} not found`} onRetry={askAgain} {...words}>
      <p>Not all of the repository's relays answered: one of them may know which {nameOf(words)} this is.</p>
    </NotOneItem>
  );
}

function NoSuchItem(words: WordsProps) {
  return (
    <NotOneItem title={`${words.itemLabel} not found`} {...words}>
      <p>This address names no {nameOf(words)}.</p>
    </NotOneItem>
  );
}

interface NotOneItemProps extends WordsProps {
  title: string;
  onRetry?: () => void;
  children: ReactNode;
}

/**
 * The shared frame of the dead ends. "Try again" appears just where a caller passes onRetry; the
 * link back is there in every case.
 */
function NotOneItem({ title, onRetry, children, backPath, backLabel }: NotOneItemProps) {
  return (
    <StatusPage
      icon={SearchX}
      title={title}
      actions={
        <>
          {onRetry && <Button onClick={onRetry}>Try again</Button>}
          <Button variant="outline" asChild>
            <Link to={backPath}>{backLabel}</Link>
          </Button>
        </>
      }
    >
      {children}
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
