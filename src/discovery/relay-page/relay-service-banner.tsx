/*
 * Describes one relay above its repository directory: whether it is connected, what it says about
 * itself, how much it holds, and whether it runs a CI coordinator. The banner makes two
 * independent requests, one for the relay's information document and one for its event counts, and
 * hands the results to the cards below. Each request has its own recovery, so a failed count can
 * be repeated without fetching the document again. The coordinator link goes on from the document
 * through a chain of lookups, each of which needs the result of the one before.
 */
import { use$ } from "applesauce-react/hooks/use-$";
import {
  Bot,
  CircleHelp,
  Globe,
  LockKeyhole,
  type LucideIcon,
  ShieldCheck,
  Wifi,
  WifiOff,
} from "lucide-react";
import { npubEncode } from "nostr-tools/nip19";
import { type ReactNode, useReducer } from "react";
import { Link } from "react-router";
import { useCoordinatorAdvertisementState } from "@/ci/coordinators/use-advertisement";
import {
  classifyGraspAccessPolicy,
  type GraspAccessPolicy,
  type RelayInformation,
} from "@/git/access/grasp-server-information";
import { type RelayInformationState, useRelayInformation } from "@/git/access/use-relay-information";
import { useNip05Identity } from "@/identity/names/use-nip05-identity";
import { unixNow } from "@/lib/newest-first";
import { formatCount } from "@/lib/number-text";
import { unique } from "@/lib/sets";
import { pubkeyFromIdentifier } from "@/links/classify-identifier";
import { relayPool } from "@/nostr/relay-pool";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { Card } from "@/ui/controls/card";
import { Skeleton } from "@/ui/controls/skeleton";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { type RecoveryState, useAutoRetry } from "@/ui/feedback/use-auto-retry";
import { type RelayContentCounts, useRelayContentCounts } from "./use-relay-content-counts";

interface RelayServiceBannerProps {
  relayUrl: string;
  /** Its address without the scheme. */
  domain: string;
}

/** What a relay or GRASP service is, what it holds and whom it takes in. */
export function RelayServiceBanner({ relayUrl, domain }: RelayServiceBannerProps) {
  const isConnected = use$(() => relayPool.relay(relayUrl).connected$, [relayUrl]);
  // Only a counter: each retry raises it, and as the retry key of the counts it makes all three of
  // them run again.
  const [attempt, tryAgain] = useReducer((attempts: number) => attempts + 1, 0);
  const counts = useRelayContentCounts(relayUrl, attempt);
  // A null among the counts is a failure, and no counts at all means that they are still being
  // asked for. So 12 repositories, null issues and 3 pull requests count as failed, while three
  // zeros are a good answer.
  const recovery = useAutoRetry({
    resourceKey: relayUrl,
    failed: counts !== undefined && Object.values(counts).includes(null),
    busy: counts === undefined,
    onRetry: tryAgain,
  });
  const information = useRelayInformation(relayUrl.startsWith("ws://") ? `http://${domain}` : domain);
  // Undefined while loading as well as after an error; where the difference matters, the status is
  // checked instead.
  const document = information?.status === "found" ? information.document : undefined;
  return (
    <section aria-label="Relay service" className="space-y-4">
      <div className="flex flex-wrap items-start gap-x-6 gap-y-3">
        <div className="min-w-[min(16rem,100%)] flex-1 space-y-1">
          <h2 className="flex flex-wrap items-center gap-x-3 gap-y-1 font-semibold">
            {document?.supported_grasps?.length ? "GRASP service" : "Relay service"}
            <RelayConnectionBadge connected={isConnected} />
          </h2>
          {information?.status === "loading" ? (
            <Skeleton className="h-5 w-72 max-w-full" />
          ) : (
            <p className="line-clamp-4 max-w-prose wrap-anywhere text-muted">{descriptionOf(document)}</p>
          )}
        </div>
        <CoordinatorLink domain={domain} information={information} />
      </div>
      {information?.status === "error" && (
        <div className="flex flex-wrap items-center gap-x-4 gap-y-2 rounded-md bg-warning-soft px-3 py-2 text-sm">
          <p className="line-clamp-3 min-w-0 wrap-anywhere">
            GRASP metadata is unavailable: {information.message}
          </p>
          <RetryControls recovery={information.recovery} />
        </div>
      )}
      <div className="grid gap-3 md:grid-cols-3">
        <RelayPolicyCard document={document} />
        <HostedCollaborationCard counts={counts} recovery={recovery} />
        <ServiceProtocolCard document={document} />
      </div>
    </section>
  );
}

/**
 * Tells a relay without a document from one whose document has no description. An empty
 * description also gets the general sentence, because `||` passes over empty text.
 */
function descriptionOf(document: RelayInformation | undefined): string {
  if (!document) return "Browse repository announcements observed on this relay.";
  return document.description || "Git hosting and repository collaboration over a Nostr relay.";
}

/**
 * Undefined means that no connection state has come in yet, which is shown as "Connecting…" and
 * not as a lost connection.
 */
function RelayConnectionBadge({ connected }: { connected: boolean | undefined }) {
  if (connected)
    return (
      <Badge className="bg-open-soft text-open">
        <Wifi aria-hidden />
        Connected
      </Badge>
    );
  return (
    <Badge variant="secondary">
      <WifiOff aria-hidden />
      {connected === undefined ? "Connecting…" : "Disconnected"}
    </Badge>
  );
}

