import { mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import type * as shippedServices from "../src/device/built-in-services";
import { BlossomServer } from "./blossom-server";
import { CiCoordinator } from "./ci-coordinator";
import { CorsProxy } from "./cors-proxy";
import type { Door } from "./doors";
import { ElectrumxServer } from "./electrumx-server";
import { GitHost } from "./git-host";
import { GraspServer } from "./grasp-server";
import type { Host } from "./host";
import { LightningServer } from "./lightning-server";
import { LogHost } from "./log-host";
import { NameServer } from "./name-server";
import { type Reach, reachThrough } from "./outside-request";
import { person } from "./people";
import { Relay } from "./relay";

type Shipped = typeof shippedServices;
/** What the client's file of built-in services says, whichever file that is. */
export type BuiltInServices = {
  [Name in keyof Shipped]: Shipped[Name] extends string ? string : Shipped[Name];
};

const nameOf = (address: string) =>
  new URL(address.includes("://") ? address : `https://${address}`).hostname.toLowerCase();

/** Everything outside the client, host by host. A journey gets one of its own. */
export class World {
  readonly hosts = new Map<string, Host>();
  readonly graspServers: readonly GraspServer[];
  /** Hosts the repositories of its members, who are `members`. */
  readonly privateGraspServer: GraspServer;
  readonly members = new Set([person("ada").pubkey, person("ben").pubkey]);
  /** A git host that is no relay and takes no pushes. */
  readonly gitHost: GitHost;
  readonly blossomServers: readonly BlossomServer[];
  readonly names = new NameServer();
  /** Everybody in the sample can be paid there. */
  readonly lightning: LightningServer;
  /** What every server that the client asks for ".bit" names says. */
  readonly namecoin = new ElectrumxServer();
  readonly corsProxy: CorsProxy;
  /** Runs workflows for the repositories that ask it to. */
  readonly ciCoordinator: CiCoordinator;
  /** Keeps the full logs of its jobs. */
  readonly ciLogs: LogHost;
  private readonly reach: Reach;

  constructor(
    readonly services: BuiltInServices,
    private readonly door: Door,
    private readonly folder: string,
  ) {
    rmSync(folder, { recursive: true, force: true }); // left by a world that was killed
    mkdirSync(folder, { recursive: true });
    this.reach = reachThrough(door);
    this.graspServers = services.DEFAULT_GRASP_SERVERS.map((address) => this.addGraspServer(address));
    this.privateGraspServer = this.addGraspServer(this.origin("members-only"), this.members);
    this.gitHost = this.add(this.origin("git"), new GitHost(join(folder, "git")));
    this.blossomServers = services.DEFAULT_BLOSSOM_SERVERS.map((origin) =>
      this.add(origin, new BlossomServer(origin, this.reach)),
    );
    this.add(this.origin("people"), this.names);
    this.lightning = this.add(this.origin("pay"), new LightningServer(this.origin("pay")));
    if (services.MAKERS.includes("."))
      this.add(services.MAKERS, new NameServer(new Map([["_", person("chioma").pubkey]])));
    for (const { host } of services.DEFAULT_ELECTRUMX_SERVERS) this.add(host, this.namecoin);
    const scheme = door.kind === "tls" ? "https" : "http";
    this.corsProxy = this.add(services.CORS_PROXY_URL, new CorsProxy(scheme, this.reach));
    const relays = [
      services.DEFAULT_EXTRA_RELAYS,
      services.DEFAULT_LOOKUP_RELAYS,
      services.DEFAULT_GIT_INDEX_RELAYS,
      services.DEFAULT_NOSTR_CONNECT_RELAYS,
      services.ACCOUNT_BOOTSTRAP_RELAYS,
      services.SEARCH_RELAYS,
      [services.MENTION_SEARCH_RELAY, services.ZAPSTORE_RELAY, services.DEFAULT_WALLET_AUTH_RELAY],
    ];
    for (const address of relays.flat()) this.relay(address);
    this.ciCoordinator = new CiCoordinator(this);
    this.ciLogs = this.add(this.origin("windrow-logs"), new LogHost());
  }

  /** The web address of a host that the client doesn't know from the start, such as "git". */
  origin(name: string): string {
    return this.door.kind === "tls"
      ? `https://${name}.example`
      : `http://${name}.localhost:${this.door.port}`;
  }

  /** Lets a host answer under the name in that address. */
  add<T extends Host>(address: string, host: T): T {
    this.hosts.set(nameOf(address), host);
    return host;
  }

  private addGraspServer(address: string, members?: ReadonlySet<string>): GraspServer {
    const name = nameOf(address);
    return this.add(address, new GraspServer(name, join(this.folder, name), members));
  }

  /** The relay at that address ("wss://relay.example", or only its name), made when first asked for. */
  relay(address: string): Relay {
    const host = this.hosts.get(nameOf(address));
    if (host instanceof Relay) return host;
    if (host instanceof GraspServer) return host.relay;
    if (host) throw new Error(`${address} is no relay`);
    return this.add(address, new Relay(nameOf(address)));
  }

  get relays(): Relay[] {
    const hosts = [...this.hosts.values()];
    return hosts.flatMap((host) =>
      host instanceof Relay ? host : host instanceof GraspServer ? host.relay : [],
    );
  }

  /** Its servers may still be at work for somebody, so their folders go only with the process. */
  close(): void {
    if (endedFolders.size === 0) process.once("exit", removeEndedFolders);
    endedFolders.add(this.folder);
  }
}

const endedFolders = new Set<string>();

function removeEndedFolders(): void {
  for (const folder of endedFolders) rmSync(folder, { recursive: true, force: true });
}
