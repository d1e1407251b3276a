import { decodePathSegment } from "@/links/path-segments";
import { headingSlug } from "./anchored-heading";

/**
 * The place in the page that its address names, as near to the given one as can be: several texts of a page may each
 * have a first footnote. Ids that come from a text's own HTML have a prefix, lest they pass for one of ours. Texts
 * written for other sites know a heading by an id with more dashes in it, and the second of one name by a number after it.
 */
function fragmentTarget(from: Element): Element | undefined {
  const id = decodePathSegment(window.location.hash.slice(1));
  const ids = [id, `user-content-${id}`, headingSlug(id)];
  const [, repeated, count] = /^(.+)-(\d+)$/.exec(headingSlug(id)) ?? [];
  for (let around: Element | null = from; around; around = around.parentElement) {
    const places = Array.from(around.querySelectorAll("[id]"));
    const target =
      places.find((place) => ids.includes(place.id)) ??
      places.filter((place) => place.id === repeated)[Number(count)];
    if (target) return target;
  }
  return undefined;
}

/** Scrolls there with the next picture; the returned function calls it off. */
export function scrollToFragment(from: Element = document.body): () => void {
  const frame = requestAnimationFrame(() =>
    fragmentTarget(from)?.scrollIntoView({ behavior: "smooth", block: "start" }),
  );
  return () => cancelAnimationFrame(frame);
}
