import { useLayoutEffect, useState } from "react";
import { bytesToDataUrl } from "@/lib/file-kind";

/**
 * An address under which the elements of the page show, play or draw a file; before the page is drawn. The bytes of a
 * large one are not copied into it. Drawings are: opened in a tab of their own, scripts in them would otherwise run with
 * all rights of this page.
 */
export function useFileAddress(bytes: Uint8Array, mime: string): string | undefined {
  const [address, setAddress] = useState<string>();
  useLayoutEffect(() => {
    if (mime === "image/svg+xml") return setAddress(bytesToDataUrl(bytes, mime));
    const created = URL.createObjectURL(new Blob([new Uint8Array(bytes)], { type: mime }));
    setAddress(created);
    return () => URL.revokeObjectURL(created);
  }, [bytes, mime]);
  return address;
}
