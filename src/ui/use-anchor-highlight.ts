import { type RefCallback, useEffect, useState } from "react";
import { useLocation } from "react-router";

type AnchorHighlight = "strong" | "subtle" | "none";

const SEEN_MS = 3000;

/** The entries that the address leads to, and those that it calls unread. */
export function useAddressedAnchors(): { focused: readonly string[]; unread: readonly string[] } {
  const { hash, search } = useLocation();
  const unread = new URLSearchParams(search).get("unread")?.split(",").filter(Boolean) ?? [];
  return { focused: [hash.slice(1), ...unread.slice(0, 1)], unread };
}

/** What the address says of an entry: whether it leads there, and whether it calls it unread. */
export function useAddressedEntry(anchorId: string): { focused: boolean; unread: boolean } {
  const { focused, unread } = useAddressedAnchors();
  return { focused: focused.includes(anchorId), unread: unread.includes(anchorId) };
}

/**
 * Marks the entry that the address points at by its fragment, and those that its query parameter "unread" lists;
 * brings the linked one, or the first unread one, into view. `anchorId` is also the id of the entry's element.
 */
export function useAnchorHighlight(anchorId: string): {
  ref: RefCallback<HTMLElement>;
  highlight: AnchorHighlight;
} {
  const { focused, unread } = useAddressedEntry(anchorId);
  const [element, ref] = useState<HTMLElement | null>(null);
  const [state, setState] = useState<AnchorHighlight>(focused || unread ? "strong" : "none");

  useEffect(() => {
    if (!element) return;
    if (focused) return followLinkedEntry(element, setState);
    return unread ? followUnreadEntry(element, () => setState("none")) : undefined;
  }, [element, focused, unread]);

  return { ref, highlight: state === "none" && unread && !focused ? "subtle" : state };
}

function watchHalfVisible(element: Element, onReport: (visible: boolean) => void): IntersectionObserver {
  const observer = new IntersectionObserver(
    (reports) => onReport((reports.at(-1)?.intersectionRatio ?? 0) >= 0.5),
    { threshold: 0.5 },
  );
  observer.observe(element);
  return observer;
}

const LOOK_EVERY_MS = 150;
const PAGE_GROWS_MS = 10_000;

/** Whether the entry begins where a reader looks first, or the page ends before that. */
function isAtItsPlace(element: HTMLElement): boolean {
  const { top } = element.getBoundingClientRect();
  const margin = Number.parseFloat(getComputedStyle(element).scrollMarginTop) || 0;
  const isPageAtEnd = window.scrollY + window.innerHeight >= document.documentElement.scrollHeight - 2;
  return top > margin - 10 && (top < window.innerHeight / 2 || isPageAtEnd);
}

/**
 * Calls it whenever the page stops scrolling with the entry somewhere else: what it scrolls past is drawn only then, and
 * often turns out higher than it was taken for.
 */
function watchPlace(element: HTMLElement, onMissed: () => void): () => void {
  let lastSeen = window.scrollY;
  const looking = setInterval(() => {
    const isResting = window.scrollY === lastSeen;
    lastSeen = window.scrollY;
    if (isResting && !isAtItsPlace(element)) onMissed();
  }, LOOK_EVERY_MS);
  const end = setTimeout(() => clearInterval(looking), PAGE_GROWS_MS);
  return () => {
    clearInterval(looking);
    clearTimeout(end);
  };
}

/** Scrolls to the entry, holds it in view while the page above it grows, and fades its mark once it was seen. */
function followLinkedEntry(element: HTMLElement, setState: (state: AnchorHighlight) => void): () => void {
  let fading: ReturnType<typeof setTimeout> | undefined;
  let userMoved = false;
  const scrollThere = () => element.scrollIntoView({ behavior: "smooth", block: "start" });

  const listening = new AbortController();
  const stopWatching = watchPlace(element, scrollThere);
  for (const move of ["wheel", "touchmove", "pointerdown", "keydown"]) {
    window.addEventListener(
      move,
      () => {
        userMoved = true;
        stopWatching();
      },
      { passive: true, once: true, signal: listening.signal },
    );
  }

  const frame = requestAnimationFrame(scrollThere);
  const observer = watchHalfVisible(element, (visible) => {
    if (visible) {
      clearTimeout(fading);
      fading = setTimeout(() => {
        setState("subtle");
        fading = setTimeout(() => {
          setState("none");
          observer.disconnect();
        }, SEEN_MS);
      }, SEEN_MS);
      return;
    }
    const shiftedAway = fading !== undefined && !userMoved;
    clearTimeout(fading);
    fading = undefined;
    if (shiftedAway) scrollThere();
    else if (userMoved) observer.disconnect();
  });

  return () => {
    cancelAnimationFrame(frame);
    clearTimeout(fading);
    observer.disconnect();
    stopWatching();
    listening.abort();
  };
}

function followUnreadEntry(element: HTMLElement, onSeen: () => void): () => void {
  let seeing: ReturnType<typeof setTimeout> | undefined;
  const observer = watchHalfVisible(element, (visible) => {
    clearTimeout(seeing);
    if (!visible) return;
    seeing = setTimeout(() => {
      onSeen();
      observer.disconnect();
    }, SEEN_MS);
  });
  return () => {
    clearTimeout(seeing);
    observer.disconnect();
  };
}
