import { useEffect } from "react";

/** For a dialog that people write in: nothing done by accident closes it, or leaves the page, once there is something to lose. */
export function useUnsavedWork(isUnsaved: boolean) {
  useEffect(() => {
    if (!isUnsaved) return;
    const stay = (event: Event) => event.preventDefault();
    // A file that is dropped beside its place would be opened instead of the page.
    const occasions = ["beforeunload", "dragover", "drop"];
    for (const occasion of occasions) window.addEventListener(occasion, stay);
    return () => {
      for (const occasion of occasions) window.removeEventListener(occasion, stay);
    };
  }, [isUnsaved]);
  const stayOpen = (event: Event) => isUnsaved && event.preventDefault();
  return { onInteractOutside: stayOpen, onEscapeKeyDown: stayOpen };
}
