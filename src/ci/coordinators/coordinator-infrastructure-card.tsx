/*
 * Shows which GRASP service a coordinator belongs to and which relays it reads from and writes to.
 * The link to a service is proven in two steps that must agree: the NIP-05 name has to resolve to
 * the coordinator's key, and then the NIP-11 document of the domain has to name the same key as
 * its operator. LinkedService does the first and starts the second, ServiceOperator judges the
 * result, and each failure has a warning of its own. The relay lists are independent of this and
 * come from the overview.
 */
import { CircleCheck, Inbox, type LucideIcon, Send } from "lucide-react";
import { Link } from "react-router";
import { type RelayInformationState, useRelayInformation } from "@/git/access/use-relay-information";
import { useNip05Identity } from "@/identity/names/use-nip05-identity";
import { pubkeyFromIdentifier } from "@/links/classify-identifier";
import { Button } from "@/ui/controls/button";
import { Skeleton } from "@/ui/controls/skeleton";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { readNip05Address } from "../trust/identity-verification";
import { CiIdentityCard } from "./ci-identity-frame";
import type { CoordinatorOverview } from "./use-coordinator-overview";
import { WarningNotice } from "./warning-notice";

interface CoordinatorInfrastructureCardProps {
  pubkey: string;
  /** Undefined while loading. */
  overview: CoordinatorOverview | undefined;
  /**
   * Undefined when no name is known. It is used when there is no domain hint.
   */
  nip05: string | undefined;
  /** A domain to look at in place of the one in its name. */
  graspDomainHint: string | undefined;
}

/** Which service the coordinator belongs to, and the relays it uses. */
export function CoordinatorInfrastructureCard({
  pubkey,
  overview,
  nip05,
  graspDomainHint,
}: CoordinatorInfrastructureCardProps) {
  // The hint goes first, then the name. A text that can't be read as an address gives no service
  // at all: there is no second try with the name when the hint is unreadable.
  const address = readNip05Address(graspDomainHint ?? nip05 ?? "");
  return (
    <CiIdentityCard title="Coordinator infrastructure">
      <div className="space-y-2">
        <h3 className="text-sm font-medium">Linked GRASP service</h3>
        {address ? (
          <LinkedService pubkey={pubkey} nip05={address.nip05} domain={address.domain} />
        ) : (
          <p className="text-sm text-muted">No linked service domain is available yet.</p>
        )}
      </div>
      <RelayListBlock
        icon={Send}
        title="NIP-65 outbox"
        relays={overview?.outboxes}
        emptyMessage={overview?.hasRelayList ? "No write relays advertised." : "No relay list found yet."}
      />
      <RelayListBlock
        icon={Inbox}
        title="NIP-65 inbox"
        relays={overview?.inboxes}
        emptyMessage={overview?.hasRelayList ? "No read relays advertised." : "No relay list found yet."}
      />
    </CiIdentityCard>
  );
}

/** The name has to lead to the coordinator, and the service at its domain back to the same key. */
function LinkedService({ pubkey, nip05, domain }: { pubkey: string; nip05: string; domain: string }) {
  // Both hooks run on every render, ahead of the early returns, as React requires the same hooks
  // in the same order.
  const identity = useNip05Identity(nip05);
  // Being found isn't enough, since a name may well resolve to somebody else's key. While the
  // lookup is loading or has failed this is false too, which the returns below have to tell apart.
  const isOwn = identity.status === "found" && identity.pubkey === pubkey;
  // The domain is held back until the name has proven to be the coordinator's, so an unproven name
  // doesn't lead to a request for that domain's relay information.
  const service = useRelayInformation(isOwn ? domain : undefined);
  // Has to come before the check of isOwn, which is false while loading: otherwise a mismatch
  // would be shown for a moment on each visit.
  if (identity.status === "loading") return <Skeleton className="h-10" />;
  // Covers a name that leads elsewhere as well as a failed lookup. A retry is offered for the
  // failure alone, as asking again is no remedy for a clear answer.
  if (!isOwn)
    return (
      <WarningNotice title="Identity does not match">
        <p>{`${nip05} does not currently resolve to this coordinator key.`}</p>
        {identity.status === "error" && <RetryControls recovery={identity.recovery} />}
      </WarningNotice>
    );
  return <ServiceOperator pubkey={pubkey} domain={domain} service={service} />;
}

/**
 * The order of the checks matters: each message takes for granted that the earlier checks passed.
 * The link to the service is reached when the document has loaded, its operator key can be read
 * and is the coordinator's, and at least one GRASP is listed.
 */
function ServiceOperator({
  pubkey,
  domain,
  service,
}: {
  pubkey: string;
  domain: string;
  service: RelayInformationState | undefined;
}) {
  if (!service || service.status === "loading") return <Skeleton className="h-10" />;
  if (service.status === "error")
    return (
      <WarningNotice title="NIP-11 unavailable">
        <p>{service.message}</p>
        <RetryControls recovery={service.recovery} />
      </WarningNotice>
    );
  // Both fields are optional in the document. The defaults let a missing key fall into the "no
  // operator key" case and a missing list into the "no capabilities" case.
  const { pubkey: operatorText = "", supported_grasps: grasps = [] } = service.document;
  const operator = pubkeyFromIdentifier(operatorText);
  // Kept apart from the comparison below, where undefined would also differ from the key and
  // wrongly be told as a different operator.
  if (operator === undefined)
    return (
      <WarningNotice title="NIP-11 has no operator key">
        <p>{`${domain} does not publish an operator key that can link these pages.`}</p>
      </WarningNotice>
    );
  if (operator !== pubkey)
    return (
      <WarningNotice title="NIP-11 operator key differs">
        <p>{`${domain} names a different operator key.`}</p>
      </WarningNotice>
    );
  if (grasps.length === 0)
    return (
      <WarningNotice title="No GRASP capabilities advertised">
        <p>{`${domain} identifies this key but does not advertise a GRASP service.`}</p>
      </WarningNotice>
    );
  return (
    <div className="space-y-2 text-sm">
      <div className="flex gap-2">
        <CircleCheck aria-hidden className="mt-0.5 size-4 shrink-0 text-open" />
        <div className="min-w-0">
          <p className="font-medium wrap-anywhere">{domain}</p>
          <p className="text-muted">
            NIP-05 resolves to this coordinator and the service names the same operator key.
          </p>
        </div>
      </div>
      <Button asChild variant="outline" size="sm">
        <Link to={`/relay/${encodeURIComponent(domain)}`}>Open GRASP service</Link>
      </Button>
    </div>
  );
}

function RelayListBlock({
  icon: Icon,
  title,
  relays,
  emptyMessage,
}: {
  icon: LucideIcon;
  title: string;
  /**
   * Undefined is still loading and shows a placeholder; an empty list is an answer and shows the
   * message. The caller words that message by whether a relay list exists at all or merely names
   * no relays of this kind.
   */
  relays: readonly string[] | undefined;
  emptyMessage: string;
}) {
  return (
    <div className="space-y-1.5 border-t pt-3">
      <h3 className="flex items-center gap-1.5 text-sm font-medium">
        <Icon aria-hidden className="size-3.5 text-muted" />
        {title}
      </h3>
      {!relays && <Skeleton className="h-4 w-4/5" />}
      {relays?.length === 0 && <p className="text-sm text-muted">{emptyMessage}</p>}
      {relays && relays.length > 0 && (
        <ul className="space-y-0.5">
          {relays.map((relay) => (
            <li key={relay} title={relay} className="truncate font-mono text-xs text-muted">
              {relay}
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
