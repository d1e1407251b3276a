import type { RepositoryCoordinatorEntry } from "./coordinator-state";
import { DotBadge } from "./dot-badge";

/** "unknown" while relays can't be read that may have an advertisement. */
type Availability = RepositoryCoordinatorEntry["availability"] | "unknown";

const AVAILABILITY = {
  watching: { label: "Watching", tone: "live" },
  ready: { label: "Ready for this repo", tone: "ready" },
  offline: { label: "Offline", tone: "offline" },
  unknown: { label: "Status unknown", tone: "offline" },
} as const;

/** What a coordinator does for the repository now; it is offline when it has no live advertisement. */
export function AvailabilityBadge({ availability }: { availability: Availability | undefined }) {
  const { label, tone } = AVAILABILITY[availability ?? "offline"];
  return <DotBadge tone={tone}>{label}</DotBadge>;
}
