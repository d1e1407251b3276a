/*
 * Turns a diagnosis of missing code into a headline, retry controls and one row for each clone
 * URL. The kind in the detail picks the headline, and the same detail goes down to the rows, where
 * each server is classified separately and then looked up in tables for icon, tone and words. Rows
 * under one headline can therefore tell different stories. Everything comes in through props, and
 * no state is kept here.
 */
import {
  CircleCheck,
  CircleHelp,
  CloudOff,
  GitBranch,
  GitCommitHorizontal,
  LoaderCircle,
  PackageOpen,
  SearchX,
  Server,
  ServerOff,
} from "lucide-react";
import type { ReactNode } from "react";
import { shortCommitId } from "@/git/objects/commit-ids";
import type { CloneUrlState } from "@/git/pool/clone-url-tracker";
import { without } from "@/lib/sets";
import { urlHostAndPath } from "@/lib/url-text";
import { shortenGraspUrlNpub } from "@/links/clone-url-text";
import { mergeClassNames } from "@/ui/class-names";
import { RetryControls } from "@/ui/feedback/retry-controls";
import type { RecoveryState } from "@/ui/feedback/use-auto-retry";
import { GraspIcon } from "@/ui/pictures/grasp-icon";
import {
  type CodeUnavailableDetail,
  classifyServerAvailability,
  type ServerAvailability,
} from "./code-unavailable";

/**
 * What the top of the panel shows for one kind of diagnosis, apart from the servers.
 */
interface Headline {
  icon: typeof Server;
  /**
   * Colours only the icon: danger when true, muted when false. It is false for the two kinds in
   * which servers did answer, without branches or without the commit.
   */
  isFailure: boolean;
  title: string;
  text: string;
}

/**
 * The switch has no default, so that under strict null checks a new kind without a case is a
 * compile error instead of a panel without a headline.
 */
function headlineOf({ kind, requestedCommit }: CodeUnavailableDetail): Headline {
  switch (kind) {
    case "no-servers":
      return {
        icon: ServerOff,
        isFailure: true,
        title: "No git server is serving this repository",
        text: "None of the announced clone URLs returned the code. It may not have been pushed yet, or the servers are currently unreachable.",
      };
    case "no-branches":
      return {
        icon: PackageOpen,
        isFailure: false,
        title: "This repository has no code yet",
        text: "The connected git server(s) are reachable but aren't serving any branches.",
      };
    case "commit-missing":
      // The commit is optional in the detail, so the title has a form without an id. The id is
      // shortened only for display.
      return {
        icon: GitCommitHorizontal,
        isFailure: false,
        title: requestedCommit
          ? `Commit ${shortCommitId(requestedCommit)} isn't available`
          : "This commit isn't available",
        text: "The git server(s) rejected the request for this commit. They may not have received it yet.",
      };
    case "fetch-failed":
      return {
        icon: ServerOff,
        isFailure: true,
        title: "Couldn't fetch the code from the git server(s)",
        text: "The code couldn't be loaded. Check each server's status below and retry to check availability.",
      };
  }
}

