/*
 * Composes a whole social world of signed events, git repositories and media files, then loads it
 * into a running world. Control enters at addSample, which asks compose for the sample, or reuses
 * the one already made for the same services object. The Composer gathers results in three shared
 * collections: events by relay address, repositories and files. People come first, then the
 * repositories, built side by side; the favourites must come last, because they read the finished
 * list of repositories. Composing publishes no event over the network: addSample afterwards puts
 * the collected data into the world's relays, media servers and git hosts.
 */
import { createHash } from "node:crypto";
import { encrypt, getConversationKey } from "nostr-tools/nip44";
import type { NostrEvent } from "nostr-tools/pure";
import { repoCoordinate } from "../../src/events/coordinates";
import {
  BLOSSOM_SERVER_LIST_KIND,
  CI_SERVICE_REQUEST_KIND,
  FOLLOW_LIST_KIND,
  FOLLOWED_REPOSITORIES_KIND,
  GRASP_SERVER_LIST_KIND,
  PINNED_REPOSITORIES_KIND,
  PRIVATE_GIT_RELAY_LIST_KIND,
  PROFILE_KIND,
  RELAY_LIST_KIND,
  REPO_ANNOUNCEMENT_KIND,
  REPO_STATE_KIND,
} from "../../src/events/event-kinds";
import { graspCloneUrl, graspServiceWsUrl } from "../../src/lib/grasp-service-address";
import { ciCoordinator } from "../ci-coordinator";
import { git } from "../git";
import { GitHost } from "../git-host";
import { GraspServer } from "../grasp-server";
import { type Person, person } from "../people";
import type { BuiltInServices, World } from "../world";
import { ciRunEvents, FULL_LOG, FULL_LOG_PATH } from "./ci-runs";
import { inhabitants } from "./inhabitants";
import { type RepositoryPlan, repositoryPlans } from "./repositories";
import { type StoredFile, softwareEvents } from "./software";
import { likeEvent, topicEvents, zapReceipt } from "./topic-events";

interface SampleRepository {
  plan: RepositoryPlan;
  folder: string;
  /**
   * Signed by the lead; a GraspServer is offered it together with the folder.
   */
  state: NostrEvent;
  /** Of all its maintainers. */
  cloneUrls: string[];
}

/** All that was ever published, for one set of addresses. */
interface Sample {
  /**
   * Keyed by relay address. An event sent to several relays stands under each of them.
   */
  events: Map<string, NostrEvent[]>;
  repositories: SampleRepository[];
  /** On every media server. */
  files: StoredFile[];
}

/**
 * In seconds, the unit of created_at.
 */
const day = 86_400;

const leadCoordinate = ({ lead, id }: RepositoryPlan) => repoCoordinate(person(lead).pubkey, id);

/** Where every client looks, and sends what people say about themselves. */
const commonRelays = ({ services }: World) => [...services.DEFAULT_EXTRA_RELAYS.slice(0, 2)];

/** The relays of somebody in the sample: one of their own, and one that few others have. None of anybody else. */
export function homesOf(world: World, pubkey: string): string[] {
  // For a stranger this is -1, so the name below is undefined and the list of homes stays empty.
  const place = inhabitants.findIndex(({ person: self }) => self.pubkey === pubkey);
  const name = inhabitants[place]?.person.name;
  if (!name) return [];
  // Replaces just the leading "http", so "https" turns into "wss".
  const relay = (host: string) => world.origin(host).replace(/^http/, "ws");
  // Four clubs are shared out in turn: place 5 gives 5 % 4 = 1, hence club-2.
  return [relay(`${name}-relay`), relay(`club-${1 + (place % 4)}`)];
}

async function refTags(folder: string): Promise<string[][]> {
  // The last field is filled for annotated tags alone, with the object that the tag points to.
  const format = "%(refname) %(objectname) %(*objectname)";
  const refs = await git(folder, ["for-each-ref", `--format=${format}`, "refs/heads", "refs/tags"]);
  return refs.split("\n").flatMap((line) => {
    const [name = "", id = "", commit] = line.split(" ");
    // An annotated v1.0 becomes two entries, refs/tags/v1.0 with the tag object and
    // refs/tags/v1.0^{} with its commit. A branch has no third field and gives one entry.
    return commit
      ? [
          [name, id],
          [`${name}^{}`, commit],
        ]
      : [[name, id]];
  });
}

