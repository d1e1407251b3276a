/**
 * Every outside host the product ships with. Names under "example" domains stand for services that a
 * deployment runs or chooses itself: set them here before deploying.
 */

// Relays for general use

/** Used when no other relay source serves for reading or publishing. */
export const DEFAULT_EXTRA_RELAYS: readonly string[] = [
  "wss://relay.damus.io",
  "wss://nos.lol",
  "wss://relay.primal.net",
  "wss://relay.snort.social",
];

/** Where people and repositories are looked up across the network. */
export const DEFAULT_LOOKUP_RELAYS: readonly string[] = [
  "wss://purplepag.es",
  "wss://user.kindpag.es",
  "wss://relay.nostr.band",
];

/** Index of repository announcements and GRASP server lists. */
export const DEFAULT_GIT_INDEX_RELAYS: readonly string[] = ["wss://index.brambleport.example"];

/** Where a remote signer and this client first meet. */
export const DEFAULT_NOSTR_CONNECT_RELAYS: readonly string[] = [
  "wss://relay.nsec.app",
  "wss://relay.damus.io",
  "wss://nos.lol",
  "wss://relay.primal.net",
  "wss://nostr.oxtr.dev",
];

/** Written into the relay list of an account made here. */
export const ACCOUNT_BOOTSTRAP_RELAYS: readonly string[] = [
  "wss://relay.damus.io",
  "wss://nos.lol",
  "wss://relay.primal.net",
];

/** Relays that answer text searches for profiles. */
export const SEARCH_RELAYS: readonly string[] = [
  "wss://search.nos.today",
  "wss://relay.nostr.band",
  "wss://relay.noswhere.com",
  "wss://nostr.wine",
];

/** The one asked while a name is being typed. */
export const MENTION_SEARCH_RELAY = "wss://search.nos.today";

/** Relay of the app store to which software releases are distributed. */
export const ZAPSTORE_RELAY = "wss://relay.zapstore.dev";

/** Proposed for pairing with a lightning wallet. */
export const DEFAULT_WALLET_AUTH_RELAY = "wss://relay.getalby.com/v1";

// Git and media servers

/** Service addresses without scheme, which stands for the secure form. */
export const DEFAULT_GRASP_SERVERS: readonly string[] = [
  "grasp.brambleport.example",
  "grasp-one.example",
  "grasp-two.example",
];

export const DEFAULT_BLOSSOM_SERVERS: readonly string[] = [
  "https://blossom.primal.net",
  "https://blossom.band",
  "https://cdn.satellite.earth",
];

/** Forwards a request to the address written after this base, without its scheme. */
export const CORS_PROXY_URL = "https://cors.brambleport.example";

/** Git hosts that refuse every cross-origin read, so a direct attempt would be wasted. */
export const ALWAYS_PROXIED_HOSTS: ReadonlySet<string> = new Set([
  "github.com",
  "gitlab.com",
  "bitbucket.org",
  "codeberg.org",
]);

/** What the Buzz private git service names as its software in its relay information. */
export const BUZZ_SOFTWARE_URL = "https://buzz.example/source";

// Names

export interface ElectrumxServer {
  host: string;
  port: number;
  /** "/" when absent. */
  path?: string;
}

/** Look-ups of ".bit" names, tried in this order. */
export const DEFAULT_ELECTRUMX_SERVERS: readonly ElectrumxServer[] = [
  { host: "electrumx-one.namecoin.example", port: 50014 },
  { host: "electrumx.names.example", port: 50004 },
  { host: "electrumx-two.namecoin.example", port: 50004 },
  { host: "electrumx.example.bit", port: 443, path: "/electrumx" },
  { host: "electrumx.example.bit", port: 50004 },
];

// The product's own addresses, and pages it links to

/** Web address of this client, as written into links that people share. */
export const PRODUCT_WEB_URL = "https://brambleport.example";

/** A link to one of these hosts leads into the application itself. */
export const IN_APP_HOSTS: ReadonlySet<string> = new Set(["brambleport.example", "www.brambleport.example"]);

export const DOCUMENTATION_SITE_URL = "https://docs.brambleport.example";

/** General viewer of Nostr events; an event's address follows after "/". */
export const EVENT_VIEWER_URL = "https://njump.me";

export const GRASP_INTRODUCTION_URL = "https://grasp.example";

export const HASHTREE_PROJECT_URL = "https://hashtree.example";

/** Shows repositories kept in hashtree, at "/#/<owner npub>/<repository id>". */
export const HASHTREE_GIT_VIEWER_URL = "https://viewer.hashtree.example";

/** What Nostr events say about git repositories. */
export const NIP34_URL = "https://nips.nostr.com/34";

/**
 * Who makes the product, as the first part of addresses in it: a domain that names their key, or the npub itself. Name
 * the real ones before deploying: the about page sends people to the repositories "brambleport" and "tavrel" of whoever
 * stands here.
 */
export const MAKERS = "makers.brambleport.example";
