/*
 * Lays out the page of one application: heading, badges, screenshots, description and technical
 * details come from its own record, the releases from the shelf. Where publishing is available,
 * the account's pubkey decides between an edit dialog and a notice that only the publisher can
 * make changes. After an edit the page moves to the path of the version just published. The
 * releases are picked out of the shelf's software, shown a page at a time, and older ones are
 * requested through that same software.
 */
import { ExternalLink } from "lucide-react";
import { type ReactNode, Suspense, useState } from "react";
import { useNavigate } from "react-router";
import { parseUpstreamReference } from "@/admin/upstream/parse-upstream-reference";
import { decodeRepoCoordinate } from "@/events/coordinates";
import type { SoftwareApplication } from "@/events/software/software-records";
import { UserLink } from "@/identity/people/user-link";
import { formatCount } from "@/lib/number-text";
import { webUrl } from "@/lib/safe-url";
import { unique } from "@/lib/sets";
import { LazyMarkdownContent } from "@/markdown/lazy-markdown-content";
import { useBlossomMediaFallback } from "@/nostr/blossom/use-media-fallback";
import { repositoryLink } from "@/nostr/repository-link";
import { RepoChip } from "@/repo/chips/repository-chip";
import { EventActionBar } from "@/repo/event-action-bar";
import { useRepoContext } from "@/repo/repo-context";
import { BackLink } from "@/ui/back-link";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { DefinitionRow } from "@/ui/controls/card";
import { Skeleton } from "@/ui/controls/skeleton";
import { Name } from "@/ui/name";
import { type GallerySlide, ImageGalleryProvider } from "@/ui/pictures/image-gallery";
import { EditApplication } from "../publishing/publishing-controls";
import { useSoftwarePublishing } from "../publishing/use-software-publishing";
import { LoadingOlderReleases, NoReleasesCard, ReleaseCard, ReleasesLoadingCard } from "../release-card";
import { RELEASE_LIST_PAGE_SIZE } from "../release-list-position";
import type { ReleaseShelf } from "../use-release-shelf";
import { ApplicationIcon } from "./application-icon";

interface ApplicationDetailProps {
  application: SoftwareApplication;
  shelf: ReleaseShelf;
}

/** One application as its publisher presents it, with its releases. */
export function ApplicationDetail({ application, shelf }: ApplicationDetailProps) {
  const { basePath } = useRepoContext();
  const { name, summary, description, images, platforms, topics, pubkey } = application;
  // While this is undefined, neither the notice nor the edit dialog is rendered, so readers who
  // can't publish see just the application.
  const publishing = useSoftwarePublishing();
  // The edit dialog stays mounted for the owner and is told what to edit by this flag: the
  // application while true, undefined otherwise.
  const [isEditing, setIsEditing] = useState(false);
  const navigate = useNavigate();
  // Compares pubkeys, not rights in the repository: a maintainer who isn't the publisher gets the
  // notice. Without publishing the left side is undefined, which equals no pubkey.
  const isOwn = publishing?.pubkey === pubkey;
  return (
    <div className="flex flex-col gap-6">
      <div className="flex flex-col gap-3">
        <BackLink to={`${basePath}/releases/apps`} label="All applications" />
        <header className="flex items-start gap-4">
          <ApplicationIcon application={application} size="lg" />
          <div className="min-w-0 flex-1">
            <div className="flex items-start gap-2">
              <h1 className="min-w-0 text-xl font-semibold [overflow-wrap:anywhere]">{name}</h1>
              <EventActionBar
                event={application.event}
                {...(isOwn && { onEdit: () => setIsEditing(true), editTitle: "Edit application" })}
              />
            </div>
            {summary && <p className="text-muted [overflow-wrap:anywhere]">{summary}</p>}
          </div>
        </header>
        {platforms.length + topics.length > 0 && (
          <ul className="flex flex-wrap gap-1.5">
            {unique(platforms).map((platform) => (
              <li key={platform}>
                <Badge variant="outline">
                  <Name>{platform}</Name>
                </Badge>
              </li>
            ))}
            {unique(topics).map((topic) => (
              <li key={topic}>
                <Badge>
                  <Name>{topic}</Name>
                </Badge>
              </li>
            ))}
          </ul>
        )}
      </div>
      {publishing && !isOwn && (
        <p className="rounded-md border bg-raised px-3 py-2.5 text-sm text-muted">
          <UserLink pubkey={pubkey} variant="inline" /> controls this application. Only its publisher can edit
          it or publish releases and software assets; repository maintainer access does not grant that
          authority.
        </p>
      )}
      {publishing && isOwn && (
        <EditApplication
          publishing={publishing}
          software={shelf.software}
          application={isEditing ? application : undefined}
          onClose={() => setIsEditing(false)}
          // This page is that of one version.
          onPublished={(latest) => navigate(shelf.pathOf(latest), { replace: true })}
        />
      )}
      {images.length > 0 && <Screenshots name={name} images={images} />}
      <Section title="About this application">
        {description.trim() ? (
          <Suspense fallback={<Skeleton className="h-24" />}>
            <LazyMarkdownContent content={description} />
          </Suspense>
        ) : (
          <p className="text-muted italic">No application description provided.</p>
        )}
      </Section>
      <Section title="Technical details">
        <TechnicalDetails application={application} />
      </Section>
      <ApplicationReleases application={application} shelf={shelf} />
    </div>
  );
}

