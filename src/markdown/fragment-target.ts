import { decodePathSegment } from "@/links/path-segments";
import { headingSlug } from "./anchored-heading";

/**
 * The place in the page that its address names. Ids that come from a text's own HTML have a prefix, lest they pass
 * for one of ours. Texts written for other sites know a heading by an id with more dashes in it.
 */
function fragmentTarget(): HTMLElement | undefined | null {
  const id = decodePathSegment(window.location.hash.slice(1));
  const own = `user-content-${id}`;
  return (
    document.getElementById(id) ??
    document.getElementById(own) ??
    document.getElementsByName(own)[0] ??
    document.getElementById(headingSlug(id))
  );
}

/** Scrolls there with the next picture; the returned function calls it off. */
export function scrollToFragment(): () => void {
  const frame = requestAnimationFrame(() =>
    fragmentTarget()?.scrollIntoView({ behavior: "smooth", block: "start" }),
  );
  return () => cancelAnimationFrame(frame);
}
