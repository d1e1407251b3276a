/*
 * Turns plain input into event templates for a software application, its release assets and its
 * releases. The `create` methods trim the required names, throw at the first broken rule, and then
 * lay out the tags through small helpers that leave out blank optional values. A new version of an
 * application carries over the links and custom tags of the one before. Releases point to their
 * assets by event ID, so those IDs must be known before a release can be built.
 */
import type { EventFactory } from "applesauce-core/factories";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { parseCoordinate, type RepoCoordinate, repoCoordinatesIn } from "@/events/coordinates";
import { SOFTWARE_APPLICATION_KIND, SOFTWARE_ASSET_KIND, SOFTWARE_RELEASE_KIND } from "@/events/event-kinds";
import { eventTemplate } from "@/events/event-template";
import { tagValue, tagValues } from "@/events/tag-values";
import { isHex64 } from "@/lib/identifier-patterns";
import { unique } from "@/lib/sets";
import { trimToOptional, uniqueTrimmedList } from "@/lib/text-lists";
import { isValidSoftwareApplication } from "./software-records";

/** The tags that the form of an application stands for. Whatever else an application carries is its publisher's own. */
const APPLICATION_MANAGED_TAGS: ReadonlySet<string> = new Set([
  ...["d", "name", "summary", "icon", "image", "t", "url", "repository", "a", "f", "license", "alt"],
]);

/**
 * Stands for the whole form: an optional field left blank vanishes from the new version even where
 * `baseEvent` had it. Only repository links and tags that the form doesn't manage are carried
 * over.
 */
export interface ApplicationInput {
  readonly appId: string;
  readonly name: string;
  readonly summary?: string | undefined;
  readonly icon?: string | undefined;
  readonly website?: string | undefined;
  /** Where its source is: a link to a repository here, or the address of any git repository. */
  readonly repository?: string | undefined;
  readonly license?: string | undefined;
  readonly description: string;
  readonly images: readonly string[];
  readonly topics: readonly string[];
  readonly platforms: readonly string[];
  /**
   * At least one is required, even if `baseEvent` has links already. Leaving out a repository that
   * was linked before doesn't unlink it.
   */
  readonly repoCoordinates: readonly RepoCoordinate[];
  /**
   * Goes on newly added links only.
   */
  readonly relayHint?: string | undefined;
  /**
   * Used as given and not compared with `baseEvent`. Relays keep the later of two versions, so the
   * caller has to pass a later time for a replacement.
   */
  readonly createdAt: number;
  /** The version that this one replaces. */
  readonly baseEvent?: NostrEvent | undefined;
}

interface LinkedRepositoriesInput {
  /**
   * May be empty here, unlike in `ApplicationInput`; then no link is added.
   */
  readonly repoCoordinates: readonly RepoCoordinate[];
  readonly relayHint?: string | undefined;
  readonly createdAt: number;
  /** Replaces where the source is said to be. */
  readonly repository?: string | undefined;
}

/** Names an application as its releases and their files do. */
interface ApplicationReference {
  /**
   * Has to be of the application kind and carry `appId` as its identifier, or `create` throws.
   */
  readonly applicationCoordinate: string;
  readonly appId: string;
  readonly relayHint?: string | undefined;
}

export interface AssetInput extends ApplicationReference {
  readonly version: string;
  readonly url?: string | undefined;
  readonly filename?: string | undefined;
  readonly mimeType: string;
  /**
   * 64 hex digits; upper case is accepted and written as lower case.
   */
  readonly sha256: string;
  /** In bytes. */
  readonly size?: number | undefined;
  readonly platforms: readonly string[];
  readonly minPlatformVersion?: string | undefined;
  readonly targetPlatformVersion?: string | undefined;
  readonly supportedNips: readonly string[];
  readonly variant?: string | undefined;
  readonly commit?: string | undefined;
  readonly minAllowedVersion?: string | undefined;
  readonly versionCode?: string | undefined;
  readonly minAllowedVersionCode?: string | undefined;
  readonly apkCertificateHashes: readonly string[];
  readonly originalWebUrl?: string | undefined;
  readonly createdAt: number;
}

export interface ReleaseInput extends ApplicationReference {
  readonly version: string;
  readonly channel: string;
  /**
   * The full 40 hex digits in either case; a shortened ID is refused.
   */
  readonly commit?: string | undefined;
  readonly notes: string;
  readonly assets: readonly ReleaseAssetInput[];
  readonly createdAt: number;
}