/** Leads to the CI coordinator that the service runs, if its domain says that the key is its own. */
function CoordinatorLink({
  domain,
  information,
}: {
  domain: string;
  information: RelayInformationState | undefined;
}) {
  // The key in the document is only the service's own claim. It isn't used for the link until the
  // domain has confirmed it below.
  const claimed =
    information?.status === "found" ? pubkeyFromIdentifier(information.document.pubkey ?? "") : undefined;
  // In NIP-05, the name `_` stands for the domain itself, so this asks which key the domain names
  // as its own. Without a claimed key the hook gets no identifier, but it is still called, as
  // hooks must be.
  const identity = useNip05Identity(claimed && `_@${domain}`);
  // Both sides have to agree. If the domain names another key, this is undefined and no
  // advertisement leads to a link.
  const pubkey = identity.status === "found" && identity.pubkey === claimed ? claimed : undefined;
  const { advertisement, reading } = useCoordinatorAdvertisementState(pubkey);
  // An advertisement that expires this very second no longer counts. The time is compared on
  // render, so a link already on screen stays until the next one.
  if (pubkey && advertisement && advertisement.expiration > unixNow())
    return (
      <Button variant="outline" asChild>
        <Link to={`/coordinator/${npubEncode(pubkey)}?grasp=${encodeURIComponent(domain)}`}>
          <Bot aria-hidden />
          CI coordinator
        </Link>
      </Button>
    );
  // Each later lookup counts only if the one before gave it something to look for. Otherwise a
  // lookup without a key could report "loading" and keep the placeholder up.
  const isLoading =
    information?.status === "loading" ||
    (claimed && identity.status === "loading") ||
    (pubkey && reading === "loading");
  return isLoading && <Skeleton className="h-8 w-36" />;
}

/**
 * The entries are spread into ServiceCard as props, so their keys must keep the names `icon` and
 * `look`. The Record type asks for an entry for each access mode.
 */
const RELAY_POLICY_STYLES: Record<GraspAccessPolicy["mode"], { icon: LucideIcon; look: string }> = {
  public: { icon: Globe, look: "text-open" },
  curated: { icon: ShieldCheck, look: "text-warning" },
  private: { icon: LockKeyhole, look: "text-accent" },
  unknown: { icon: CircleHelp, look: "text-muted" },
};

/**
 * `look` colours the icon alone, and has no effect on a card without one.
 */
function ServiceCard({
  icon: Icon,
  look = "text-muted",
  title,
  children,
}: {
  icon?: LucideIcon;
  look?: string;
  title: string;
  children: ReactNode;
}) {
  return (
    <Card className="space-y-2 p-4 text-sm shadow-none">
      <h3 className="flex items-center gap-2 font-medium">
        {Icon && <Icon aria-hidden className={mergeClassNames("size-4 shrink-0", look)} />}
        {title}
      </h3>
      {children}
    </Card>
  );
}

function RelayCardSkeleton() {
  return (
    <Card aria-hidden className="space-y-3 p-4 shadow-none">
      <Skeleton className="h-5 w-32" />
      <Skeleton className="h-4 w-full" />
      <Skeleton className="h-4 w-2/3" />
    </Card>
  );
}

function RelayPolicyCard({ document }: { document: RelayInformation | undefined }) {
  if (!document) return <RelayCardSkeleton />;
  // The classification supplies the wording and the mode, and the mode picks the icon. The
  // published criteria are left out for a public service, even if it has some.
  const { mode, title, description, criteria } = classifyGraspAccessPolicy(document);
  return (
    <ServiceCard {...RELAY_POLICY_STYLES[mode]} title={title}>
      <p className="text-muted">{description}</p>
      {criteria && mode !== "public" && (
        <p className="line-clamp-6 wrap-anywhere text-muted">Published policy: {criteria}</p>
      )}
    </ServiceCard>
  );
}

/**
 * The rows stand there from the start and fill in together, as the counts arrive as one object.
 * The retry controls appear only once that object is there and holds a null.
 */
function HostedCollaborationCard({
  counts,
  recovery,
}: {
  counts: RelayContentCounts | undefined;
  recovery: RecoveryState;
}) {
  // Compares with undefined and null exactly, so that 0 is shown as a number: undefined gives "…",
  // null gives "Unavailable".
  const countText = (count: number | null | undefined) =>
    count === undefined ? "…" : count === null ? "Unavailable" : formatCount(count);
  const rows = [
    ["Repositories", counts?.repositories],
    ["Issues", counts?.issues],
    ["Pull requests", counts?.pullRequests],
  ] as const;
  return (
    <ServiceCard title="Hosted collaboration">
      <dl className="space-y-1">
        {rows.map(([label, count]) => (
          <div key={label} className="flex justify-between gap-3">
            <dt className="text-muted">{label}</dt>
            <dd className="tabular-nums">{countText(count)}</dd>
          </div>
        ))}
      </dl>
      {counts && Object.values(counts).includes(null) && <RetryControls recovery={recovery} />}
    </ServiceCard>
  );
}

function ServiceProtocolCard({ document }: { document: RelayInformation | undefined }) {
  if (!document) return <RelayCardSkeleton />;
  // A document without GRASP entries gets an empty list and so the text that says so. Repeated
  // entries are reduced to one before drawing, since each serves as the React key of its badge.
  const { supported_grasps: grasps = [], supported_nips: nips, version } = document;
  return (
    <ServiceCard title="Service protocol">
      {grasps.length > 0 ? (
        <ul className="flex flex-wrap gap-1.5">
          {unique(grasps).map((grasp) => (
            <li key={grasp}>
              <Badge variant="secondary">{grasp}</Badge>
            </li>
          ))}
        </ul>
      ) : (
        <p className="text-muted">No GRASP capabilities advertised</p>
      )}
      <p className="line-clamp-3 wrap-anywhere text-muted">
        {version ? `Version ${version}` : "Version unknown"}
        {nips && nips.length > 0 && ` · ${nips.length} NIPs`}
      </p>
    </ServiceCard>
  );
}