/**
 * Its public fields have the shape of a Sample, so compose can return the instance itself once the
 * steps have run.
 */
class Composer {
  readonly events = new Map<string, NostrEvent[]>();
  readonly repositories: SampleRepository[] = [];
  readonly files: StoredFile[] = [];
  /** The last midnight, so that a day's links stay good through restarts. */
  readonly now = Math.floor(Date.now() / 1000 / day) * day;
  private readonly services: BuiltInServices;
  private readonly privateServer: string;

  constructor(private readonly world: World) {
    this.services = world.services;
    this.privateServer = world.origin("members-only");
  }

  /**
   * An arrow function, because addRepository hands it to softwareEvents as a bare function and it
   * must keep its `this`.
   */
  private readonly storeFile = (file: StoredFile) => {
    this.files.push(file);
    const sha256 = createHash("sha256").update(file.bytes).digest("hex");
    // The address follows from the content's hash, so events can link to a file before a server
    // has it. addSample stores the bytes later.
    return { url: `${new URL(this.services.DEFAULT_BLOSSOM_SERVERS[0] ?? "").origin}/${sha256}`, sha256 };
  };

  private publish(relays: readonly string[], events: readonly NostrEvent[]): void {
    // The set keeps an event from being listed twice when a relay is named twice in one call.
    // Nothing removes repeats between calls.
    for (const relay of new Set(relays)) {
      const known = this.events.get(relay) ?? [];
      known.push(...events);
      this.events.set(relay, known);
    }
  }

  /** As the client does it: to the repository, to the author's relays, and to those of whom it concerns. */
  private send(repositoryRelays: readonly string[], events: readonly NostrEvent[]): void {
    // One event at a time, since the relays depend on whom each event tags.
    for (const event of events) {
      // Matches "p" and "P" alike: comments name the author of the thread's root in the upper-case
      // tag.
      const concerned = event.tags.flatMap(([name, value = ""]) => (/^p$/i.test(name ?? "") ? value : []));
      const homes = [event.pubkey, ...concerned].flatMap((pubkey) => homesOf(this.world, pubkey));
      this.publish([...repositoryRelays, ...homes], [event]);
    }
  }

  addPeople(): void {
    const { services, world } = this;
    const common = commonRelays(world);
    const everyone = inhabitants.map((one) => one.person);
    const isReachableByName = world.origin("people").startsWith("https:"); // names are looked up over TLS only
    inhabitants.forEach(({ person: self, fullName, about, picture }, i) => {
      const [media] = world.blossomServers;
      const profile = {
        name: self.name,
        display_name: fullName,
        about,
        picture: media?.store(Buffer.from(picture), "image/svg+xml"),
        ...world.lightning.addressOf(self.name),
        ...(isReachableByName && { nip05: `${self.name}@${new URL(world.origin("people")).hostname}` }),
      };
      // Leaves out the person and about a third of the others: person 1 does not follow 2, 5 or 8.
      const follows = everyone.filter((_, j) => j !== i && (i + j) % 3 !== 0);
      const homes = homesOf(world, self.pubkey);
      const relays = [...common, ...homes];
      // The 977 seconds per place keep people from publishing at the same instant. For person 2,
      // 30 days ago means 1954 seconds earlier than that midnight.
      const since = (daysAgo: number) => this.now - daysAgo * day - i * 977;
      this.publish(
        [...relays, ...services.DEFAULT_LOOKUP_RELAYS, ...services.SEARCH_RELAYS],
        [
          self.sign({ kind: PROFILE_KIND, created_at: since(200), content: JSON.stringify(profile) }),
          self.sign({ kind: RELAY_LIST_KIND, created_at: since(200), tags: homes.map((url) => ["r", url]) }),
          self.sign({
            kind: FOLLOW_LIST_KIND,
            created_at: since(30),
            tags: follows.map(({ pubkey }) => ["p", pubkey]),
          }),
          self.sign({
            kind: BLOSSOM_SERVER_LIST_KIND,
            created_at: since(190),
            tags: services.DEFAULT_BLOSSOM_SERVERS.map((url) => ["server", url]),
          }),
        ],
      );
      const graspList = self.sign({
        kind: GRASP_SERVER_LIST_KIND,
        created_at: since(180),
        tags: services.DEFAULT_GRASP_SERVERS.map((address) => ["g", graspServiceWsUrl(address)]),
      });
      // The index relays get this list but not the profile, which went to the lookup and search
      // relays instead.
      this.publish([...relays, ...services.DEFAULT_GIT_INDEX_RELAYS], [graspList]);
    });
    for (const member of everyone.filter(({ pubkey }) => world.members.has(pubkey))) {
      const list = JSON.stringify([["g", graspServiceWsUrl(this.privateServer)]]);
      // The key is made from the member's own secret and public key, so the list can be read with
      // that member's secret key. The server's address stands in no tag.
      const content = encrypt(list, getConversationKey(member.secretKey, member.pubkey));
      const event = member.sign({
        kind: PRIVATE_GIT_RELAY_LIST_KIND,
        created_at: this.now - 88 * day,
        content,
      });
      this.publish([...common, ...homesOf(world, member.pubkey)], [event]);
    }
  }

