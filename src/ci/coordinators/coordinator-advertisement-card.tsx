/*
 * Shows what one coordinator advertises, or why there is nothing to show. An advertisement in hand
 * is drawn whatever the state of reading; without one, a reading still "loading" gives
 * placeholders, and a finished one gives a card whose text depends on whether some relays may be
 * missing. The policies pass through formatCoordinatorPolicy to become text, and the expiry is
 * turned into a running deadline. CiIdentityCard frames all three outcomes, so the page keeps its
 * shape as they change.
 */
import { type CiCoordinatorAdvertisement, formatCoordinatorPolicy } from "@/events/ci/coordinator-records";
import { formatUnixTime } from "@/lib/date-text";
import { countedText } from "@/lib/number-text";
import { mayLackSome, type Reading } from "@/nostr/subscriptions/relay-progress";
import { EventActionBar } from "@/repo/event-action-bar";
import { Skeleton } from "@/ui/controls/skeleton";
import { useDeadline } from "@/ui/ticking-time";
import { CiIdentityCard } from "./ci-identity-frame";
import { RunnerCapabilities } from "./runner-capabilities";

/** What the coordinator says it can do, and for whom. */
export function CoordinatorAdvertisementCard({
  advertisement,
  reading,
}: {
  advertisement: CiCoordinatorAdvertisement | undefined;
  reading: Reading;
}) {
  // This comes before the look at reading: relays may still be answering when an advertisement has
  // arrived, and it should not be hidden behind placeholders.
  if (advertisement) return <Advertisement advertisement={advertisement} />;
  if (reading === "loading")
    return (
      <CiIdentityCard title="Coordinator advertisement">
        <Skeleton className="h-4 w-2/5" />
        <Skeleton className="h-12" />
      </CiIdentityCard>
    );
  return (
    <CiIdentityCard
      title="No coordinator advertisement found"
      description={
        mayLackSome(reading)
          ? "Some relays could not be read, so this coordinator may be online all the same."
          : "This identity has repository CI history, but no structurally valid coordinator advertisement was found on the configured Git index relays."
      }
    />
  );
}

/**
 * A component of its own because useDeadline is a hook and needs an expiration: the parent returns
 * early without an advertisement, and hooks can't be called conditionally.
 */
function Advertisement({ advertisement }: { advertisement: CiCoordinatorAdvertisement }) {
  const expires = useDeadline(advertisement.expiration);
  const { software = "Unknown software", version, secretsRecipient } = advertisement;
  // Undefined means that no secrets recipient is advertised, which picks the sentence below. A
  // recipient with an empty relay list gives 0, which still counts as accepting secrets, so test
  // for undefined and not for falsiness.
  const inboxes = secretsRecipient?.relays.length;
  return (
    <CiIdentityCard
      title="Coordinator advertisement"
      description={version ? `${software} · v${version}` : software}
      action={<EventActionBar event={advertisement.event} />}
    >
      <dl className="grid grid-cols-2 gap-3 text-sm sm:grid-cols-4">
        <LabelledValue label="Admission" value={formatCoordinatorPolicy(advertisement.admissionPolicy)} />
        <LabelledValue label="Execution" value={formatCoordinatorPolicy(advertisement.executionPolicy)} />
        <LabelledValue label="Billing" value={formatCoordinatorPolicy(advertisement.billingPolicy)} />
        <LabelledValue
          label="Expires"
          value={expires}
          title={formatUnixTime(advertisement.expiration, "PPpp")}
        />
      </dl>
      <div className="space-y-1.5">
        <h3 className="text-sm font-medium">Runner capabilities</h3>
        <RunnerCapabilities
          families={advertisement.runnerFamilies}
          selectors={advertisement.runnerSelectors}
        />
      </div>
      <p className="text-sm text-muted">
        {inboxes === undefined
          ? "Does not advertise encrypted repository-secret delivery."
          : `Accepts encrypted repository secrets through ${countedText(inboxes, "dedicated inbox relay")}.`}
      </p>
    </CiIdentityCard>
  );
}

function LabelledValue({
  label,
  value,
  title,
}: {
  label: string;
  value: string | null;
  title?: string | null;
}) {
  // A null title becomes undefined, so that no title attribute is set.
  return (
    <div>
      <dt className="text-xs text-muted">{label}</dt>
      <dd className="first-letter:uppercase" title={title ?? undefined}>
        {value}
      </dd>
    </div>
  );
}
