import { CoordinatorChip } from "../coordinators/coordinator-chip";
import { WarningNotice } from "../coordinators/warning-notice";
import { resolveServiceTrust } from "../trust/run-trust";
import type { CiTrustResolution, CiTrustResolutionSet } from "../trust/trust-classification";

/**
 * Whose service gets the secrets. Anybody can call theirs like the project's own, and claim to work for it: where nothing
 * else speaks for the service, its whole key shows.
 */
export function SecretRecipient({ pubkey, trust }: { pubkey: string; trust: CiTrustResolutionSet }) {
  const doubt = doubtAbout(resolveServiceTrust(trust, pubkey));
  const recipient = (
    <p className="flex min-w-0 flex-wrap items-center gap-x-1.5 text-sm">
      This goes to{" "}
      <CoordinatorChip pubkey={pubkey} avatarSize="xs" className="font-medium" withAddress="in full" />
    </p>
  );
  if (!doubt) return recipient;
  return (
    <WarningNotice>
      {recipient}
      <p>{doubt} Whoever runs it can read what you send.</p>
    </WarningNotice>
  );
}

function doubtAbout(resolution: CiTrustResolution): string | undefined {
  const evidence = resolution.phase === "settled" ? resolution.evidence : [];
  // What was once, or is so for people whom one follows, is no word from this project today.
  if (evidence.some(({ scope }) => scope === "current")) return undefined;
  if (evidence.some(({ kind }) => kind === "historical-maintainer-request"))
    return "Maintainers no longer ask this service to work here.";
  return resolution.phase === "settled" && resolution.coverage === "complete"
    ? "No maintainer has asked this service to work here."
    : "It isn't known whether a maintainer has asked this service to work here.";
}
