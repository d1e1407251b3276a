/*
 * Renders lists of web addresses, relays, git servers and upstream repositories for the about view
 * of a repository. RelaySections divides the relays twice: by whether they are among the
 * repository's grasp servers, then by whether the repository's own announcement names them. Relays
 * it doesn't name go to RepoGraphRelayList, which adds who contributed them. Web addresses and
 * upstream git URLs pass through WebUrl, which decides between a link and plain text. Sections
 * given an empty list return null, so their headings don't stand over nothing.
 */
import { Link } from "react-router";
import type { RepositoryView } from "@/events/authority/repository-view";
import { decodeRepoCoordinate } from "@/events/coordinates";
import { getRepoRelays } from "@/events/repository/announcement";
import type { UpstreamEntry } from "@/events/repository/upstreams";
import { UserName } from "@/identity/people/user-link";
import { graspServiceListIncludes } from "@/lib/grasp-service-address";
import { normalizeRelayUrl, relayDisplayText } from "@/lib/relay-url";
import { isHttpUrl, parseSafeHttpUrl } from "@/lib/safe-url";
import { urlHostname } from "@/lib/url-text";
import { relaySegmentFromUrl } from "@/links/relay-segment";
import { repositoryLink } from "@/nostr/repository-link";
import { Badge } from "@/ui/controls/badge";
import { AboutSection } from "./about-section";
import {
  announcementSourceLabel,
  type ContributorOf,
  contributorsOf,
  ownAnnouncementOf,
  shortenNostrIdsInText,
} from "./about-text";

const LINK = "truncate text-accent hover:underline";

/** A web address that a stranger wrote: a link only when opening it is harmless. */
function WebUrl({ url }: { url: string }) {
  // The link uses the parsed address, not the raw string. Whatever parseSafeHttpUrl rejects stays
  // readable as text but can't be pressed. The title keeps the full address, because the visible
  // text may be shortened.
  const target = parseSafeHttpUrl(url);
  const text = shortenNostrIdsInText(url);
  if (!target) return <span title={url}>{text}</span>;
  return (
    <a href={target.href} target="_blank" rel="noreferrer" title={url} className={LINK}>
      {text}
    </a>
  );
}

/**
 * Each address is its own React key, so the list is expected to hold no duplicates.
 */
export function WebUrls({ urls }: { urls: readonly string[] }) {
  return (
    <ul className="space-y-1 text-sm">
      {urls.map((url) => (
        <li key={url} className="flex min-w-0">
          <WebUrl url={url} />
        </li>
      ))}
    </ul>
  );
}

function RelayLink({ relay }: { relay: string }) {
  return (
    <Link to={`/relay/${relaySegmentFromUrl(relay)}`} title={relay} className={LINK}>
      {relayDisplayText(relay)}
    </Link>
  );
}

function RelayLinks({ relays }: { relays: readonly string[] }) {
  return (
    <ul className="space-y-1 text-sm">
      {relays.map((relay) => (
        <li key={relay} className="flex min-w-0">
          <RelayLink relay={relay} />
        </li>
      ))}
    </ul>
  );
}

interface RepoGraphRelayListProps {
  /**
   * Only the confirmed maintainers are needed here, to word the label of a contributor.
   */
  repo: Pick<RepositoryView, "confirmedMaintainers">;
  relays: readonly string[];
  contributorOf: ContributorOf;
}

/** Relays that only other maintainers' announcements name. */
function RepoGraphRelayList({ repo, relays, contributorOf }: RepoGraphRelayListProps) {
  return (
    <div className="mt-3">
      <h4 className="mb-1.5 text-xs text-muted">Via recursive repository graph</h4>
      <ul className="flex flex-wrap gap-1.5">
        {relays.map((relay) => {
          // The contributor can be undefined. The label is shown even then, and only the "via"
          // name is left out.
          const contributor = contributorOf(relay);
          const label = announcementSourceLabel(repo, contributor);
          return (
            <li
              key={relay}
              title={`${relay} — contributed by ${label}`}
              className="flex max-w-full min-w-0 flex-wrap items-center gap-x-2 rounded-md border bg-surface px-2 py-1 text-xs"
            >
              <RelayLink relay={relay} />
              <Badge variant="outline">{label}</Badge>
              {contributor && (
                <span className="min-w-0 truncate text-muted">
                  via <UserName pubkey={contributor} />
                </span>
              )}
            </li>
          );
        })}
      </ul>
    </div>
  );
}

