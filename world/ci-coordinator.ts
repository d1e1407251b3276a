import type { IncomingMessage, ServerResponse } from "node:http";
import { setTimeout as sleep } from "node:timers/promises";
import { decrypt, getConversationKey } from "nostr-tools/nip44";
import type { NostrEvent } from "nostr-tools/pure";
import {
  CI_COORDINATOR_ADVERTISEMENT_KIND,
  CI_JOB_RESULT_KIND,
  CI_PROVIDER_ADVERTISEMENT_KIND,
  CI_REPOSITORY_STATUS_KIND,
  CI_REQUEST_KIND,
  CI_REQUEST_READINESS_KIND,
  CI_RUN_KIND,
  CI_SECRET_UPDATE_KIND,
  CI_SERVICE_CONTROL_KIND,
  CI_SERVICE_REQUEST_KIND,
  CI_WORKFLOW_RESULT_KIND,
  PROFILE_KIND,
  RELAY_LIST_KIND,
  REPO_ANNOUNCEMENT_KIND,
} from "../src/events/event-kinds";
import { NameServer } from "./name-server";
import { type Person, person } from "./people";
import { Relay } from "./relay";
import type { World } from "./world";

/** Who decides what runs, and who runs it. The third key reads secrets, and nothing else. */
export const ciCoordinator = person("windrow");
export const ciProvider = person("windrow runner");
const secretsRecipient = person("windrow secrets");

const runnerTags = [
  ["W", "linux"],
  ["R", "linux:x64"],
  ["R", "linux:arm64"],
];
const workflow = ".github/workflows/ci.yml";
/** What a run takes over from the event that asked for it. */
const subjectTags = new Set("a c w r E K P e k".split(" "));

const now = () => Math.floor(Date.now() / 1000);

interface HeldSecret {
  /** None once it was removed: an older update can't bring it back. */
  value?: string;
  author: string;
  createdAt: number;
}

interface SecretPayload {
  author: string;
  created_at: number;
  set: Record<string, string>;
  remove: string[];
}

/** The relay that the coordinator keeps for itself; its domain says whose it is. */
class OwnRelay extends Relay {
  private readonly names = new NameServer(new Map([["_", ciCoordinator.pubkey]]));

  constructor(name: string) {
    super(name);
    Object.assign(this.conduct.information, { pubkey: ciCoordinator.pubkey, supported_grasps: ["GRASP-01"] });
  }

  override request(request: IncomingMessage, response: ServerResponse): void {
    if (request.url?.startsWith("/.well-known/nostr.json")) this.names.request(request, response);
    else super.request(request, response);
  }
}

/**
 * A CI service. It watches a repository from when a maintainer asks for it, runs workflows when asked, and keeps the
 * secrets it is sent.
 */
export class CiCoordinator {
  /** Milliseconds that each step of a run takes. */
  pace = 1500;
  conclusion: "success" | "failure" = "success";
  /** While true, it keeps what it is sent to itself. */
  isSilent = false;
  /** The secret updates it could read, as they were before they were encrypted. */
  readonly secretUpdates: string[] = [];
  readonly relay: Relay;
  /** Takes nothing but secrets. */
  readonly secretInbox: Relay;
  private readonly relayUrl: string;
  private readonly secretInboxUrl: string;
  /** The secrets of each repository that it watches, by its coordinate and their names. */
  private readonly watched = new Map<string, Map<string, HeldSecret>>();
  private readonly seen = new Set<string>();
  /** When each of its replaceable events was last written, by kind and "d" tag. */
  private readonly writtenAt = new Map<string, number>();

  constructor(private readonly world: World) {
    const webSocketUrl = (name: string) => world.origin(name).replace(/^http/, "ws");
    this.relayUrl = webSocketUrl("windrow");
    this.secretInboxUrl = webSocketUrl("windrow-secrets");
    this.relay = world.add(this.relayUrl, new OwnRelay(new URL(this.relayUrl).hostname));
    this.secretInbox = world.relay(this.secretInboxUrl);
    this.relay.listeners.add(this.hear);
    this.secretInbox.listeners.add(this.hear);
  }

