/*
 * Draws the path as a row of links and folds its middle when the row is too narrow. A resize
 * observer stores the row's width and font, the layout function turns them into a number of
 * leading folders to show, and the rest up to the last segment goes behind a button. Whether
 * something was cut is reported to the parent, which also says whether the search box has shrunk.
 * That makes a loop between the two, so the report pauses while the box is small.
 */
import { ChevronRight } from "lucide-react";
import { Fragment, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { Link } from "react-router";
import { mergeClassNames } from "@/ui/class-names";
import { Tooltip, TooltipContent, TooltipTrigger } from "@/ui/controls/tooltip";
import { nameText } from "@/ui/name";
import { layoutBreadcrumbs, measureTextWidth } from "./breadcrumb-layout";

/** The way from the repository's root to what is shown, in one line: folders that don't fit hide behind "…". */
export function PathBreadcrumbs({
  identifier,
  pathSegments,
  currentRef,
  treeUrl,
  searchCompact,
  onTruncatedChange,
}: {
  identifier: string;
  pathSegments: readonly string[];
  currentRef: string;
  treeUrl: (ref: string, path?: string) => string;
  /** The search box beside it has already made room. */
  searchCompact: boolean;
  onTruncatedChange: (truncated: boolean) => void;
}) {
  const line = useRef<HTMLElement>(null);
  // Width 0 is a placeholder until the first measurement, which the observer delivers as soon as
  // it starts to observe.
  const [box, setBox] = useState({ width: 0, font: "14px sans-serif" });
  const path = pathSegments.join("/");
  // Holds the path that was expanded, not a yes or no. After expanding "a/b/c", a move to "a/b/d"
  // makes the comparison below false, so the new path starts folded with no effect to reset it.
  const [expandedPath, setExpandedPath] = useState<string>();

  // Measured before the browser draws, so that the line never changes under the eyes.
  useLayoutEffect(() => {
    const element = line.current;
    if (!element) return;
    const measure = () => {
      const { font } = getComputedStyle(element);
      const width = element.clientWidth;
      // Handing back the old object for an unchanged width lets React skip the render. An empty
      // computed font keeps the former one, so that text can still be measured.
      setBox((before) => (before.width === width ? before : { width, font: font || before.font }));
    };
    // Without flushSync React could put the render off until after the browser has drawn, and the
    // old layout would show for a moment.
    const observer = new ResizeObserver(() => flushSync(measure));
    observer.observe(element);
    return () => observer.disconnect();
  }, []);

  const isExpanded = expandedPath === path;
  const { shownFolders, truncated } = layoutBreadcrumbs(identifier, pathSegments, {
    width: box.width,
    expanded: isExpanded,
    measure: (text) => measureTextWidth(text, box.font),
  });
  // The callback is a dependency, so a parent that passes a new function on each render makes this
  // run each time.
  useEffect(() => {
    // While the search box is small, the room it freed must not bring it back.
    if (!searchCompact) onTruncatedChange(truncated);
  }, [truncated, searchCompact, onTruncatedChange]);

  // The last segment is left out because it is drawn on its own at the end. For
  // src/code/files/a.ts with one shown folder, this gives code and files.
  const hidden = pathSegments.slice(shownFolders, -1);
  return (
    <nav
      ref={line}
      aria-label="Path"
      translate="no"
      className={mergeClassNames(
        "-m-1 flex min-w-0 flex-1 items-center overflow-x-auto overflow-y-hidden p-1 text-base whitespace-nowrap [scrollbar-width:none]",
        // Beside the other controls of a phone there is room for a word.
        path === "" ? "max-sm:basis-24" : "max-sm:order-last max-sm:min-h-10 max-sm:basis-full",
      )}
    >
      <Link
        to={treeUrl(currentRef)}
        title={identifier}
        className={mergeClassNames(
          "shrink-0 truncate rounded-sm font-semibold hover:text-accent hover:underline",
          path === "" ? "max-w-full" : "max-w-1/2",
        )}
      >
        {nameText(identifier)}
      </Link>
      {pathSegments.slice(0, shownFolders).map((folder, index) => {
        // The path up to this folder serves as address and key: in "a/a" the names are equal, but
        // the keys "a" and "a/a" differ.
        const folderPath = pathSegments.slice(0, index + 1).join("/");
        return (
          <Fragment key={folderPath}>
            <Separator />
            <Link
              to={treeUrl(currentRef, folderPath)}
              className="shrink-0 rounded-sm text-muted hover:text-accent hover:underline"
            >
              {nameText(folder)}
            </Link>
          </Fragment>
        );
      })}
      {hidden.length > 0 && (
        <>
          <Separator />
          <Hint text={`Show hidden path: ${hidden.join("/")}`}>
            <button
              type="button"
              aria-label="Expand path"
              onClick={() => setExpandedPath(path)}
              className="touch-target shrink-0 rounded-sm px-1.5 text-muted hover:bg-raised hover:text-ink"
            >
              …
            </button>
          </Hint>
        </>
      )}
      {path !== "" && (
        <>
          <Separator />
          <span className={mergeClassNames("font-medium", isExpanded ? "shrink-0" : "truncate")}>
            {nameText(pathSegments.at(-1) ?? "")}
          </span>
        </>
      )}
    </nav>
  );
}

function Separator() {
  return <ChevronRight className="mx-1 size-3.5 shrink-0 text-muted" aria-hidden />;
}

/**
 * With asChild the child itself becomes the trigger instead of being wrapped in another button, so
 * it should be a single element.
 */
function Hint({ text, children }: { text: string; children: ReactNode }) {
  return (
    <Tooltip>
      <TooltipTrigger asChild>{children}</TooltipTrigger>
      <TooltipContent>{text}</TooltipContent>
    </Tooltip>
  );
}
