import type { NostrEvent } from "applesauce-core/helpers/event";
import { isRepoCoordinate, type RepoCoordinate, toRepoCoordinate } from "@/events/coordinates";
import {
  CI_COORDINATOR_ADVERTISEMENT_KIND,
  CI_PROVIDER_ADVERTISEMENT_KIND,
  CI_REPOSITORY_STATUS_KIND,
  CI_REQUEST_READINESS_KIND,
  CI_SERVICE_CONTROL_KIND,
  CI_SERVICE_REQUEST_KIND,
} from "@/events/event-kinds";
import { repositoriesOf } from "@/events/items/item-events";
import { tagValue, tagValues } from "@/events/tag-values";
import { LOWER_HEX64_PATTERN } from "@/lib/identifier-patterns";
import { unixNow } from "@/lib/newest-first";
import { isWebSocketUrl, normalizeRelayUrl } from "@/lib/relay-url";
import { unique } from "@/lib/sets";
import { recordReader } from "./record-reader";

// What coordinators, providers and maintainers tell each other about CI. An event that breaks a rule of its format
// counts nowhere. Whether it has expired is no such rule: who reads a record compares its expiration with the clock.

/** The longest that each may promise to hold, in seconds. */
const ADVERTISEMENT_HOLDS = 1800;
const CLAIM_HOLDS = 86_400;

const SECRET_NAME_PATTERN = /^[A-Z_][A-Z0-9_]*$/;

/** Digits alone, and no more than a number can hold exactly. Outcome events are read more leniently. */
export function strictInteger(text: string | undefined): number | undefined {
  const value = text && /^\d+$/.test(text) ? Number(text) : Number.NaN;
  return Number.isSafeInteger(value) ? value : undefined;
}

function tagsNamed({ tags }: NostrEvent, name: string): string[][] {
  return tags.filter((tag) => tag[0] === name);
}

/** The event's one expiration, if it lies after the event's own date and at most `longest` seconds after it. */
function boundedExpiration(event: NostrEvent, longest: number): number | undefined {
  const [tag, another] = tagsNamed(event, "expiration");
  const expiration = another ? undefined : strictInteger(tag?.[1]);
  if (expiration === undefined || expiration <= event.created_at) return undefined;
  return expiration <= event.created_at + longest ? expiration : undefined;
}

function isCanonicalRelay(text: string): boolean {
  return isWebSocketUrl(text) && normalizeRelayUrl(text) === text;
}

function hasNoTag(event: NostrEvent, name: string): boolean {
  return tagsNamed(event, name).length === 0;
}

function hasOneValue(event: NostrEvent, name: string): boolean {
  const tags = tagsNamed(event, name);
  return tags.length === 1 && tags[0]?.length === 2 && Boolean(tags[0][1]);
}

/** What runners are called, "W" for their families and "R" for selectors such as "linux:x64". */
function runnerValues(event: NostrEvent, name: "W" | "R"): string[] {
  return unique(tagValues(event, name).map((value) => value.toLowerCase()));
}

function hasConsistentRunners(event: NostrEvent): boolean {
  const families = runnerValues(event, "W");
  const selectors = runnerValues(event, "R");
  const selected = selectors.map((selector) => /^([^:]+):./s.exec(selector)?.[1] ?? "");
  return (
    families.length > 0 &&
    selectors.length > 0 &&
    selected.every((family) => families.includes(family)) &&
    families.every((family) => selected.includes(family))
  );
}

/** A tag of a value and perhaps a relay where more is to be found. */
function isReference(tag: string[], isValue: (text: string) => boolean): boolean {
  const [, value = "", relay] = tag;
  return (
    (tag.length === 2 || tag.length === 3) &&
    isValue(value) &&
    (relay === undefined || isCanonicalRelay(relay))
  );
}

function isSecretsKeyTag([, version, pubkey = "", ...relays]: string[]): boolean {
  return (
    version === "nip44-v2" &&
    LOWER_HEX64_PATTERN.test(pubkey) &&
    relays.length > 0 &&
    relays.every(isCanonicalRelay) &&
    unique(relays).length === relays.length
  );
}

export function isCiCoordinatorAdvertisement(event: NostrEvent): boolean {
  const secretsKeys = tagsNamed(event, "secrets-key");
  return (
    event.kind === CI_COORDINATOR_ADVERTISEMENT_KIND &&
    event.content === "" &&
    hasNoTag(event, "d") &&
    hasOneValue(event, "M") &&
    hasOneValue(event, "X") &&
    (hasNoTag(event, "B") || hasOneValue(event, "B")) &&
    secretsKeys.length <= 1 &&
    secretsKeys.every(isSecretsKeyTag) &&
    hasConsistentRunners(event) &&
    boundedExpiration(event, ADVERTISEMENT_HOLDS) !== undefined
  );
}

