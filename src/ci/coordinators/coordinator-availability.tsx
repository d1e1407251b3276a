import type { RepositoryCoordinatorEntry } from "./coordinator-state";
import { DotBadge } from "./dot-badge";

type Availability = RepositoryCoordinatorEntry["availability"];

const AVAILABILITY = {
  watching: { label: "Watching", tone: "live" },
  ready: { label: "Ready for this repo", tone: "ready" },
  offline: { label: "Offline", tone: "offline" },
} as const;

/** What a coordinator does for the repository now; it is offline when it has no live advertisement. */
export function AvailabilityBadge({ availability }: { availability: Availability | undefined }) {
  const { label, tone } = AVAILABILITY[availability ?? "offline"];
  return <DotBadge tone={tone}>{label}</DotBadge>;
}
