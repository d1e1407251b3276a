/*
 * Puts the verification status of a ref into an icon, a tooltip and a badge. One table decides
 * which statuses have a mark at all; the icon and the tooltip both read it, so they appear and
 * vanish together. The tooltip's words come from a switch over the same statuses, and both they
 * and the badge ask `useServersWithRef` where else the ref is found.
 */
import type { ReactNode } from "react";
import { shortCommitId } from "@/git/objects/commit-ids";
import { countedText } from "@/lib/number-text";
import { formatRelativeTime } from "@/lib/time-text";
import { urlHostname } from "@/lib/url-text";
import { Badge } from "@/ui/controls/badge";
import { Tooltip, TooltipContent, TooltipTrigger } from "@/ui/controls/tooltip";
import { AbsentIcon, AgreementIcon, AheadIcon, DifferenceIcon, ServerIcon } from "../servers/server-icons";
import type { RefVerificationStatus, RefWithStatus } from "./ref-verification";
import { useServersWithRef } from "./servers-with-ref";

/**
 * A status without an entry fails to compile, so a new one can't be forgotten here. `undefined`
 * means that there is nothing to tell: no icon, and no tooltip either.
 */
const STATUS_ICONS = {
  verified: { Icon: AgreementIcon, look: "text-open", label: "matches the Nostr state" },
  mismatch: { Icon: DifferenceIcon, look: "text-warning", label: "differs from the Nostr state" },
  "old-state": { Icon: DifferenceIcon, look: "text-info", label: "has an older Nostr state" },
  "state-behind": { Icon: AheadIcon, look: "text-warning", label: "is ahead of the Nostr state" },
  "git-server-only": { Icon: ServerIcon, look: "text-muted", label: "is not in the Nostr state" },
  "not-on-server": { Icon: AbsentIcon, look: "text-muted/60", label: "is not on this server" },
  "no-state": undefined,
  loading: undefined,
} as const satisfies Record<
  RefVerificationStatus,
  { Icon: typeof AheadIcon; look: string; label: string } | undefined
>;

export function RefStatusIcon({ status }: { status: RefVerificationStatus }) {
  const drawing = STATUS_ICONS[status];
  return drawing ? (
    <drawing.Icon role="img" aria-label={drawing.label} className={`size-3.5 shrink-0 ${drawing.look}`} />
  ) : null;
}

/** The icon's meaning in words, beside what carries it. */
export function RefStatusTooltip({
  item,
  side,
  children,
}: {
  item: RefWithStatus;
  side?: "right";
  children: ReactNode;
}) {
  // Hands the children back bare, so nobody gets an empty tooltip for a status that
  // `RefStatusText` has no words for.
  if (STATUS_ICONS[item.status] === undefined) return children;
  return (
    <Tooltip>
      <TooltipTrigger asChild>{children}</TooltipTrigger>
      <TooltipContent side={side}>
        <RefStatusText item={item} />
      </TooltipContent>
    </Tooltip>
  );
}

/**
 * The switch on `status` also narrows the type: commits, server address and time of the older
 * state are read only in the cases that use them.
 */
function RefStatusText({ item: ref }: { item: RefWithStatus }): ReactNode {
  // Hooks have to run in the same order at each render, so this stands before the switch although
  // only some cases use it.
  const serversWithRef = useServersWithRef(ref);
  // Undefined when the signed state itself is shown rather than a server; the texts below then
  // speak without a host name.
  const host = ref.effectiveSource === "nostr" ? undefined : urlHostname(ref.effectiveSource);
  // `false` when no server has the ref, which draws nothing and lets `||` below put another
  // sentence in its place.
  const availableOn = serversWithRef.length > 0 && (
    <p>Available on: {serversWithRef.map(urlHostname).join(", ")}</p>
  );
  switch (ref.status) {
    case "verified":
      // A host is named only when its own refs are shown. Otherwise the text depends on whether
      // some server has the ref or the signed state stands alone.
      if (host) return `${host} matches the Nostr state for this ref`;
      return serversWithRef.length > 0
        ? "Matches Nostr state — the maintainer's published state matches this git server"
        : "The maintainer's published state — no git server is known to have this ref";
    case "mismatch": {
      // One that differs, whoever supplies what is shown.
      const server = urlHostname(ref.serverUrl);
      return (
        <>
          <p className="font-medium">Differs from Nostr state</p>
          <p>
            Nostr state has {shortCommitId(ref.stateCommit)} but {server} has{" "}
            {shortCommitId(ref.serverCommit)}
          </p>
          <p>The maintainer likely pushed directly to {server} without publishing a Nostr state update.</p>
        </>
      );
    }
    case "old-state": {
      // May come out empty; the sentence below then leaves out the "from" part.
      const since = formatRelativeTime(ref.oldStateCreatedAt, { addSuffix: true });
      return (
        <>
          <p className="font-medium">Matches an older Nostr state</p>
          <p>
            {host ?? "This server"} has {shortCommitId(ref.serverCommit)} which matches a previously published
            state
            {since && ` from ${since}`}. The latest Nostr state has {shortCommitId(ref.stateCommit)}.
          </p>
          <p>This server hasn't synced to the latest Nostr state yet.</p>
        </>
      );
    }
    case "state-behind":
      return "The git server has newer commits than the maintainer's last Nostr state — the maintainer hasn't re-published yet";
    case "git-server-only":
      return (
        <>
          <p>This ref exists on the git server but isn't in the maintainer's Nostr state</p>
          {availableOn}
        </>
      );
    case "not-on-server":
      return (
        <>
          <p>This ref is not available on {host ?? "the selected server"}</p>
          {availableOn || <p>Not found on any configured git server</p>}
        </>
      );
    // The same two statuses that have no entry in `STATUS_ICONS`.
    case "loading":
    case "no-state":
      return undefined;
  }
}

/** Where a ref is, when what is shown lacks it. */
export function ServerAvailabilityBadge({ item }: { item: RefWithStatus }) {
  const { status } = item;
  const hosts = useServersWithRef(item).map(urlHostname);
  const [host] = hosts;
  // No known server means nothing to name, so no badge. The source isn't looked at here:
  // `FullRefRow` draws the badge for a "git-server-only" ref only while the signed state is shown.
  if (host === undefined || (status !== "not-on-server" && status !== "git-server-only")) return null;
  const isMissing = status === "not-on-server";
  // One server is named, several are only counted to keep the badge short; the tooltip lists them
  // all.
  const where = hosts.length === 1 ? host : countedText(hosts.length, "server");
  const names = hosts.join(", ");
  const text = isMissing
    ? hosts.length === 1
      ? `This ref is only available on ${host}`
      : `Available on: ${names}`
    : `${hosts.length === 1 ? "Only on" : "On"} ${names} — not in the Nostr state`;
  // With a single host H, a ref missing from the shown server reads "on H", and one missing from
  // the signed state reads "H only".
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Badge variant="outline">{isMissing ? `on ${where}` : `${where} only`}</Badge>
      </TooltipTrigger>
      <TooltipContent>{text}</TooltipContent>
    </Tooltip>
  );
}
