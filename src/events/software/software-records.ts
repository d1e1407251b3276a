/*
 * Reads software applications, their releases and the files of those releases from Nostr events.
 * Each kind has a validity check, which the constructor of its class runs and throws on, so
 * getters can rely on the tags that the check demands. The getters work from the tags of the
 * wrapped event when they are called; the classes keep nothing else. A release leads to its
 * application through an address and to its files through event ids, but fetching those events is
 * left to the caller.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { parseCoordinate, type RepoCoordinate } from "@/events/coordinates";
import { SOFTWARE_APPLICATION_KIND, SOFTWARE_ASSET_KIND, SOFTWARE_RELEASE_KIND } from "@/events/event-kinds";
import { repositoriesOf } from "@/events/items/item-events";
import { tagValue, tagValues } from "@/events/tag-values";
import { isHex64 } from "@/lib/identifier-patterns";
import { webUrl } from "@/lib/safe-url";

export function isValidSoftwareApplication(event: NostrEvent): boolean {
  return (
    event.kind === SOFTWARE_APPLICATION_KIND &&
    Boolean(tagValue(event, "d")) &&
    Boolean(tagValue(event, "name"))
  );
}

export function isValidSoftwareRelease(event: NostrEvent): boolean {
  const [appId, version] = [tagValue(event, "i"), tagValue(event, "version")];
  return (
    event.kind === SOFTWARE_RELEASE_KIND &&
    Boolean(appId && version && tagValue(event, "c")) &&
    tagValue(event, "d") === `${appId}@${version}` &&
    tagValues(event, "e").some(isHex64)
  );
}

export function isValidSoftwareAsset(event: NostrEvent): boolean {
  // An empty tag fails like an absent one, since an empty string is falsy.
  return (
    event.kind === SOFTWARE_ASSET_KIND &&
    ["i", "version", "m"].every((name) => tagValue(event, name)) &&
    isHex64(tagValue(event, "x") ?? "")
  );
}

abstract class SoftwareRecord {
  constructor(readonly event: NostrEvent) {}

  /**
   * An absent tag and an empty one both give "", so callers can't tell them apart here.
   */
  protected value(name: string): string {
    return tagValue(this.event, name) ?? "";
  }
  protected optional(name: string): string | undefined {
    return this.value(name) || undefined;
  }
  get pubkey(): string {
    return this.event.pubkey;
  }
}

/** A program that people can install, as its author describes it. */
export class SoftwareApplication extends SoftwareRecord {
  constructor(event: NostrEvent) {
    // The check comes before super(), so it may use only the argument: `this` doesn't exist yet.
    if (!isValidSoftwareApplication(event)) throw new Error("Invalid software application event");
    super(event);
  }

  get appId(): string {
    return this.value("d");
  }
  get name(): string {
    return this.value("name");
  }
  get summary(): string | undefined {
    return this.optional("summary");
  }
  get description(): string {
    return this.event.content;
  }
  get icon(): string | undefined {
    return webUrl(this.value("icon"))?.href;
  }
  get images(): string[] {
    // flatMap drops an image whose address webUrl doesn't accept, since an empty array adds
    // nothing.
    return tagValues(this.event, "image").flatMap((text) => webUrl(text)?.href ?? []);
  }
  get topics(): string[] {
    return tagValues(this.event, "t");
  }
  get platforms(): string[] {
    return tagValues(this.event, "f");
  }
  get website(): string | undefined {
    // Goes through webUrl because the text is the publisher's: a javascript: address gives
    // undefined and not a link.
    return webUrl(this.value("url"))?.href;
  }
  get repository(): string | undefined {
    return this.optional("repository");
  }
  get license(): string | undefined {
    return this.optional("license");
  }
  get repoCoords(): readonly RepoCoordinate[] {
    return repositoriesOf(this.event);
  }
  get coordinate(): string {
    return `${SOFTWARE_APPLICATION_KIND}:${this.pubkey}:${this.appId}`;
  }
}

interface ApplicationAddress {
  kind: typeof SOFTWARE_APPLICATION_KIND;
  pubkey: string;
  identifier: string;
  relayHints: string[];
}

/** The application that a release belongs to: the one it names, or else one of the same author. */
export function releaseApplicationAddress(release: NostrEvent): ApplicationAddress | undefined {
  const appId = tagValue(release, "i");
  if (!appId) return undefined;
  const application = { kind: SOFTWARE_APPLICATION_KIND, identifier: appId } as const;
  // The first matching a tag wins. Kind and identifier must both fit, so with app in the i tag,
  // neither 30617:…:app nor 32267:…:else is taken. The pubkey may differ from the release's, which
  // lets somebody other than the application's author publish a release of it.
  for (const [name, value, relay] of release.tags) {
    const address = name === "a" && value ? parseCoordinate(value) : undefined;
    if (address?.kind === SOFTWARE_APPLICATION_KIND && address.identifier === appId)
      return { ...application, pubkey: address.pubkey, relayHints: relay ? [relay] : [] };
  }
  return { ...application, pubkey: release.pubkey, relayHints: [] };
}