interface ReleaseAssetInput {
  readonly eventId: string;
  /**
   * Where this asset's event may be found; the hint on the release itself goes with the
   * application's coordinate.
   */
  readonly relayHint?: string | undefined;
  readonly platforms?: readonly string[] | undefined;
}

/**
 * Gives a list of tags so that callers can spread it: " 1.0 " yields one tag with "1.0", and a
 * missing or blank value yields none.
 */
function optionalTag(name: string, value: string | undefined): string[][] {
  const text = trimToOptional(value);
  return text === undefined ? [] : [[name, text]];
}

/**
 * Values are trimmed before they are compared, so "nostr" and "nostr " become one tag.
 */
function repeatedTags(name: string, values: readonly string[]): string[][] {
  return uniqueTrimmedList(values).map((value) => [name, value]);
}

function pointerTag(name: string, target: string, relayHint: string | undefined): string[] {
  return relayHint ? [name, target, relayHint] : [name, target];
}

/** A repository that is linked already keeps its tag as it stands. */
function withRepositoryLinks(
  tags: readonly string[][],
  coordinates: readonly RepoCoordinate[],
  relayHint: string | undefined,
): string[][] {
  // Only the coordinates are compared, so a link with another relay hint counts as present and
  // isn't added a second time.
  const linked = new Set(repoCoordinatesIn(tagValues({ tags: [...tags] }, "a")));
  const added = unique(coordinates).filter((coordinate) => !linked.has(coordinate));
  return [...tags, ...added.map((coordinate) => pointerTag("a", coordinate, relayHint))];
}

export const SoftwareApplicationFactory = {
  create(input: ApplicationInput): EventFactory<typeof SOFTWARE_APPLICATION_KIND> {
    const { baseEvent, description, createdAt } = input;
    const [appId, name] = [input.appId.trim(), input.name.trim()];
    if (!appId) throw new Error("Application ID is required");
    if (!name) throw new Error("Application name is required");
    // With another `d` the result would stand beside the earlier application instead of replacing
    // it.
    if (baseEvent && (baseEvent.kind !== SOFTWARE_APPLICATION_KIND || tagValue(baseEvent, "d") !== appId))
      throw new Error("Existing application coordinate does not match");
    const { repoCoordinates } = input;
    if (repoCoordinates.length === 0) throw new Error("At least one repository coordinate is required");

    const baseTags = baseEvent?.tags ?? [];
    // Tags are kept whole, with their relay hints and any further fields; an `a` tag without a
    // value links nothing and is dropped.
    const links = baseTags.filter(([tagName, value]) => tagName === "a" && value);
    // Managed tags are rebuilt from the input. Since `a` is among them, the filter near the end
    // skips the old links, which would otherwise appear twice.
    const tags = [
      ["d", appId],
      ["name", name],
      ...optionalTag("summary", input.summary),
      ...optionalTag("icon", input.icon),
      ...optionalTag("url", input.website),
      ...optionalTag("repository", input.repository),
      ...optionalTag("license", input.license),
      ...repeatedTags("image", input.images),
      ...repeatedTags("t", input.topics),
      ...withRepositoryLinks(links, repoCoordinates, input.relayHint),
      ...repeatedTags("f", input.platforms),
      ...baseTags.filter(([tagName = ""]) => !APPLICATION_MANAGED_TAGS.has(tagName)),
      ["alt", `Software application: ${name}`],
    ];
    // The description is passed on untrimmed, as leading spaces can matter in its text.
    return eventTemplate({
      kind: SOFTWARE_APPLICATION_KIND,
      created_at: createdAt,
      tags,
      content: description,
    });
  },

  /** The same application, said to belong to these repositories too. */
  linkRepositories(
    baseEvent: NostrEvent,
    { repoCoordinates, relayHint, createdAt, repository }: LinkedRepositoriesInput,
  ): EventFactory<typeof SOFTWARE_APPLICATION_KIND> {
    // The event's tags and content are copied into the new version, so it has to be a valid
    // application to begin with.
    if (!isValidSoftwareApplication(baseEvent)) throw new Error("Invalid software application event");
    const source = optionalTag("repository", repository);
    // Old sources go only when a new one is given. With "one" and "two" present, "three" replaces
    // both, while a blank value keeps both.
    const kept = baseEvent.tags.filter(([name]) => source.length === 0 || name !== "repository");
    const tags = withRepositoryLinks([...kept, ...source], repoCoordinates, relayHint);
    return eventTemplate({
      kind: SOFTWARE_APPLICATION_KIND,
      created_at: createdAt,
      tags,
      content: baseEvent.content,
    });
  },
};