function Section({ title, children }: { title: ReactNode; children: ReactNode }) {
  return (
    <section className="max-w-3xl">
      <h2 className="mb-2 text-base font-semibold">{title}</h2>
      {children}
    </section>
  );
}

/**
 * Thumbnails and gallery share one list of slides, so the position of a thumbnail is also the
 * slide that it opens.
 */
function Screenshots({ name, images }: { name: string; images: readonly string[] }) {
  // Numbered from 1, so the second image of "Demo" is "Demo screenshot 2". The number also makes
  // the text usable as a key when the same address is listed twice.
  const slides = images.map((src, i) => ({ src, alt: `${name} screenshot ${i + 1}` }));
  return (
    <ImageGalleryProvider>
      {(openGallery) => (
        <ul aria-label={`${name} screenshots`} className="flex gap-3 overflow-x-auto pb-2">
          {slides.map(({ src, alt }, i) => (
            <Screenshot key={alt} src={src} alt={alt} onOpen={() => openGallery(slides, i)} />
          ))}
        </ul>
      )}
    </ImageGalleryProvider>
  );
}

/**
 * A component of its own because each picture needs its own fallback state, and a hook can't be
 * called inside the loop over the slides.
 */
function Screenshot({ src, alt, onOpen }: GallerySlide & { onOpen: () => void }) {
  const media = useBlossomMediaFallback(src);
  // Takes just the thumbnail away. The slide stays in the list handed to the gallery, so the
  // positions of the others still fit.
  if (media.failed) return null;
  return (
    <li className="shrink-0">
      <button
        type="button"
        aria-label={`View ${alt}`}
        onClick={onOpen}
        className="block cursor-zoom-in overflow-hidden rounded-lg border bg-raised focus-visible:-outline-offset-2"
      >
        <img
          src={media.src}
          onError={media.onError}
          alt={alt}
          loading="lazy"
          className="h-56 w-auto min-w-24 max-w-[80vw] object-contain"
        />
      </button>
    </li>
  );
}

/**
 * Publisher and app ID have a row in any case; license, website and source are left out when they
 * are undefined or empty, so no label stands without a value.
 */
function TechnicalDetails({ application }: { application: SoftwareApplication }) {
  const { pubkey, appId, license, website, repository } = application;
  return (
    <dl>
      <DefinitionRow label="Publisher">
        <UserLink pubkey={pubkey} />
      </DefinitionRow>
      <DefinitionRow label="App ID">
        <code className="font-mono [overflow-wrap:anywhere]">{appId}</code>
      </DefinitionRow>
      {license && <DefinitionRow label="License">{license}</DefinitionRow>}
      {website && (
        <DefinitionRow label="Website">
          <OutsideLink href={website}>Visit website</OutsideLink>
        </DefinitionRow>
      )}
      {repository && (
        <DefinitionRow label="Source">
          <SourceReference text={repository} />
        </DefinitionRow>
      )}
    </dl>
  );
}