/** The repository's relays, those that are git servers as well apart from the others. */
export function RelaySections({ repo, compact = false }: { repo: RepositoryView; compact?: boolean }) {
  // With a single confirmed announcement there is nothing to tell apart, so own stays undefined
  // and no relay counts as coming from the graph.
  const own = repo.confirmedAnnouncements.length > 1 ? ownAnnouncementOf(repo) : undefined;
  const ownRelays = own && getRepoRelays(own);
  // The comparison is by exact string, so the relay is normalized first. If the own announcement
  // names X and the repository has X and Y, then X stays in the plain list and Y moves to the
  // graph list. In compact mode both stay in the plain list.
  const isFromGraph = (relay: string) =>
    !compact && ownRelays !== undefined && !ownRelays.includes(normalizeRelayUrl(relay));
  const isGrasp = (relay: string) => graspServiceListIncludes(relay, repo.graspServerAddresses);
  const contributorOf = contributorsOf(repo.relayProvenance);

  const section = (title: string, relays: readonly string[]) => {
    if (relays.length === 0) return null;
    const fromGraph = relays.filter(isFromGraph);
    return (
      <AboutSection title={title} compact={compact}>
        <RelayLinks relays={relays.filter((relay) => !isFromGraph(relay))} />
        {fromGraph.length > 0 && (
          <RepoGraphRelayList repo={repo} relays={fromGraph} contributorOf={contributorOf} />
        )}
      </AboutSection>
    );
  };
  // The two filters use one test and its negation, so a relay lands in exactly one of the sections
  // and keeps its order from repo.relays.
  const graspRelays = repo.relays.filter(isGrasp);
  const otherRelays = repo.relays.filter((relay) => !isGrasp(relay));
  // The second heading says "Other Relays" only when the grasp section stands above it, and plain
  // "Relays" when it stands alone.
  return (
    <>
      {section("Grasp Servers", graspRelays)}
      {section(graspRelays.length > 0 ? "Other Relays" : "Relays", otherRelays)}
    </>
  );
}

export function OtherGitServersList({ urls }: { urls: readonly string[] }) {
  // Addresses that pass isHttpUrl get a badge each with their host name. The rest are only
  // counted, with the full addresses in the tooltip: of three addresses where two fail the test,
  // one host badge and "+2 unsupported protocols" remain.
  const reachable = urls.filter(isHttpUrl);
  const others = urls.filter((url) => !isHttpUrl(url));
  if (urls.length === 0) return null;
  return (
    <AboutSection title="Other Git Servers" compact>
      <ul className="flex flex-wrap gap-1.5">
        {reachable.map((url) => (
          <li key={url} title={url} className="min-w-0">
            <Badge variant="outline">
              <span className="truncate">{urlHostname(url)}</span>
            </Badge>
          </li>
        ))}
        {others.length > 0 && (
          <li title={others.join("\n")}>
            <Badge variant="outline">
              +{others.length} unsupported protocol{others.length > 1 && "s"}
            </Badge>
          </li>
        )}
      </ul>
    </AboutSection>
  );
}

export function RepoForkOfList({
  upstreams,
  compact = false,
}: {
  upstreams: readonly UpstreamEntry[];
  compact?: boolean;
}) {
  if (upstreams.length === 0) return null;
  // An upstream entry may lack some of its fields, so the whole entry, serialized, serves as the
  // key.
  return (
    <AboutSection title="Fork of" compact={compact}>
      <ul className="space-y-1 text-sm">
        {upstreams.map((upstream) => (
          <li
            key={JSON.stringify(upstream)}
            className="flex min-w-0 flex-wrap items-baseline gap-x-2 [overflow-wrap:anywhere]"
          >
            <Upstream upstream={upstream} compact={compact} />
          </li>
        ))}
      </ul>
    </AboutSection>
  );
}

function Upstream({ upstream, compact }: { upstream: UpstreamEntry; compact: boolean }) {
  const { repository, gitUrl, relayHint, authorPubkey } = upstream;
  // The coordinate and the git URL are handled independently: both can show, and a coordinate that
  // doesn't decode still leaves the git URL. The relay hint goes into the link even in compact
  // mode, where its text is hidden.
  const address = decodeRepoCoordinate(repository);
  return (
    <>
      {address && (
        <Link
          to={repositoryLink(address.pubkey, address.identifier, relayHint ? [relayHint] : [])}
          title={repository}
          className={LINK}
        >
          {compact ? address.identifier : repository}
        </Link>
      )}
      {gitUrl && <WebUrl url={gitUrl} />}
      {!compact && relayHint && <span className="text-xs text-muted">{relayHint}</span>}
      {!compact && authorPubkey && (
        <span className="text-xs text-muted">author {authorPubkey.slice(0, 8)}…</span>
      )}
    </>
  );
}