  /** The lead keeps a repository on two servers, everybody else a copy on one. */
  private hostsOf(plan: RepositoryPlan, owner: Person): { cloneUrls: string[]; relays: string[] } {
    const all = this.services.DEFAULT_GRASP_SERVERS;
    // Is -1 for the lead, which works as long as a plan does not repeat its lead among maintainers
    // or moderators.
    const rank = [...plan.maintainers, ...plan.moderators].indexOf(owner.name);
    // The others take turns and wrap around: with three servers, ranks 0, 1, 2 and 3 get the
    // first, second, third and first.
    const publicServers = rank < 0 ? all.slice(0, 2) : all.slice(rank % all.length).slice(0, 1);
    const servers = plan.hosting === "private" ? [this.privateServer] : publicServers;
    const cloneUrls = servers.map((server) => graspCloneUrl(server, owner.npub, plan.id));
    // The plain git host adds a clone address but no relay, because the relays below are derived
    // from the servers alone.
    if (plan.hosting === "grasp and git" && rank < 0) {
      cloneUrls.push(`${this.world.origin("git")}/${owner.name}/${plan.id}.git`);
    }
    return { cloneUrls, relays: servers.map(graspServiceWsUrl) };
  }

  async addRepository(plan: RepositoryPlan): Promise<void> {
    const folder = await plan.build(this.now);
    // A plan that builds nothing is left out entirely: it gets no events and no place in the list
    // of repositories.
    if (!folder) return;
    const lead = person(plan.lead);
    const maintainers = [lead, ...plan.maintainers.map(person)];
    const moderators = plan.moderators.map(person);
    const announcedAt = this.now - plan.announced * day;
    // rev-list prints newest first, so with several root commits the last line is the oldest one.
    const rootCommit = (await git(folder, ["rev-list", "--max-parents=0", "main"])).split("\n").at(-1) ?? "";
    const { relays: leadRelays, cloneUrls } = this.hostsOf(plan, lead);
    // The lead stays first here, which later makes announcements[0] the lead's own.
    const hosts = [...maintainers, ...moderators].map((owner) => ({ owner, ...this.hostsOf(plan, owner) }));
    const relays = hosts.flatMap((host) => host.relays);
    const isPrivate = plan.hosting === "private";
    const repositoryRelays = isPrivate
      ? relays
      : [...relays, ...commonRelays(this.world), ...this.services.DEFAULT_GIT_INDEX_RELAYS];
    // Events of a private repository stay on its own relays: neither `places` nor the homes of the
    // people they tag are used. Public events go to the repository's servers unless a wider list
    // is given.
    const send = (events: readonly NostrEvent[], places = relays) =>
      isPrivate ? this.publish(relays, events) : this.send(places, events);

    // Dates the roles before the announcements. With `announced` at 100, the lead joins 100 days
    // ago, the next maintainer 99, the moderators 91, and the first announcement follows 90 days
    // ago.
    const roles = [
      ...maintainers.map((one, i) => [i === 0 ? "M" : "m", one.pubkey, String(announcedAt + i * day)]),
      ...moderators.map((one) => ["o", one.pubkey, String(announcedAt + 9 * day)]),
      ["maintainers", ...maintainers.map((one) => one.pubkey)],
    ];
    // Everybody announces their own copy with its own addresses, an hour apart, but with the same
    // roles.
    const announcements = hosts.map((host, i) =>
      host.owner.sign({
        kind: REPO_ANNOUNCEMENT_KIND,
        created_at: announcedAt + 10 * day + i * 3600,
        tags: [
          ["d", plan.id],
          ["name", plan.id],
          ["description", plan.description],
          ["clone", ...host.cloneUrls],
          ["relays", ...host.relays],
          ["r", rootCommit, "euc"],
          ...plan.topics.map((topic) => ["t", topic]),
          ...roles,
          ...(isPrivate ? [["private", "true"]] : []),
          ["alt", `git repository: ${plan.id}`],
        ],
      }),
    );
    const lastCommit = Number(await git(folder, ["log", "-1", "--format=%ct", "--branches"]));
    // One second after the newest commit on any branch, or after announcedAt if that is later, so
    // the state does not predate the commits it lists.
    const state = lead.sign({
      kind: REPO_STATE_KIND,
      created_at: Math.max(lastCommit, announcedAt) + 1,
      tags: [["d", plan.id], ...(await refTags(folder)), ["HEAD", "ref: refs/heads/main"]],
    });
    send([...announcements, state], repositoryRelays);
    // Holds everybody's clone addresses, while `setting` below gets only the lead's.
    this.repositories.push({ plan, folder, state, cloneUrls: hosts.flatMap((host) => host.cloneUrls) });

    const coordinates = maintainers.map((one) => repoCoordinate(one.pubkey, plan.id));
    const items: NostrEvent[] = [];
    if (plan.usesCi) {
      const tags = [
        ["a", coordinates[0] ?? ""],
        ["p", ciCoordinator.pubkey],
      ];
      const created_at = announcedAt + 20 * day;
      items.push(lead.sign({ kind: CI_SERVICE_REQUEST_KIND, created_at, tags }));
      // Must run before the topics are added: `items` holds just the request now, and this wider
      // list of relays is not meant for the discussion.
      send(items, repositoryRelays);
    }
    const setting = { now: this.now, folder, rootCommit, cloneUrls, coordinates, relay: leadRelays[0] ?? "" };
    // Handled one after another, so that `items` keeps the order of the talk.
    for (const topic of plan.talk()) {
      const events = await topicEvents(topic, setting);
      items.push(...events);
      send(events);
    }
    // Comes after the loop because the runs are made from the collected items.
    if (plan.usesCi) send(await ciRunEvents(setting, items, this.world.origin("windrow-logs")));
    send(await softwareEvents(plan.id, setting, this.storeFile));
    if (!isPrivate) this.addStarsAndZaps(plan, announcements[0], relays);
  }

