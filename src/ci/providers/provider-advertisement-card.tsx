/*
 * Shows what a provider key advertises, a placeholder while relays are read, or a notice that
 * nothing was found. An advertisement at hand comes before the reading, so it shows even while
 * relays still answer. The notice joins two sentences, one chosen by the jobs seen and one that
 * also depends on how complete the reading is.
 */
import type { CiProviderAdvertisement } from "@/events/ci/coordinator-records";
import { formatUnixTime } from "@/lib/date-text";
import { mayLackSome, type Reading } from "@/nostr/subscriptions/relay-progress";
import { EventActionBar } from "@/repo/event-action-bar";
import { Badge } from "@/ui/controls/badge";
import { Skeleton } from "@/ui/controls/skeleton";
import { useRelativeTime } from "@/ui/ticking-time";
import { CiIdentityCard } from "../coordinators/ci-identity-frame";

interface ProviderAdvertisementCardProps {
  /**
   * Undefined both during the search and after it found nothing; reading tells the two apart.
   */
  advertisement: CiProviderAdvertisement | undefined;
  reading: Reading;
  /**
   * Affects only the wording of the notice.
   */
  hasObservedJobs: boolean;
}

/** What the provider says its runners can do. */
export function ProviderAdvertisementCard({
  advertisement,
  reading,
  hasObservedJobs,
}: ProviderAdvertisementCardProps) {
  if (advertisement) return <Advertisement advertisement={advertisement} />;
  if (reading === "loading")
    return (
      <CiIdentityCard title="Provider advertisement">
        <Skeleton className="h-4 w-2/5" />
        <Skeleton className="h-12" />
      </CiIdentityCard>
    );
  const role = hasObservedJobs
    ? "The signed Job Results below show that this key acted as a provider for those jobs."
    : "A Job Result would show that its signer acted as a provider for that job.";
  // "They" refers to the Job Results in the sentence before, so both texts have to be chosen by
  // the same flag.
  const absence = hasObservedJobs
    ? "They do not imply a persistent provider role, and this key has no current kind:19845 capability advertisement."
    : "This key has no current kind:19845 capability advertisement.";
  // Takes the place of either absence text when relays may be missing, since absence can't be
  // claimed then.
  const doubt = "Some relays could not be read, so this key may advertise its capabilities all the same.";
  return (
    <CiIdentityCard
      title="No provider advertisement found"
      description={`${role} ${mayLackSome(reading) ? doubt : absence}`}
    />
  );
}

/**
 * A component of its own because useRelativeTime is a hook that needs an event, which the other
 * two cases don't have. The expiry is printed without a look at the clock, so an expired
 * advertisement shows in the same way.
 */
function Advertisement({ advertisement }: { advertisement: CiProviderAdvertisement }) {
  const { event, expiration, runnerFamilies, runnerSelectors } = advertisement;
  const published = useRelativeTime(event.created_at);
  return (
    <CiIdentityCard
      title="Provider advertisement"
      description={`Published ${published}. Expires ${formatUnixTime(expiration, "PPpp")}.`}
      action={<EventActionBar event={event} />}
    >
      <div className="grid gap-4 sm:grid-cols-2">
        <ValueBadgeList title="Runner families" values={runnerFamilies} />
        <ValueBadgeList title="Runner selectors" values={runnerSelectors} />
      </div>
    </CiIdentityCard>
  );
}

/**
 * Each value is also its React key, so the list should hold no value twice.
 */
function ValueBadgeList({ title, values }: { title: string; values: readonly string[] }) {
  return (
    <div className="min-w-0 space-y-1.5">
      <h3 className="text-sm font-medium">{title}</h3>
      <div className="flex flex-wrap gap-1.5">
        {values.map((value) => (
          <Badge key={value} variant="outline" className="font-mono">
            <span className="truncate">{value}</span>
          </Badge>
        ))}
      </div>
    </div>
  );
}