  /** Introduces itself, and says which repositories it would watch. */
  open(readyFor: readonly string[]): void {
    const { services } = this.world;
    const isReachableByName = this.relayUrl.startsWith("wss:"); // names are looked up over TLS only
    const profile = {
      name: "windrow",
      display_name: "Windrow CI",
      about: "Runs workflows for small repositories.",
      ...(isReachableByName && { nip05: `_@${this.relay.name}` }),
    };
    this.publish(services.DEFAULT_LOOKUP_RELAYS, ciCoordinator, PROFILE_KIND, [], JSON.stringify(profile));
    this.publish(services.DEFAULT_LOOKUP_RELAYS, ciCoordinator, RELAY_LIST_KIND, [["r", this.relayUrl]]);
    const runner = JSON.stringify({ name: "windrow-runner", display_name: "Windrow runner" });
    this.publish(services.DEFAULT_LOOKUP_RELAYS, ciProvider, PROFILE_KIND, [], runner);
    this.advertise();
    this.publish(this.indexRelays, ciCoordinator, CI_REQUEST_READINESS_KIND, [
      ...readyFor.map((coordinate) => ["a", coordinate]),
      this.expiresIn(86_000),
    ]);
  }

  /** Says that it is there, for so many seconds. */
  advertise(seconds = 1800): void {
    this.publish(this.indexRelays, ciCoordinator, CI_COORDINATOR_ADVERTISEMENT_KIND, [
      ["M", "maintainer-request"],
      ["X", "request-required"],
      ["B", "not-required"],
      ["software", "windrow", "0.9.2"],
      ...runnerTags,
      ["secrets-key", "nip44-v2", secretsRecipient.pubkey, this.secretInboxUrl],
      this.expiresIn(seconds),
    ]);
    this.publish(this.indexRelays, ciProvider, CI_PROVIDER_ADVERTISEMENT_KIND, [
      ...runnerTags,
      this.expiresIn(seconds),
    ]);
  }

  private get indexRelays(): string[] {
    return [...this.world.services.DEFAULT_GIT_INDEX_RELAYS, this.relayUrl];
  }

  private expiresIn(seconds: number): string[] {
    return ["expiration", String(now() + seconds)];
  }

  private publish(
    relays: readonly string[],
    author: Person,
    kind: number,
    tags: string[][],
    content = "",
  ): NostrEvent {
    // Of most of these, relays keep only the latest.
    const address = `${kind} ${tags.find(([name]) => name === "d")?.[1]}`;
    const created_at = Math.max(now(), (this.writtenAt.get(address) ?? 0) + 1);
    this.writtenAt.set(address, created_at);
    const event = author.sign({ kind, tags, content, created_at });
    for (const relay of new Set(relays)) this.world.relay(relay).publish(event);
    return event;
  }

  /** Its own relay, and those that the announcement of the repository names. */
  private relaysOf(coordinate: string): string[] {
    const [, pubkey = "", identifier = ""] = coordinate.split(":");
    const filter = { kinds: [REPO_ANNOUNCEMENT_KIND], authors: [pubkey], "#d": [identifier] };
    const announcements = this.world.services.DEFAULT_GIT_INDEX_RELAYS.flatMap((relay) =>
      this.world.relay(relay).stored.query([filter]),
    );
    const named = announcements[0]?.tags.find(([name]) => name === "relays")?.slice(1) ?? [];
    return [this.relayUrl, ...named];
  }

  private readonly hear = (event: NostrEvent): void => {
    const isForThis = event.tags.some(([name, value]) => name === "p" && value === ciCoordinator.pubkey);
    if (!isForThis || this.seen.has(event.id)) return;
    this.seen.add(event.id);
    const coordinate = event.tags.find(([name]) => name === "a")?.[1] ?? "";
    if (event.kind === CI_SERVICE_REQUEST_KIND) this.watch(coordinate);
    else if (event.kind === CI_SERVICE_CONTROL_KIND) this.leave(coordinate);
    else if (event.kind === CI_REQUEST_KIND) void this.run(event, coordinate);
    else if (event.kind === CI_SECRET_UPDATE_KIND) this.keepSecrets(event, coordinate);
  };

