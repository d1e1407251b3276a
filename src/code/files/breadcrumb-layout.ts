/** In pixels: the chevron before an item, with the gaps around it. */
const BREADCRUMB_SEPARATOR_WIDTH = 22;
/** In pixels: the "…" that stands for hidden folders. */
const BREADCRUMB_ELLIPSIS_WIDTH = 28;

const FALLBACK_CHARACTER_WIDTH = 7.5;
/** In pixels: hardly any character of the page's font takes more. */
const WIDEST_CHARACTER = 20;

let pen: CanvasRenderingContext2D | null | undefined;

/** How wide a text is in a font of the page, such as "14px sans-serif". */
export function measureTextWidth(text: string, font: string): number {
  try {
    pen ??= document.createElement("canvas").getContext("2d");
    if (pen) {
      pen.font = font;
      return pen.measureText(text).width;
    }
  } catch {
    // Some browsers refuse the canvas to protect their visitors.
  }
  return text.length * FALLBACK_CHARACTER_WIDTH;
}

interface BreadcrumbLayout {
  /** How many of the folders on the way are shown; the others hide behind "…". */
  shownFolders: number;
  /** Something had to be hidden or cut. */
  truncated: boolean;
}

/** Which folders fit between the repository and the last segment. A width of 0 is not known yet. */
export function layoutBreadcrumbs(
  identifier: string,
  segments: readonly string[],
  { width, expanded, measure }: { width: number; expanded: boolean; measure: (text: string) => number },
): BreadcrumbLayout {
  const folders = segments.slice(0, -1);
  if (width === 0) return { shownFolders: expanded ? folders.length : 0, truncated: false };
  // Measuring takes longer than drawing the line, and most paths are short.
  const most = [identifier, ...segments].reduce(
    (sum, text) => sum + text.length * WIDEST_CHARACTER + BREADCRUMB_SEPARATOR_WIDTH,
    BREADCRUMB_ELLIPSIS_WIDTH + BREADCRUMB_SEPARATOR_WIDTH,
  );
  if (most <= width) return { shownFolders: folders.length, truncated: false };

  const needOf = (text: string) => measure(text) + BREADCRUMB_SEPARATOR_WIDTH;
  const last = segments.at(-1);
  const needOfEnds = needOf(identifier) + (last === undefined ? 0 : needOf(last));
  let shownFolders = expanded ? folders.length : 0;
  if (!expanded) {
    let room = width - needOfEnds - BREADCRUMB_ELLIPSIS_WIDTH - BREADCRUMB_SEPARATOR_WIDTH;
    for (const folder of folders) {
      room -= needOf(folder);
      if (room < 0) break;
      shownFolders += 1;
    }
  }
  return { shownFolders, truncated: shownFolders < folders.length || width < needOfEnds };
}
