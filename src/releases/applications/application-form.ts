/*
 * Turns a published application into editable text and that text back into the input for a new
 * version. In between, `applicationProblem` names the first obstacle to publishing, and
 * `carryOver` merges a version that arrives while somebody types. Everything here works on plain
 * values and keeps no state, so the caller has to hold the form and the version it was filled
 * from.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RepoCoordinate } from "@/events/coordinates";
import type { ApplicationInput } from "@/events/software/software-event-factories";
import type { SoftwareApplication } from "@/events/software/software-records";
import { tagValues } from "@/events/tag-values";
import { holdsSecretKey, SECRET_KEY_WARNING } from "@/lib/identifier-patterns";
import { replacementTime } from "@/lib/newest-first";
import { isHttpUrl } from "@/lib/safe-url";
import { splitCommaList, splitLineList } from "@/lib/text-lists";

/** What people type of an application. */
export interface ApplicationForm {
  readonly appId: string;
  readonly name: string;
  readonly summary: string;
  readonly description: string;
  readonly icon: string;
  /** One URL per line. */
  readonly screenshots: string;
  readonly website: string;
  readonly repository: string;
  readonly license: string;
  /** Separated by commas, as the platforms. */
  readonly topics: string;
  readonly platforms: string;
}

/** Addresses stand as they were written: what is none would otherwise be gone from the next version. */
export function applicationForm(application: SoftwareApplication | undefined): ApplicationForm {
  // Reads the tags of the event itself rather than the record's own properties, so that
  // “garden.example” still shows although it is no valid URL. Without an application every field
  // starts empty.
  const written = (name: string) => (application ? tagValues(application.event, name) : []);
  return {
    appId: application?.appId ?? "",
    name: application?.name ?? "",
    summary: application?.summary ?? "",
    description: application?.description ?? "",
    icon: written("icon")[0] ?? "",
    screenshots: written("image").join("\n"),
    website: written("url")[0] ?? "",
    repository: application?.repository ?? "",
    license: application?.license ?? "",
    topics: application?.topics.join(", ") ?? "",
    platforms: application?.platforms.join(", ") ?? "",
  };
}

/** Takes over what another device has changed meanwhile, and keeps what is being typed here. */
export function carryOver(
  typed: ApplicationForm,
  before: ApplicationForm,
  after: ApplicationForm,
): ApplicationForm {
  // A field counts as typed when it differs from the version that the form was filled from. With
  // “old” before, “typed” in the form and “new” after, “typed” stays; a field still at “old”
  // becomes “new”.
  const kept = Object.entries(typed).filter(
    ([field, text]) => text !== before[field as keyof ApplicationForm],
  );
  return { ...after, ...Object.fromEntries(kept) };
}

interface ApplicationPublisher {
  /** Who is signed in. */
  readonly pubkey: string | undefined;
  readonly mayPublish: boolean;
  /** Those of the repository. */
  readonly existingApplications: readonly SoftwareApplication[];
  /** The one being edited. */
  readonly edited: SoftwareApplication | undefined;
}

/** Why the application can't be published like this, if there is a reason. */
export function applicationProblem(
  form: ApplicationForm,
  { pubkey, mayPublish, existingApplications, edited }: ApplicationPublisher,
): string | undefined {
  // The order decides what is told, since only the first problem is returned: the account comes
  // first, then the content from the ID down to the website.
  if (pubkey === undefined) return "Log in with a repository maintainer account.";
  if (!mayPublish) return "Select a repository maintainer account to publish this application.";
  // Looks at the whole form, before any single field is judged.
  if (holdsSecretKey(form)) return SECRET_KEY_WARNING;
  const appId = form.appId.trim();
  if (appId === "") return "Enter an application ID.";
  if (form.name.trim() === "") return "Enter an application name.";
  // An ID has to be unique per publisher only, so the same one under another pubkey is no clash.
  // The edited application is left out by its coordinate; with nothing edited, every match counts.
  const isTaken = existingApplications.some(
    (other) => other.pubkey === pubkey && other.appId === appId && other.coordinate !== edited?.coordinate,
  );
  if (isTaken) return "This account already has an application with that ID.";
  if (!isBlankOrHttpUrl(form.icon)) return "Enter a valid HTTP or HTTPS icon URL.";
  // Blank lines are dropped by the splitting, and the message quotes the first address that fails.
  const wrongScreenshot = splitLineList(form.screenshots).find((url) => !isHttpUrl(url));
  if (wrongScreenshot !== undefined) return `Invalid screenshot URL: ${wrongScreenshot}`;
  if (!isBlankOrHttpUrl(form.website)) return "Enter a valid HTTP or HTTPS website URL.";
  return edited && edited.pubkey !== pubkey ? "Only the application publisher can edit it." : undefined;
}

/**
 * These addresses are optional, so blank text passes, and spaces around an address don't make it
 * invalid.
 */
function isBlankOrHttpUrl(text: string): boolean {
  return text.trim() === "" || isHttpUrl(text.trim());
}

export function applicationInput(
  { screenshots, topics, platforms, ...texts }: ApplicationForm,
  current: NostrEvent | undefined,
): Omit<ApplicationInput, "repoCoordinates" | "relayHint"> {
  // Time and base come from the same event: the new version is built on `current` and has to be
  // dated later than it, even if that one lies in the future.
  return {
    ...texts,
    images: splitLineList(screenshots),
    topics: splitCommaList(topics),
    platforms: splitCommaList(platforms),
    createdAt: replacementTime(current),
    baseEvent: current,
  };
}

/** Whether the application belongs to the repository that has these coordinates. */
export function sharesRepositoryCoordinate(
  { repoCoords }: SoftwareApplication,
  coordinates: readonly RepoCoordinate[],
): boolean {
  // One shared coordinate is enough; if either list is empty, the answer is no.
  return repoCoords.some((coordinate) => coordinates.includes(coordinate));
}