  private addStarsAndZaps(
    plan: RepositoryPlan,
    announcement: NostrEvent | undefined,
    relays: string[],
  ): void {
    if (!announcement) return;
    // Picks fans by arithmetic, so the choice is the same each time; longer ids get fewer. For
    // "hedgerow", 8 letters, the limit is 6: place 1 gives 15 % 10 = 5 and is a fan, place 3 gives
    // 29 % 10 = 9 and is not.
    const fans = inhabitants.filter((_, i) => (i * 7 + plan.id.length) % 10 < 10 - plan.id.length / 2);
    const stars = fans.map((fan, i) =>
      likeEvent(fan.person.name, announcement, this.now - (i * 17 + 2) * day),
    );
    // The first three fans send 2100, 4200 and 6300 sats, one, two and three days ago.
    const zaps = fans
      .slice(0, 3)
      .map((fan, i) =>
        zapReceipt({ sender: fan.person.name, sats: 2100 * (i + 1) }, announcement, this.now - (i + 1) * day),
      );
    this.send(relays, [...stars, ...(plan.lead === "ada" ? zaps : [])]);
  }

  /** Repositories that people follow and show first. */
  addFavourites(): void {
    // Private repositories are left out, since these lists go to the common relays in plain tags.
    const coordinates = this.repositories
      .filter(({ plan }) => plan.hosting !== "private")
      .map(({ plan }) => ({
        plan,
        tag: ["a", leadCoordinate(plan)],
      }));
    for (const [i, { person: self }] of inhabitants.entries()) {
      const own = coordinates.filter(({ plan }) => [plan.lead, ...plan.maintainers].includes(self.name));
      // Depends on the position in the list, so the repositories must be sorted first. Person 1
      // follows those at 2, 5 and 8.
      const followed = coordinates.filter((_, j) => (i + j) % 3 === 0);
      const created_at = this.now - (20 + i) * day;
      this.publish(
        [...commonRelays(this.world), ...homesOf(this.world, self.pubkey)],
        [
          self.sign({ kind: PINNED_REPOSITORIES_KIND, created_at, tags: own.map(({ tag }) => tag) }),
          self.sign({ kind: FOLLOWED_REPOSITORIES_KIND, created_at, tags: followed.map(({ tag }) => tag) }),
        ],
      );
    }
  }
}

