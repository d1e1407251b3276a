import type { Host } from "./host";
import { Relay } from "./relay";

/** Everything outside the client: hosts by name. A journey gets one of its own. */
export class World {
  readonly hosts = new Map<string, Host>();

  add<T extends Host>(name: string, host: T): T {
    this.hosts.set(name, host);
    return host;
  }

  /** The relay of that name ("relay.example" or "wss://relay.example/"), made when first asked for. */
  relay(address: string): Relay {
    const name = address.includes("://") ? new URL(address).hostname : address;
    const host = this.hosts.get(name);
    if (host instanceof Relay) return host;
    if (host) throw new Error(`${name} is no relay`);
    return this.add(name, new Relay(name));
  }

  get relays(): Relay[] {
    return [...this.hosts.values()].filter((host) => host instanceof Relay);
  }
}
