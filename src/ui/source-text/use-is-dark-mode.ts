import { useSyncExternalStore } from "react";

const isDark = () => document.documentElement.classList.contains("dark");

function watchRootClass(onChange: () => void): () => void {
  const observer = new MutationObserver(onChange);
  observer.observe(document.documentElement, { attributeFilter: ["class"] });
  return () => observer.disconnect();
}

/** Whether the page is drawn dark, for what can't get its colours from the style sheet. */
export function useIsDarkMode(): boolean {
  return useSyncExternalStore(watchRootClass, isDark, () => false);
}