async function compose(world: World): Promise<Sample> {
  const composer = new Composer(world);
  composer.addPeople();
  await Promise.all(repositoryPlans.map((plan) => composer.addRepository(plan)));
  // Builds finish in any order; this restores the order of the plans, which addFavourites relies
  // on.
  composer.repositories.sort((a, b) => repositoryPlans.indexOf(a.plan) - repositoryPlans.indexOf(b.plan));
  composer.addFavourites();
  return composer;
}

/** Worlds with the same addresses hold the same events, which are signed only once. */
const samples = new Map<BuiltInServices, Promise<Sample>>();

/** Fills a world with people, repositories and what they said about them. */
export async function addSample(world: World): Promise<void> {
  const made = samples.get(world.services) ?? compose(world);
  // Keeps the promise and not its result, with no await since the lookup, so a second world that
  // starts meanwhile waits for the same sample.
  samples.set(world.services, made);
  const { events, repositories, files } = await made;
  for (const [relay, published] of events) world.relay(relay).stored.load(published);
  // Repeated for each world, because addPeople ran only for the world that was composed first.
  for (const { person: self, picture } of inhabitants) {
    world.names.names.set(self.name, self.pubkey);
    for (const server of world.blossomServers) server.store(Buffer.from(picture), "image/svg+xml");
  }
  // The links name one server, but the same bytes are put on all of them under the same hash.
  for (const server of world.blossomServers) {
    for (const { bytes, type } of files) server.store(bytes, type);
  }
  for (const { folder, state, cloneUrls } of repositories) {
    for (const url of cloneUrls) {
      const { hostname, pathname } = new URL(url);
      const host = world.hosts.get(hostname);
      // The path without its leading slash names the repository on the host. A plain git host gets
      // no state event, and an address whose host is of neither class is passed over.
      if (host instanceof GraspServer) await host.offer(pathname.slice(1), folder, state);
      else if (host instanceof GitHost) await host.offer(pathname.slice(1), folder);
    }
  }
  world.ciLogs.logs.set(FULL_LOG_PATH, FULL_LOG);
  const announced = repositories.filter(({ plan }) => plan.hosting !== "private").map(({ plan }) => plan);
  // The coordinator opens for every public repository but watches only those whose plan uses CI.
  world.ciCoordinator.open(announced.map(leadCoordinate));
  for (const plan of announced) if (plan.usesCi) world.ciCoordinator.watch(leadCoordinate(plan));
}
