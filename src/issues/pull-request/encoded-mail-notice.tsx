/*
 * Shows a warning if at least one patch of the series counts as encoded mail, and nothing
 * otherwise, as for an empty series.
 */
import { useMemo } from "react";
import type { PatchEvent } from "@/events/items/patch-event";
import { isEncodedMail } from "@/patches/commits/patched-files";
import { PrWarning } from "./pr-warning";

/** For a series that may hold changes which only git sees. */
export function EncodedMailNotice({ series }: { series: readonly PatchEvent[] }) {
  // Kept between renders, so the patches are looked through again only for another list.
  const isEncoded = useMemo(() => series.some(isEncodedMail), [series]);
  if (!isEncoded) return null;
  return (
    <PrWarning>
      Git may find more changes in this than are shown: it was sent as an encoded mail. Ask for it as git
      format-patch writes it.
    </PrWarning>
  );
}