/** Stands in place of the code: why there is none, and what each server did. */
export function CodeUnavailablePanel({
  detail,
  urls,
  cloneUrls,
  graspCloneUrls = [],
  recovery,
}: {
  detail: CodeUnavailableDetail;
  /**
   * Looked up by clone URL. A URL without an entry yields undefined, which its row shows as
   * "checking…".
   */
  urls: ReadonlyMap<string, CloneUrlState>;
  cloneUrls: readonly string[];
  /**
   * When left out, every clone URL lands in the second group, which is then titled "Git Servers".
   */
  graspCloneUrls?: readonly string[];
  recovery: RecoveryState;
}) {
  const { icon: Icon, isFailure, title, text } = headlineOf(detail);
  // Filters the clone URLs rather than taking the Grasp list as it is, which keeps their order and
  // drops strangers. With clone URLs x and y and Grasp URLs y and z, this group holds y alone, and
  // z is shown nowhere.
  const graspUrls = cloneUrls.filter((url) => graspCloneUrls.includes(url));
  const otherUrls = without(cloneUrls, graspCloneUrls);
  // Only the title and text sit inside the alert role, so a screen reader announces the reason and
  // not the whole server list. Without clone URLs the box is left out altogether, and an empty
  // group loses its heading too. The second group is called "Other Git Servers" only when a Grasp
  // group stands above it.
  return (
    <section className="flex flex-col items-center gap-4 py-8 text-center">
      <Icon className={mergeClassNames("size-8", isFailure ? "text-danger" : "text-muted")} aria-hidden />
      <div role="alert">
        <h2 className="text-xl font-semibold">{title}</h2>
        <p className="mt-1 max-w-xl text-muted">{text}</p>
      </div>
      <RetryControls recovery={recovery} />
      {cloneUrls.length > 0 && (
        <div className="mt-2 w-full max-w-2xl divide-y rounded-lg border bg-surface text-left">
          {[
            { title: "Grasp Servers", isGrasp: true, groupUrls: graspUrls },
            {
              title: graspUrls.length > 0 ? "Other Git Servers" : "Git Servers",
              isGrasp: false,
              groupUrls: otherUrls,
            },
          ].map(
            ({ title: groupTitle, isGrasp, groupUrls }) =>
              groupUrls.length > 0 && (
                <div key={groupTitle} className="px-4 py-3">
                  <h3 className="flex items-center gap-1.5 text-sm font-medium text-muted">
                    {isGrasp ? (
                      <GraspIcon className="size-3.5" />
                    ) : (
                      <Server className="size-3.5" aria-hidden />
                    )}
                    {groupTitle}
                  </h3>
                  <ul>
                    {groupUrls.map((url) => (
                      <ServerAvailabilityRow
                        key={url}
                        url={url}
                        urlState={urls.get(url)}
                        detail={detail}
                        isGrasp={isGrasp}
                      />
                    ))}
                  </ul>
                </div>
              ),
          )}
        </div>
      )}
    </section>
  );
}

/**
 * "failure" does more than colour: the row also strikes through the server's address.
 */
type Tone = "muted" | "failure" | "warning" | "success";

/**
 * The class names are written out in full because Tailwind finds them by scanning the source text.
 * A name put together at run time, such as "text-" plus the tone, would get no CSS.
 */
const TONE_CLASSES: Record<Tone, string> = {
  muted: "text-muted",
  failure: "text-danger",
  warning: "text-warning",
  success: "text-open",
};

/**
 * The Record type demands an entry for each availability, so adding one to the union fails to
 * compile until it has an icon, tone and label. The label is the short text at the end of the row;
 * the sentence below it comes from `explainAvailability`.
 */
const AVAILABILITY: Record<ServerAvailability, { icon: typeof Server; tone: Tone; label: string }> = {
  checking: { icon: LoaderCircle, tone: "muted", label: "checking…" },
  "connection-error": { icon: CloudOff, tone: "failure", label: "connection error" },
  "not-found": { icon: SearchX, tone: "failure", label: "not found" },
  empty: { icon: PackageOpen, tone: "warning", label: "empty repository" },
  "branch-not-found": { icon: GitBranch, tone: "warning", label: "branch not found" },
  "commit-missing": { icon: GitCommitHorizontal, tone: "warning", label: "commit unavailable" },
  "fetch-error": { icon: CloudOff, tone: "failure", label: "fetch error" },
  unconfirmed: { icon: CircleHelp, tone: "muted", label: "availability unknown" },
  "has-code": { icon: CircleCheck, tone: "success", label: "serving code" },
};

/**
 * Keyed by the error of the last contact. "not-git" and "http-error" have no entry because the
 * classification turns them into "not-found" before this table is read; other kinds without an
 * entry get a general sentence.
 */
const CONNECTION_ERRORS: Partial<Record<NonNullable<CloneUrlState["lastErrorKind"]>, string>> = {
  "not-http": "SSH/non-HTTP URL — not fetchable in the browser",
  "cors-blocked": "blocked by CORS — direct and proxy both failed",
  "proxy-error": "proxy error — unreachable via CORS proxy",
  network: "network error — server unreachable",
  transient: "temporarily unreachable",
};

