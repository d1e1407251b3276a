/*
 * Lists the saved read states of the active account, shows one as JSON and restores it. The panel
 * takes its snapshots from useSavedVersions and splits them by whether they have an event id:
 * signed versions or local checkpoints. A row and the dialog both restore through useRestore,
 * which backs up the present state before it applies the chosen one. What comes of it returns as a
 * text that shares the status line with loading errors.
 */
import { History } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { unixToIsoTimestamp } from "@/lib/time-text";
import { BackLink } from "@/ui/back-link";
import { Button } from "@/ui/controls/button";
import { ListRowSkeleton } from "@/ui/controls/skeleton";
import { toggleVariants } from "@/ui/controls/toggle-group";
import { JsonDialog } from "@/ui/json-dialog";
import { PageHead } from "@/ui/page-head";
import { applyNotificationChange } from "../read-state/notification-session";
import type { NotificationReadState } from "../read-state/read-state";
import { useNotificationSession } from "../read-state/use-notifications";
import { formatUtcTimestamp, pickSignedVersions, snapshotSourceLabel } from "./saved-versions";
import { useSavedVersions } from "./use-saved-versions";
import { type NotificationSnapshot, recordNotificationSnapshot } from "./version-history";

const TITLE = "Notification versions";

/** Earlier states of what somebody has read and archived, any of which can be brought back. */
export function NotificationVersionsRoute() {
  const pubkey = useActivePubkey();
  // The key makes React build a new panel for another account. Without it the viewed version, the
  // outcome and a restore in progress would carry over from one person to the next.
  if (pubkey !== undefined) return <NotificationVersionsPanel key={pubkey} pubkey={pubkey} />;
  return (
    <div className="flex min-h-[50dvh] flex-col items-center justify-center gap-3 px-4 text-center">
      <PageHead title={TITLE} />
      <History aria-hidden className="size-8 text-muted" />
      <h1 className="text-xl font-semibold">{TITLE}</h1>
      <p className="text-muted">Sign in to view saved notification versions.</p>
    </div>
  );
}

const KINDS = {
  signed: {
    label: "Signed versions",
    none: "No saved versions yet. Versions appear when notification state is produced or received.",
  },
  local: { label: "Local checkpoints", none: "No local checkpoints yet." },
} as const;

type Kind = keyof typeof KINDS;

function NotificationVersionsPanel({ pubkey }: { pubkey: string }) {
  const { snapshots, hasFailed } = useSavedVersions(pubkey);
  const [kind, setKind] = useState<Kind>("signed");
  const [viewed, setViewed] = useState<NotificationSnapshot>();
  const { restore, outcome } = useRestore(pubkey);
  // Stays undefined until a first read succeeded, which shows the skeleton instead of the text for
  // an empty list. Signed versions come out once for each event id, so that id can serve as the
  // key of a row; checkpoints have none and use their record id.
  const shown =
    snapshots &&
    (kind === "signed"
      ? pickSignedVersions(snapshots)
      : snapshots.filter(({ eventId }) => eventId === undefined));
  // Snapshots of an earlier successful read stay listed beside this message.
  const loadError = hasFailed && "Could not load saved versions. Check browser storage permissions.";
  const status = [loadError, outcome].filter(Boolean).join(" ");

  return (
    <div className="mx-auto w-full max-w-3xl px-4 py-6">
      <PageHead title={TITLE} />
      <BackLink to="/notifications" label="Back to notifications" />
      <h1 className="mt-3 text-xl font-semibold">{TITLE}</h1>
      <p className="mt-1 text-sm text-muted">Updates live. All timestamps are UTC.</p>
      <fieldset aria-label="Version type" className="mt-4 flex items-center gap-1">
        {(["signed", "local"] as const).map((each) => (
          <button
            key={each}
            type="button"
            aria-pressed={each === kind}
            data-state={each === kind ? "on" : "off"}
            onClick={() => setKind(each)}
            className={toggleVariants()}
          >
            {KINDS[each].label}
          </button>
        ))}
      </fieldset>
      <div className="mt-3 overflow-clip rounded-lg border bg-surface">
        {!shown ? (
          <ListRowSkeleton />
        ) : shown.length === 0 ? (
          <p className="px-4 py-14 text-center text-muted">{KINDS[kind].none}</p>
        ) : (
          <ul aria-label={KINDS[kind].label} className="divide-y">
            {shown.map((snapshot) => (
              <VersionRow
                key={snapshot.eventId ?? snapshot.id}
                snapshot={snapshot}
                onView={() => setViewed(snapshot)}
                onRestore={restore && (() => restore(snapshot.state))}
              />
            ))}
          </ul>
        )}
      </div>
      {/* Stays in view: whoever restores a version may be far up in the list. */}
      <div role="status" className="sticky bottom-4 mt-4">
        {status && (
          <p className="mx-auto w-fit rounded-md border bg-surface px-3 py-2 text-sm shadow-float">
            {status}
          </p>
        )}
      </div>
      {viewed && (
        <JsonDialog
          open
          onOpenChange={() => setViewed(undefined)}
          title="Notification version"
          description={`${snapshotSourceLabel(viewed)}. Restoring replaces your read/archive state and queues it for sync.`}
          label="Full notification version"
          value={{
            eventId: viewed.eventId,
            createdAt: viewed.createdAt,
            observedAt: formatUtcTimestamp(viewed.recordedAt),
            source: snapshotSourceLabel(viewed),
            state: viewed.state,
          }}
        >
          <Button
            disabled={!restore}
            onClick={() => {
              setViewed(undefined); // what comes of it is told on the page below
              restore?.(viewed.state);
            }}
          >
            Restore this version
          </Button>
        </JsonDialog>
      )}
    </div>
  );
}

