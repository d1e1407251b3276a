import { type MouseEvent, useCallback } from "react";
import { useNavigate } from "react-router";

/**
 * Opens the plain links within an element without loading the page anew. For lists of thousands of links, which would
 * each follow the address otherwise.
 */
export function useLinkClicks(): (event: MouseEvent) => void {
  const navigate = useNavigate();
  return useCallback(
    (event) => {
      const isPlainClick =
        event.button === 0 && !(event.metaKey || event.ctrlKey || event.shiftKey || event.altKey);
      const link = event.target instanceof Element ? event.target.closest("a") : null;
      const address = link?.getAttribute("href");
      if (!isPlainClick || event.defaultPrevented || !address?.startsWith("/")) return;
      event.preventDefault();
      navigate(address);
    },
    [navigate],
  );
}