/** One version of an application; its files are events of their own. */
export class SoftwareRelease extends SoftwareRecord {
  constructor(event: NostrEvent) {
    if (!isValidSoftwareRelease(event)) throw new Error("Invalid software release event");
    super(event);
  }

  get appId(): string {
    return this.value("i");
  }
  get applicationCoordinate(): string {
    // The constructor has made sure of an i tag, so an address is always found; the fallback only
    // satisfies the type.
    const pubkey = releaseApplicationAddress(this.event)?.pubkey ?? this.pubkey;
    return `${SOFTWARE_APPLICATION_KIND}:${pubkey}:${this.appId}`;
  }
  get version(): string {
    return this.value("version");
  }
  get channel(): string {
    return this.value("c");
  }
  get notes(): string {
    return this.event.content;
  }
  get commit(): string | undefined {
    // Tidied before the test, so capitals and outer spaces do no harm. A shortened hash gives
    // undefined, as only 40 hex digits pass.
    const commit = this.value("commit").trim().toLowerCase();
    return /^[0-9a-f]{40}$/.test(commit) ? commit : undefined;
  }
  get assets(): { id: string; relayHint?: string }[] {
    // A tag may consist of its name alone, hence the default for id. An empty relay becomes
    // undefined. Order and duplicates stay as in the event.
    return this.event.tags.flatMap(([name, id = "", relay]) =>
      name === "e" && isHex64(id) ? [{ id, relayHint: relay || undefined }] : [],
    );
  }
}

const EXTENSION_BY_MIME_TYPE: ReadonlyMap<string, string> = new Map([
  ["application/vnd.android.package-archive", ".apk"],
  ["application/vnd.apple.ipa", ".ipa"],
  ["application/x-apple-diskimage", ".dmg"],
  ["application/vnd.appimage", ".AppImage"],
  ["application/wasm", ".wasm"],
]);

/** One file of a release. */
export class SoftwareAsset extends SoftwareRecord {
  constructor(event: NostrEvent) {
    if (!isValidSoftwareAsset(event)) throw new Error("Invalid software asset event");
    super(event);
  }

  get appId(): string {
    return this.value("i");
  }
  get version(): string {
    return this.value("version");
  }
  get mimeType(): string {
    return this.value("m");
  }
  get sha256(): string {
    return this.value("x");
  }
  get platforms(): string[] {
    return tagValues(this.event, "f");
  }
  /** In bytes. Some publishers write 0 where they don't know it. */
  get size(): number | undefined {
    const text = this.value("size");
    // The pattern keeps out "", "-1" and "1e3", of which Number() would make 0, -1 and 1000.
    // Numbers too large to be exact are dropped too, and "000" becomes 0 and then undefined.
    return /^\d+$/.test(text) && Number.isSafeInteger(Number(text)) ? Number(text) || undefined : undefined;
  }
  get downloadUrl(): string | undefined {
    return webUrl(this.value("url"))?.href;
  }
  /** The name to save the file under. */
  get filename(): string {
    const { nameInUrl } = this;
    // Media servers name files by their hash, which says nothing to people. What follows it may.
    const isHash = nameInUrl.startsWith(this.sha256);
    // A known type outweighs the ending in the address: <hash>.zip declared as an Android package
    // gets .apk. For a type that isn't in the map, such as application/zip, what follows the hash
    // is kept, here .zip. The ending only matters when the name is made up below.
    const ending =
      EXTENSION_BY_MIME_TYPE.get(this.mimeType) ?? (isHash ? nameInUrl.slice(this.sha256.length) : "");
    // The publisher's own name goes first, then the one in the address unless it is a hash, then
    // one made up like app-1.0.apk.
    return this.value("filename") || (isHash ? "" : nameInUrl) || `${this.appId}-${this.version}${ending}`;
  }
  private get nameInUrl(): string {
    try {
      // The last part of the path, so My%20App.apk gives "My App.apk". It is empty without a
      // usable address or after a final slash. decodeURIComponent throws on broken escapes such as
      // %E0%A4%A, and a bad name shouldn't make `filename` fail.
      return decodeURIComponent(webUrl(this.value("url"))?.pathname.split("/").at(-1) ?? "");
    } catch {
      return "";
    }
  }
}