interface RowProps {
  snapshot: NotificationSnapshot;
  onView: () => void;
  /** Undefined while nothing can be restored. */
  onRestore: (() => void) | undefined;
}

function VersionRow({ snapshot, onView, onRestore }: RowProps) {
  const { id, eventId, recordedAt } = snapshot;
  // The first twelve characters of the event id are enough to tell rows apart by eye. A checkpoint
  // has no event id, so screen readers hear its record id instead, such as "checkpoint 7".
  const name = eventId?.slice(0, 12);
  const spokenName = name ?? `checkpoint ${id}`;
  return (
    <li className="flex flex-wrap items-center justify-between gap-x-4 gap-y-2 px-4 py-3">
      <div className="min-w-0">
        <p className="font-medium tabular-nums">
          <VersionTime snapshot={snapshot} />
        </p>
        <p className="text-sm">{snapshotSourceLabel(snapshot)}</p>
        <p className="text-xs text-muted tabular-nums">
          Seen {formatUtcTimestamp(recordedAt)}
          {name && (
            <>
              {" "}
              <span className="whitespace-nowrap">
                · <span className="font-mono">{name}</span>
              </span>
            </>
          )}
        </p>
      </div>
      <div className="flex gap-2">
        <Button variant="outline" size="sm" aria-label={`View version ${spokenName}`} onClick={onView}>
          View
        </Button>
        <Button
          variant="outline"
          size="sm"
          aria-label={`Restore version ${spokenName}`}
          aria-disabled={!onRestore || undefined} // not disabled, or it would lose the focus
          onClick={onRestore}
        >
          Restore
        </Button>
      </div>
    </li>
  );
}

function VersionTime({ snapshot: { eventId, createdAt, recordedAt } }: { snapshot: NotificationSnapshot }) {
  // A checkpoint was never signed, so the time it was recorded is the only one it has.
  if (eventId === undefined) return formatUtcTimestamp(recordedAt);
  // The time in an event may be missing or beyond what a date can hold. Checking here matters,
  // since toISOString in formatUtcTimestamp throws on an invalid date.
  const isoTime = createdAt === undefined ? undefined : unixToIsoTimestamp(createdAt);
  if (createdAt === undefined || isoTime === undefined) return "Version timestamp unavailable";
  // createdAt counts seconds, but the formatter takes milliseconds. The product always ends in
  // .000, which is cut: 9 becomes "1970-01-01 00:00:09 UTC".
  return <time dateTime={isoTime}>{formatUtcTimestamp(createdAt * 1000).replace(".000", "")}</time>;
}

interface Restoring {
  /** Undefined while one is being restored, and until the notifications are there. */
  restore: ((version: NotificationReadState) => void) | undefined;
  /** How the last one went. */
  outcome: string | undefined;
}

/** Brings back an earlier state on all devices. The present one is saved first, or else nothing is changed. */
function useRestore(pubkey: string): Restoring {
  const session = useNotificationSession();
  const [isBusy, setIsBusy] = useState(false);
  const [outcome, setOutcome] = useState<string>();
  // Tells a restore that is still saving whether the panel is there. The effect sets it to true
  // rather than the initial value, because React's strict mode runs the cleanup once and then the
  // effect again on the same ref.
  const isOpen = useRef(false);
  useEffect(() => {
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);
  // Comes after all hooks, whose order React needs to be the same on each render. While one
  // restore is saving, callers get no function, so a second can't begin.
  if (!session || isBusy) return { restore: undefined, outcome };

  // The order protects the present state: it is recorded first, and only if that succeeded is the
  // chosen version applied. The version is cloned, so that later changes to the live state can't
  // reach into the snapshot that is still listed.
  const restore = async (version: NotificationReadState) => {
    setIsBusy(true);
    setOutcome(undefined); // the next one may read the same
    const isSaved = await recordNotificationSnapshot(
      pubkey,
      session.readState$.value,
      "Before manual restore",
    );
    // If the person left the page or changed accounts while the backup was being saved, the
    // restore ends here. The backup remains, but the session that was captured at the click is not
    // changed.
    if (!isOpen.current) return;
    setIsBusy(false);
    // Three outcomes are told apart: no backup and thus no change, a change that was applied, and
    // one that applyNotificationChange reported as not made.
    if (!isSaved) setOutcome("Restore cancelled: the current state could not be backed up.");
    else if (applyNotificationChange(session, () => structuredClone(version), true))
      setOutcome("Version restored locally and queued for sync.");
    else setOutcome("Restore could not be saved in browser storage. Free storage space and try again.");
  };
  return { restore, outcome };
}
