/*
 * Turns the relay segment of the address into a relay URL and shows the repository directory
 * limited to that relay, under a banner about it. A missing segment leads to the not-found page,
 * and one that can't be parsed to a message that quotes it.
 */
import { useMemo } from "react";
import { useParams } from "react-router";
import { relayDisplayText } from "@/lib/relay-url";
import { relayUrlFromSegment } from "@/links/relay-segment";
import { NotFoundPage } from "@/ui/not-found-page";
import { PageHead } from "@/ui/page-head";
import { RepositoryDirectoryPage } from "../search/directory-page";
import { RelayServiceBanner } from "./relay-service-banner";

/** One relay or GRASP service, with the repositories that are announced on it. */
export function RelayPage() {
  const { relaySegment: segment } = useParams();
  const relayUrl = segment && relayUrlFromSegment(segment);
  // Keeps the same array until the URL changes, so the directory doesn't get a new list on each
  // render. As a hook it has to stand before the early returns.
  const relays = useMemo(() => (relayUrl ? [relayUrl] : []), [relayUrl]);
  if (!segment) return <NotFoundPage />;
  if (!relayUrl)
    return (
      <div className="mx-auto max-w-xl px-4 py-16 text-center">
        <PageHead title="Invalid relay URL" />
        <h1 className="text-xl font-semibold">Invalid relay URL</h1>
        <p className="mt-1 line-clamp-4 wrap-anywhere text-muted">
          “{segment}” could not be parsed as a relay address.
        </p>
      </div>
    );
  // The relay URL is also the key below: another relay mounts a new directory, without state from
  // the last.
  const domain = relayDisplayText(relayUrl);
  return (
    <RepositoryDirectoryPage
      key={relayUrl}
      relayOverride={relays}
      relayLabel={domain}
      relayStatusBanner={<RelayServiceBanner relayUrl={relayUrl} domain={domain} />}
    />
  );
}