export function isCiRequestReadinessList(event: NostrEvent): boolean {
  const repositories = tagsNamed(event, "a");
  const people = tagsNamed(event, "p");
  const targets = [...repositories, ...people];
  return (
    event.kind === CI_REQUEST_READINESS_KIND &&
    event.content === "" &&
    hasNoTag(event, "d") &&
    repositories.every((tag) => isReference(tag, isRepoCoordinate)) &&
    people.every((tag) => isReference(tag, (pubkey) => LOWER_HEX64_PATTERN.test(pubkey))) &&
    unique(targets.map((tag) => JSON.stringify(tag))).length === targets.length &&
    boundedExpiration(event, CLAIM_HOLDS) !== undefined
  );
}

function isSecretTag(tag: string[]): boolean {
  const [, name = "", source = "", createdAt, seal] = tag;
  if (!SECRET_NAME_PATTERN.test(name)) return false;
  if (tag.length === 2) return true;
  const isSourced = LOWER_HEX64_PATTERN.test(source) && strictInteger(createdAt) !== undefined;
  return isSourced && (tag.length === 4 || (tag.length === 5 && seal === "sealed"));
}

export function isCiRepositoryStatus(event: NostrEvent): boolean {
  const identifiers = tagsNamed(event, "d");
  const states = tagsNamed(event, "s");
  return (
    event.kind === CI_REPOSITORY_STATUS_KIND &&
    event.content === "" &&
    identifiers.length === 1 &&
    Boolean(identifiers[0]?.[1]) &&
    states.length === 1 &&
    states[0]?.[1] === "acting" &&
    tagValue(event, "a") === identifiers[0]?.[1] &&
    tagsNamed(event, "secret").every(isSecretTag) &&
    hasConsistentRunners(event) &&
    boundedExpiration(event, CLAIM_HOLDS) !== undefined
  );
}

export function isCiServiceControl(event: NostrEvent): boolean {
  const [repository, anotherRepository] = tagsNamed(event, "a");
  return (
    (event.kind === CI_SERVICE_REQUEST_KIND || event.kind === CI_SERVICE_CONTROL_KIND) &&
    event.content === "" &&
    repository !== undefined &&
    anotherRepository === undefined &&
    isReference(repository, isRepoCoordinate) &&
    hasOneValue(event, "p") &&
    LOWER_HEX64_PATTERN.test(tagValue(event, "p") ?? "") &&
    hasNoTag(event, "d") &&
    hasNoTag(event, "expiration")
  );
}

export function isCiProviderAdvertisement(event: NostrEvent): boolean {
  return (
    event.kind === CI_PROVIDER_ADVERTISEMENT_KIND &&
    event.content === "" &&
    runnerValues(event, "W").length > 0 &&
    runnerValues(event, "R").length > 0 &&
    boundedExpiration(event, Number.POSITIVE_INFINITY) !== undefined
  );
}

abstract class CiServiceRecord {
  readonly event: NostrEvent;

  constructor(event: NostrEvent, isValid: boolean, name: string) {
    if (!isValid) throw new Error(`Invalid CI ${name}`);
    this.event = event;
  }

  get pubkey(): string {
    return this.event.pubkey;
  }
  protected oneOf<Value extends string>(values: readonly Value[], name: string): Value | undefined {
    return values.find((value) => value === tagValue(this.event, name));
  }
}

abstract class ExpiringRecord extends CiServiceRecord {
  readonly expiration: number = strictInteger(tagValue(this.event, "expiration")) ?? 0;

  get isLive(): boolean {
    return this.expiration > unixNow();
  }
}

const ADMISSION_POLICIES = ["operator-selected", "maintainer-request", "open"] as const;
const EXECUTION_POLICIES = ["automatic", "request-required"] as const;
const BILLING_POLICIES = ["not-required", "out-of-band"] as const;

type CiCoordinatorPolicy =
  | (typeof ADMISSION_POLICIES)[number]
  | (typeof EXECUTION_POLICIES)[number]
  | (typeof BILLING_POLICIES)[number];

/** What a policy is called on screen, for example "maintainer request". */
export function formatCoordinatorPolicy(policy: CiCoordinatorPolicy | undefined): string {
  return policy?.replaceAll("-", " ") ?? "Not advertised";
}

/** To whom and where maintainers send encrypted secrets. */
interface CiSecretsRecipient {
  readonly pubkey: string;
  readonly relays: readonly string[];
}

/** What a coordinator can do; it says so anew every few minutes. */
export class CiCoordinatorAdvertisement extends ExpiringRecord {
  readonly runnerFamilies: readonly string[] = runnerValues(this.event, "W");
  readonly runnerSelectors: readonly string[] = runnerValues(this.event, "R");
  readonly secretsRecipient: CiSecretsRecipient | undefined = readSecretsRecipient(this.event);

  constructor(event: NostrEvent) {
    super(event, isCiCoordinatorAdvertisement(event), "coordinator advertisement");
  }