/**
 * Keeps an asset or release from pointing to one application in its `a` tag and naming another in
 * its `i` tag. The kind counts too: a repository coordinate ending in `hedge` is refused for the
 * app ID `hedge`.
 */
function isCoordinateOfApplication(coordinate: string, appId: string): boolean {
  const address = parseCoordinate(coordinate);
  return address?.kind === SOFTWARE_APPLICATION_KIND && address.identifier === appId;
}

export const SoftwareAssetFactory = {
  create(input: AssetInput): EventFactory<typeof SOFTWARE_ASSET_KIND> {
    const { applicationCoordinate, sha256, size } = input;
    const [appId, version, mimeType] = [input.appId.trim(), input.version.trim(), input.mimeType.trim()];
    if (!isCoordinateOfApplication(applicationCoordinate, appId))
      throw new Error("Asset application coordinate does not match its ID");
    if (!version) throw new Error("Asset version is required");
    if (!mimeType) throw new Error("Asset MIME type is required");
    if (!isHex64(sha256)) throw new Error("Asset SHA-256 hash is invalid");

    // `size` is compared with undefined and not tested for truth, so an empty file still gets a
    // size of "0".
    const tags = [
      pointerTag("a", applicationCoordinate, input.relayHint),
      ["i", appId],
      ...optionalTag("url", input.url),
      ...optionalTag("filename", input.filename),
      ["m", mimeType],
      ["x", sha256.toLowerCase()],
      ...(size === undefined ? [] : [["size", String(size)]]),
      ...repeatedTags("f", input.platforms),
      ...optionalTag("min_platform_version", input.minPlatformVersion),
      ...optionalTag("target_platform_version", input.targetPlatformVersion),
      ...repeatedTags("supported_nip", input.supportedNips),
      ...optionalTag("variant", input.variant),
      ...optionalTag("commit", input.commit),
      ...optionalTag("min_allowed_version", input.minAllowedVersion),
      ...optionalTag("version_code", input.versionCode),
      ...optionalTag("min_allowed_version_code", input.minAllowedVersionCode),
      ...repeatedTags("apk_certificate_hash", input.apkCertificateHashes),
      ...optionalTag("r", input.originalWebUrl),
      ["version", version],
      ["alt", `Software release asset: ${trimToOptional(input.filename) ?? appId}`],
    ];
    return eventTemplate({ kind: SOFTWARE_ASSET_KIND, created_at: input.createdAt, tags, content: "" });
  },
};

export const SoftwareReleaseFactory = {
  create(input: ReleaseInput): EventFactory<typeof SOFTWARE_RELEASE_KIND> {
    const { applicationCoordinate, assets, relayHint, notes } = input;
    const [appId, version, channel] = [input.appId.trim(), input.version.trim(), input.channel.trim()];
    // Lower-cased before the pattern is tested, so upper-case hex passes. A blank commit becomes
    // undefined, which skips the test and leaves no tag.
    const commit = trimToOptional(input.commit)?.toLowerCase();
    if (!isCoordinateOfApplication(applicationCoordinate, appId))
      throw new Error("Release application coordinate does not match its ID");
    if (!version) throw new Error("Release version is required");
    if (!channel) throw new Error("Release channel is required");
    if (commit && !/^[0-9a-f]{40}$/.test(commit)) throw new Error("Release Git commit ID is invalid");
    if (assets.length === 0) throw new Error("At least one release asset is required");

    const tags = [
      ["d", `${appId}@${version}`],
      pointerTag("a", applicationCoordinate, relayHint),
      ["i", appId],
      ["version", version],
      ["c", channel],
      ...optionalTag("commit", commit),
      ...assets.map((asset) => pointerTag("e", asset.eventId, asset.relayHint)),
      ...repeatedTags(
        "f",
        assets.flatMap(({ platforms = [] }) => platforms),
      ),
      ["alt", `Software release: ${appId} ${version}`],
    ];
    return eventTemplate({ kind: SOFTWARE_RELEASE_KIND, created_at: input.createdAt, tags, content: notes });
  },
};
