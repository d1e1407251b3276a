// Stands in for src/device/built-in-services.ts when the client is served with `--mode world`: the same hosts by
// role, each played on this machine.

import type { ElectrumxServer } from "../src/device/built-in-services";

/** Vite hands its variables to pages here; in Node they stand in the environment. */
const { VITE_WORLD_PORT: port } = import.meta.env ?? process.env;

const host = (name: string) => `${name}.localhost:${port}`;
const relay = (name: string) => `ws://${host(name)}`;
const web = (name: string) => `http://${host(name)}`;

/**
 * Several roles share a relay: what is published to "harbour" here is also there for the account
 * and Nostr Connect lists below.
 */
export const DEFAULT_EXTRA_RELAYS: readonly string[] = [relay("harbour"), relay("meadow")];
export const DEFAULT_LOOKUP_RELAYS: readonly string[] = [relay("directory")];
export const DEFAULT_GIT_INDEX_RELAYS: readonly string[] = [relay("index")];
export const DEFAULT_NOSTR_CONNECT_RELAYS: readonly string[] = [relay("harbour")];
export const ACCOUNT_BOOTSTRAP_RELAYS: readonly string[] = [relay("harbour"), relay("meadow")];
/**
 * The same relay as for lookups, so profiles published there are within reach of searches, too.
 */
export const SEARCH_RELAYS: readonly string[] = [relay("directory")];
export const MENTION_SEARCH_RELAY: string = relay("directory");
export const ZAPSTORE_RELAY: string = relay("apps");
export const DEFAULT_WALLET_AUTH_RELAY: string = relay("wallet");

export const DEFAULT_GRASP_SERVERS: readonly string[] = [web("grasp-one"), web("grasp-two")];
export const DEFAULT_BLOSSOM_SERVERS: readonly string[] = [web("media-one"), web("media-two")];
export const CORS_PROXY_URL: string = web("cors");
/**
 * A bare name without the port, as `URL.hostname` gives it; `URL.host` would include the port.
 */
export const ALWAYS_PROXIED_HOSTS: ReadonlySet<string> = new Set(["closed-git.localhost"]);
/**
 * Names under "example" are reserved and lead nowhere, so this address is not one of the hosts on
 * this machine.
 */
export const BUZZ_SOFTWARE_URL = "https://buzz.example/source";

/**
 * Nobody plays this role, so the list is empty.
 */
export const DEFAULT_ELECTRUMX_SERVERS: readonly ElectrumxServer[] = [];

export const PRODUCT_WEB_URL: string = web("brambleport");
/**
 * Holds the host of `PRODUCT_WEB_URL` without its port; a new name there must be repeated here.
 */
export const IN_APP_HOSTS: ReadonlySet<string> = new Set(["localhost", "brambleport.localhost"]);
export const DOCUMENTATION_SITE_URL: string = web("docs");
export const EVENT_VIEWER_URL: string = web("events");
/**
 * This and the other explanatory links go to the one documentation host, so none needs a host of
 * its own.
 */
export const GRASP_INTRODUCTION_URL: string = web("docs");
export const HASHTREE_PROJECT_URL: string = web("docs");
export const HASHTREE_GIT_VIEWER_URL: string = web("docs");
export const NIP34_URL: string = web("docs");
export const MAKERS = "npub1lz6avxrhh2ny5hth8pp30qz98jv805qule8458a0mvy7lpv2wjwstpudvf";
