import { Fragment } from "react";
import { UserName } from "@/identity/people/user-link";
import { AdvancedRepairLink } from "./advanced-repair-link";

/** A refusal names people by their keys, and may send its reader to advanced repair. Other ids stay as they are. */
export function RefusalText({ text, basePath }: { text: string; basePath: string }) {
  const parts = text.split(/((?<![:\w])[0-9a-f]{64}(?![:\w])|advanced repair)/);
  return parts.map((part, position) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a text have no other name
    <Fragment key={position}>
      {position % 2 === 0 ? (
        part
      ) : part === "advanced repair" ? (
        <AdvancedRepairLink basePath={basePath} />
      ) : (
        <UserName pubkey={part} />
      )}
    </Fragment>
  ));
}
