import { useCallback, useEffect, useMemo, useState } from "react";
import { useLocation } from "react-router";
import type { SoftwareRelease } from "@/events/software/software-records";
import { eventAnchorId } from "@/links/event-reference";

export const RELEASE_LIST_PAGE_SIZE = 20;

/** Below the header of the window. */
const READING_LINE_PX = 96;

export const releaseAnchorId = ({ event }: SoftwareRelease) => `release-${event.id}`;

/** Whether an address with this fragment leads to the release, or to one of its files. */
function isLinked(release: SoftwareRelease, hash: string): boolean {
  const anchor = hash.slice(1);
  return releaseAnchorId(release) === anchor || release.assets.some(({ id }) => eventAnchorId(id) === anchor);
}

/** How many releases have to be shown for the one that the address leads to: whole pages. None when there is none. */
function countToReach(releases: readonly SoftwareRelease[], hash: string): number {
  const position = releases.findIndex((release) => isLinked(release, hash));
  return Math.ceil((position + 1) / RELEASE_LIST_PAGE_SIZE) * RELEASE_LIST_PAGE_SIZE;
}

interface CardPlace {
  readonly id: string;
  readonly top: number;
  readonly bottom: number;
}

interface WindowPlace {
  readonly height: number;
  /** The page can't be scrolled any further. */
  readonly isAtEnd: boolean;
}

/**
 * Which card people are reading: the first that reaches below the header. At the end of the page the last cards never
 * get there: what was chosen counts as long as it is in view.
 */
export function cardInReading(
  cards: Iterable<CardPlace>,
  { height, isAtEnd }: WindowPlace,
  chosen: string | undefined,
): string | undefined {
  let reading: string | undefined;
  let isRead = false;
  for (const { id, top, bottom } of cards) {
    if (isAtEnd && id === chosen && top < height && bottom > READING_LINE_PX) return id;
    if (!isRead) reading = id;
    isRead ||= bottom > READING_LINE_PX;
    if (isRead && !isAtEnd) break;
  }
  return reading;
}

function* placesOf(releases: readonly SoftwareRelease[]): Generator<CardPlace> {
  for (const release of releases) {
    const place = document.getElementById(releaseAnchorId(release))?.getBoundingClientRect();
    if (place) yield { id: release.event.id, top: place.top, bottom: place.bottom };
  }
}

export interface ReleaseListPosition {
  readonly shown: readonly SoftwareRelease[];
  readonly hasMore: boolean;
  readonly showMore: () => void;
  /** The release that people are reading. */
  readonly activeId: string | undefined;
  readonly markActive: (id: string) => void;
}

/**
 * How far a long list of releases is shown, and where in it people are. Begins anew with each `subject`. `loadOlder` is
 * there while relays may have more than the list: where it ends, and while what the address leads to isn't in it, these
 * are asked for.
 */
export function useReleaseListPosition(
  releases: readonly SoftwareRelease[],
  subject: string | undefined,
  loadOlder: (() => void) | undefined,
): ReleaseListPosition {
  const { hash } = useLocation();
  const isLinkOpen = hash !== "" && countToReach(releases, hash) === 0;
  useEffect(() => {
    if (isLinkOpen) loadOlder?.();
  }, [isLinkOpen, loadOlder]);
  const [reached, setReached] = useState({ subject, count: RELEASE_LIST_PAGE_SIZE });
  const count = Math.max(
    reached.subject === subject ? reached.count : RELEASE_LIST_PAGE_SIZE,
    countToReach(releases, hash),
  );
  const [readId, markActive] = useState<string>();
  if (reached.subject !== subject || reached.count !== count) {
    setReached({ subject, count });
    if (reached.subject !== subject) markActive(undefined);
  }
  const shown = useMemo(() => releases.slice(0, count), [releases, count]);
  const linkedId = shown.find((release) => isLinked(release, hash))?.event.id;

  useEffect(() => {
    let frame = 0;
    const measure = () => {
      frame = 0;
      const { innerHeight: height, scrollY } = window;
      const isAtEnd = scrollY + height >= document.documentElement.scrollHeight - 2;
      markActive(cardInReading(placesOf(shown), { height, isAtEnd }, linkedId));
    };
    const follow = () => {
      frame ||= requestAnimationFrame(measure);
    };
    const listening = new AbortController();
    window.addEventListener("scroll", follow, { passive: true, signal: listening.signal });
    window.addEventListener("resize", follow, { signal: listening.signal });
    return () => {
      listening.abort();
      cancelAnimationFrame(frame);
    };
  }, [shown, linkedId]);

  const isAtEnd = shown.length === releases.length;
  return {
    shown,
    hasMore: !isAtEnd || loadOlder !== undefined,
    showMore: useCallback(() => {
      setReached((before) => ({ ...before, count: before.count + RELEASE_LIST_PAGE_SIZE }));
      if (isAtEnd) loadOlder?.();
    }, [isAtEnd, loadOlder]),
    activeId: shown.some(({ event }) => event.id === readId) ? readId : (linkedId ?? shown[0]?.event.id),
    markActive,
  };
}