  /** Begins to watch the repository, as when a maintainer asks for it. */
  watch(coordinate: string): void {
    if (!this.watched.has(coordinate)) this.watched.set(coordinate, new Map());
    this.report(coordinate);
  }

  private leave(coordinate: string): void {
    this.watched.delete(coordinate);
    this.publish(this.relaysOf(coordinate), ciCoordinator, CI_REPOSITORY_STATUS_KIND, [
      ["d", coordinate],
      ["a", coordinate],
      ["s", "stopped"],
    ]);
  }

  /** Tells what it does for the repository, and the names of the secrets it holds. */
  report(coordinate: string): void {
    const secrets = [...(this.watched.get(coordinate) ?? [])].filter(([, { value }]) => value !== undefined);
    this.publish(this.relaysOf(coordinate), ciCoordinator, CI_REPOSITORY_STATUS_KIND, [
      ["d", coordinate],
      ["a", coordinate],
      ["s", "acting"],
      ...runnerTags,
      ["workflow-path", workflow],
      ...secrets.map(([name, { author, createdAt }]) => ["secret", name, author, String(createdAt)]),
      this.expiresIn(86_000),
    ]);
  }

  private keepSecrets(event: NostrEvent, target: string): void {
    // Each maintainer names the repository by a coordinate of their own.
    const nameOf = (coordinate: string) => coordinate.split(":").slice(2).join(":");
    const coordinate =
      [...this.watched.keys()].find((watched) => nameOf(watched) === nameOf(target)) ?? target;
    const sender = event.tags.find(([name]) => name === "sender")?.[1] ?? "";
    const text = decrypt(event.content, getConversationKey(secretsRecipient.secretKey, sender));
    this.secretUpdates.push(text);
    const { author, created_at: createdAt, set, remove }: SecretPayload = JSON.parse(text);
    const held = this.watched.get(coordinate);
    if (!held || author !== event.pubkey || createdAt !== event.created_at) return;
    const changes = [...Object.entries(set), ...remove.map((name) => [name, undefined] as const)];
    for (const [name, value] of changes)
      if ((held.get(name)?.createdAt ?? 0) <= createdAt) held.set(name, { value, author, createdAt });
    if (!this.isSilent) this.report(coordinate);
  }

  private async run(request: NostrEvent, coordinate: string): Promise<void> {
    const relays = this.relaysOf(coordinate);
    const id = request.id.slice(0, 16);
    const queuedAt = String(now());
    const subject = request.tags.filter(([name = ""]) => subjectTags.has(name));
    const trigger = ["q", request.id, this.relayUrl, request.pubkey, "manual-trigger"];
    const about = [...subject, ["o", "manual"], ["queued_at", queuedAt], trigger];
    const progress = (...tags: string[][]) =>
      this.publish(relays, ciCoordinator, CI_RUN_KIND, [["d", id], ...about, ...tags, this.expiresIn(3600)]);
    progress(["status", "queued"]);
    await sleep(this.pace);
    const startedAt = ["started_at", String(now())];
    progress(["status", "in_progress"], startedAt, ["in-progress", "test"]);
    await sleep(this.pace);
    const outcome = [["r", id], ["conclusion", this.conclusion], startedAt];
    const log = this.conclusion === "success" ? "42 tests passed\n" : "41 tests passed, 1 failed\n";
    const job = this.publish(
      relays,
      ciProvider,
      CI_JOB_RESULT_KIND,
      [...subject, ["job", "test"], ["name", "Test"], ["queued_at", queuedAt], ...outcome],
      log,
    );
    this.publish(relays, ciCoordinator, CI_WORKFLOW_RESULT_KIND, [
      ...about,
      ...outcome,
      ["q", job.id, this.relayUrl, ciProvider.pubkey, "test"],
    ]);
  }
}
