import { useEffect, useRef } from "react";
import { NavigationType, useLocation, useNavigationType } from "react-router";
import { notePlace, returnToPlace } from "./places-in-history";

/** What counts as one place: the entries of a folder in the code browser keep the scroll position among themselves. */
export function scrollKeyForPath(path: string): string {
  const [root = "", ...rest] = path.split("/tree/");
  const segments = rest.join("/tree/").split("/").filter(Boolean);
  return segments.length > 1 ? `${root}/tree/${segments.slice(0, -1).join("/")}` : path;
}

/** Starts every new place at its top, unless the address names a spot in it, and leads back to where people were. */
export function ScrollToTopOnNavigate(): null {
  const { pathname, hash, key } = useLocation();
  const isReturn = useNavigationType() === NavigationType.Pop;
  const previousPath = useRef<string>(undefined);
  useEffect(() => {
    const previous = previousPath.current;
    previousPath.current = pathname;
    if (hash !== "" || previous === undefined) return;
    if (scrollKeyForPath(previous) !== scrollKeyForPath(pathname)) window.scrollTo(0, 0);
  }, [pathname, hash]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each step in the history is one more
  useEffect(() => {
    if (isReturn) returnToPlace();
    else notePlace();
  }, [isReturn, key]);
  return null;
}