/**
 * Shares the key type but is read with the error of the last object fetch. Here "http-error" does
 * have an entry, since a server can answer the first contact and still fail when asked for
 * objects.
 */
const FETCH_ERRORS: typeof CONNECTION_ERRORS = {
  "packfile-error": "couldn't fetch the objects from this server (upload-pack failed)",
  "http-error": "server returned an error fetching the objects",
  "cors-blocked": "blocked by CORS while fetching the objects",
  "proxy-error": "proxy error while fetching the objects",
  network: "network error while fetching the objects",
};

/**
 * Expects the availability that was classified from this same server and detail; with a mismatched
 * pair the sentence would contradict the icon and label beside it.
 */
function explainAvailability(
  availability: ServerAvailability,
  server: CloneUrlState | undefined,
  { requestedRef, requestedCommit }: CodeUnavailableDetail,
): ReactNode {
  switch (availability) {
    case "checking":
      return "still contacting this server";
    case "connection-error":
      // Both gaps end in the same fallback: no error kind makes the left side undefined, and so
      // does a kind that the table lacks. For example, "transient" gives "temporarily
      // unreachable", while no kind gives "could not connect".
      return (server?.lastErrorKind && CONNECTION_ERRORS[server.lastErrorKind]) ?? "could not connect";
    case "not-found":
      return "no git repository served at this URL (404)";
    case "empty":
      return "reachable, but no branches have been pushed yet";
    case "branch-not-found":
      return requestedRef ? `doesn't have a "${requestedRef}" branch` : "doesn't have the requested branch";
    case "commit-missing":
      return `rejected the request for ${requestedCommit ? `commit ${shortCommitId(requestedCommit)}` : "this commit"}`;
    case "fetch-error": {
      // Reads the object fetch and not `lastErrorKind`, because "fetch-error" is reached only for
      // a server whose status is "ok". What went wrong there is recorded with the fetch.
      const kind = server?.lastObjectFetch?.errorKind;
      return (kind && FETCH_ERRORS[kind]) ?? "couldn't fetch the objects from this server";
    }
    case "unconfirmed":
      return "reachable, but this commit's objects haven't been confirmed";
    case "has-code":
      return "this server has the code";
  }
}

/** What one server did about the code that can't be shown. */
function ServerAvailabilityRow({
  url,
  urlState,
  detail,
  isGrasp,
}: {
  url: string;
  urlState: CloneUrlState | undefined;
  detail: CodeUnavailableDetail;
  isGrasp: boolean;
}) {
  // Everything else in the row follows from this one value, so icon, label and sentence can't
  // drift apart.
  const availability = classifyServerAvailability(urlState, detail);
  const { icon: Icon, tone, label } = AVAILABILITY[availability];
  // True for "connection-error", "not-found" and "fetch-error". A server that answered but lacks
  // the branch or commit has the warning tone, and its address is not struck through.
  const isFailure = tone === "failure";
  // The address is shortened and may be cut off, so the full URL is kept in the title. For
  // "unconfirmed" the label is raised to the warning colour while the icon stays muted. Only
  // "checking" spins.
  return (
    <li className="grid grid-cols-[auto_minmax(0,1fr)_auto] items-baseline gap-x-2.5 pt-2.5 text-sm">
      <Icon
        aria-hidden
        className={mergeClassNames(
          "size-4 translate-y-0.5",
          TONE_CLASSES[tone],
          availability === "checking" && "animate-spin",
        )}
      />
      <code
        title={url}
        className={mergeClassNames("truncate font-mono", isFailure && "text-danger line-through")}
      >
        {isGrasp ? shortenGraspUrlNpub(url) : urlHostAndPath(url)}
      </code>
      <span className={TONE_CLASSES[availability === "unconfirmed" ? "warning" : tone]}>{label}</span>
      <span className="col-span-2 col-start-2 text-muted">
        {explainAvailability(availability, urlState, detail)}
      </span>
    </li>
  );
}