/** Where the source is: publishers give links to repositories here as well as any git address. */
function SourceReference({ text }: { text: string }) {
  // Tried from the most specific to the least: a repository coordinate becomes a chip that leads
  // to its page here, a web address becomes an outside link, and the rest is shown as it was
  // written.
  const { upstream } = parseUpstreamReference(text);
  const repository = decodeRepoCoordinate(upstream.repository);
  if (repository) {
    const { pubkey, identifier } = repository;
    // A relay named in the reference goes into the link, as a hint where the repository may be
    // found; without one the list is empty.
    const relays = upstream.relayHint ? [upstream.relayHint] : [];
    return (
      <RepoChip pubkey={pubkey} identifier={identifier} to={repositoryLink(pubkey, identifier, relays)} />
    );
  }
  // The link uses the parsed address and not the publisher's raw text, so a text that webUrl
  // doesn't accept never ends up in an href.
  const url = webUrl(text);
  if (url) return <OutsideLink href={url.href}>View repository</OutsideLink>;
  // Plain text that can still be read and copied, for example into a git command.
  return <code className="font-mono [overflow-wrap:anywhere]">{text}</code>;
}

/**
 * Opens in a new tab. The rel values keep the opened page from reaching this window and from being
 * told where the visitor came from.
 */
function OutsideLink({ href, children }: { href: string; children: ReactNode }) {
  return (
    <a
      href={href}
      target="_blank"
      rel="noopener noreferrer"
      className="inline-flex items-center gap-1 text-accent hover:underline"
    >
      {children}
      <ExternalLink className="size-3.5" aria-hidden />
    </a>
  );
}

/**
 * Two limits work together here: how many of the loaded releases are shown, and whether the relays
 * may hold older ones that aren't loaded. The button stays as long as either leaves something to
 * show, and gives way to a loading notice while older ones are fetched.
 */
function ApplicationReleases({ application, shelf }: ApplicationDetailProps) {
  const { software } = shelf;
  // Counts what may be shown, not what is loaded, so it can exceed the number of releases; slice
  // then simply returns all of them.
  const [count, setCount] = useState(RELEASE_LIST_PAGE_SIZE);
  // The shelf's software holds the releases of more than one application, so they are matched by
  // the full coordinate.
  const releases = software.releases.filter(
    ({ applicationCoordinate }) => applicationCoordinate === application.coordinate,
  );
  // While true, the number of loaded releases is only a lower bound, which is why the badge adds a
  // plus sign to it.
  const hasOlder = software.withOlder.has(application.coordinate);
  const showMore = () => {
    // The count of this render doesn't change by this call, so the next line has to add the page
    // size again.
    setCount(count + RELEASE_LIST_PAGE_SIZE);
    // Loads more only when the new page can't be filled from what is loaded. Were the page size
    // 10, with 25 releases loaded, the first click shows 20 and loads nothing; the second allows
    // 30, exceeds 25 and asks for older ones.
    if (hasOlder && count + RELEASE_LIST_PAGE_SIZE > releases.length) software.loadOlder();
  };
  return (
    <section className="flex flex-col gap-4">
      <h2 className="flex items-center gap-2 text-base font-semibold">
        Releases
        {releases.length > 0 && (
          <Badge variant="secondary">
            {formatCount(releases.length)}
            {hasOlder && "+"}
          </Badge>
        )}
      </h2>
      {releases.length === 0 && (software.releasesSettled ? <NoReleasesCard /> : <ReleasesLoadingCard />)}
      {releases.slice(0, count).map((release) => (
        <ReleaseCard key={release.event.id} heading="h3" release={release} shelf={shelf} page="application" />
      ))}
      {software.isLoadingOlder ? (
        <LoadingOlderReleases />
      ) : (
        (count < releases.length || hasOlder) && (
          <Button variant="outline" className="self-center" onClick={showMore}>
            Load more releases
          </Button>
        )
      )}
    </section>
  );
}