  /** Whom it works for. */
  get admissionPolicy(): (typeof ADMISSION_POLICIES)[number] | undefined {
    return this.oneOf(ADMISSION_POLICIES, "M");
  }
  /** What makes it run. */
  get executionPolicy(): (typeof EXECUTION_POLICIES)[number] | undefined {
    return this.oneOf(EXECUTION_POLICIES, "X");
  }
  get billingPolicy(): (typeof BILLING_POLICIES)[number] | undefined {
    return this.oneOf(BILLING_POLICIES, "B");
  }
  get software(): string | undefined {
    return tagValue(this.event, "software");
  }
  get version(): string | undefined {
    return tagsNamed(this.event, "software")[0]?.[2];
  }
}

function readSecretsRecipient(event: NostrEvent): CiSecretsRecipient | undefined {
  const [, , pubkey, ...relays] = tagsNamed(event, "secrets-key")[0] ?? [];
  return pubkey ? { pubkey, relays } : undefined;
}

/** The repositories that a coordinator would serve once a maintainer asks. */
export class CiRequestReadinessList extends ExpiringRecord {
  readonly repositoryCoordinates: readonly RepoCoordinate[] = repositoriesOf(this.event);
  /** Each stands for all repositories of that person. */
  readonly repositoryPubkeys: readonly string[] = tagValues(this.event, "p");

  constructor(event: NostrEvent) {
    super(event, isCiRequestReadinessList(event), "request-readiness list");
  }

  supportsRepository(coordinates: readonly RepoCoordinate[], pubkeys: readonly string[]): boolean {
    return (
      this.repositoryCoordinates.some((coordinate) => coordinates.includes(coordinate)) ||
      this.repositoryPubkeys.some((pubkey) => pubkeys.includes(pubkey))
    );
  }
}

/** A secret that a coordinator holds for a repository; its value is never published. */
export interface CiHeldSecret {
  readonly name: string;
  /** Who sent it; unknown for those that the operator put there. */
  readonly sourcePubkey?: string;
  readonly createdAt?: number;
  readonly sealed: boolean;
}

/** A coordinator's claim that it is acting for a repository. */
export class CiRepositoryStatus extends ExpiringRecord {
  /** The copies of the repository that it knows; the selected one comes first. */
  readonly repositoryCoordinates: readonly RepoCoordinate[] = repositoriesOf(this.event);
  readonly runnerFamilies: readonly string[] = runnerValues(this.event, "W");
  readonly runnerSelectors: readonly string[] = runnerValues(this.event, "R");
  readonly workflowPaths: readonly string[] = unique(tagValues(this.event, "workflow-path"));
  readonly secrets: readonly CiHeldSecret[] = tagsNamed(this.event, "secret").map(readHeldSecret);

  constructor(event: NostrEvent) {
    super(event, isCiRepositoryStatus(event), "repository status");
  }

  get selectedCoordinate(): RepoCoordinate | undefined {
    return toRepoCoordinate(tagValue(this.event, "d"));
  }
  matchesRepository(coordinates: readonly RepoCoordinate[]): boolean {
    return this.repositoryCoordinates.some((coordinate) => coordinates.includes(coordinate));
  }
}

function readHeldSecret([, name = "", sourcePubkey, createdAt, seal]: string[]): CiHeldSecret {
  if (!sourcePubkey) return { name, sealed: false };
  return { name, sourcePubkey, createdAt: strictInteger(createdAt), sealed: seal === "sealed" };
}

/** A maintainer asks a coordinator to serve a repository, or to stop. The newest one holds. */
export class CiServiceControl extends CiServiceRecord {
  constructor(event: NostrEvent) {
    super(event, isCiServiceControl(event), "service control");
  }

  get coordinatorPubkey(): string {
    return tagValue(this.event, "p") ?? "";
  }
  get repositoryCoordinate(): RepoCoordinate | undefined {
    return toRepoCoordinate(tagValue(this.event, "a"));
  }
  get isRequest(): boolean {
    return this.event.kind === CI_SERVICE_REQUEST_KIND;
  }
}

/** What a provider's runners can do. */
export class CiProviderAdvertisement extends ExpiringRecord {
  readonly runnerFamilies: readonly string[] = runnerValues(this.event, "W");
  readonly runnerSelectors: readonly string[] = runnerValues(this.event, "R");

  constructor(event: NostrEvent) {
    super(event, isCiProviderAdvertisement(event), "provider advertisement");
  }
}

export const readCoordinatorAdvertisements = recordReader(
  isCiCoordinatorAdvertisement,
  CiCoordinatorAdvertisement,
);
export const readRequestReadinessLists = recordReader(isCiRequestReadinessList, CiRequestReadinessList);
export const readRepositoryStatuses = recordReader(isCiRepositoryStatus, CiRepositoryStatus);
export const readServiceControls = recordReader(isCiServiceControl, CiServiceControl);
export const readProviderAdvertisements = recordReader(isCiProviderAdvertisement, CiProviderAdvertisement);
