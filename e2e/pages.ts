import { noteEncode } from "nostr-tools/nip19";
import { ciCoordinator, ciProvider } from "../world/ci-coordinator";
import { git } from "../world/git";
import { person } from "../world/people";
import type { World } from "../world/world";

/** The id of the newest event in the sample whose tags or text hold these words. */
function eventId(world: World, kind: number, words: string): string {
  const everywhere = world.relays.flatMap((relay) => relay.stored.query([{ kinds: [kind] }]));
  const found = everywhere.find((event) => JSON.stringify([event.tags, event.content]).includes(words));
  if (!found) throw new Error(`Nothing in the sample says "${words}"`);
  return found.id;
}

/** The page of the commit that a name such as "main~2" stands for. */
async function commitPath(world: World, repository: string, name: string): Promise<string> {
  const folder = await world.graspServers[0]?.git.repository(`${repository.slice(1)}.git`);
  if (!folder) throw new Error(`Nobody hosts ${repository}`);
  return `${repository}/commit/${await git(folder, ["rev-parse", name])}`;
}

const hedgerow = `/${person("ada").npub}/hedgerow`;
const archipelago = `/${person("grace").npub}/archipelago`;
const tidewater = `/${person("grace").npub}/tidewater`;
const thicket = `/${person("hiro").npub}/thicket`;

/** Every page of the client, as `npm run screens` shows it. Add yours; `as` is who is signed in. */
export const pages: Record<
  string,
  { path: string | ((world: World) => string | Promise<string>); as?: string }
> = {
  landing: { path: "/" },
  home: { path: "/", as: "ada" },
  search: { path: "/search" },
  "not found": { path: "/no/such/page/here" },
  "search for a name": { path: "/search?q=Pentland" },
  "search without a match": { path: "/search?q=zeppelin" },
  profile: { path: `/${person("ada").npub}` },
  "own repositories": { path: `/${person("ada").npub}?tab=repositories`, as: "ada" },
  "activity of a person": { path: `/${person("ben").npub}?tab=activity` },
  "event of another kind": { path: (world) => `/${noteEncode(eventId(world, 0, "Ada Quill"))}` },
  settings: { path: "/settings", as: "ada" },
  outbox: { path: "/outbox", as: "ada" },
  notifications: { path: "/notifications", as: "ada" },
  "notifications by person": { path: "/notifications?group=user", as: "ada" },
  "notifications by activity": { path: "/notifications?group=activity", as: "ada" },
  "archived notifications": { path: "/notifications?view=archived", as: "ada" },
  "notification versions": { path: "/notifications/diagnostics", as: "ada" },
  about: { path: "/about" },
  "social card": { path: "/og-preview" },
  relay: { path: "/relay/nos.lol" },

  code: { path: hedgerow },
  folder: { path: `${hedgerow}/tree/main/src` },
  file: { path: `${hedgerow}/tree/main/src/build.ts` },
  "file in a large repository": { path: `${archipelago}/tree/main/README.md` },
  "awkward names": { path: thicket },
  "private repository": { path: `/${person("ada").npub}/field-notes`, as: "ada" },
  commits: { path: `${hedgerow}/commits` },
  "commits on many lines": { path: `${thicket}/commits` },
  branches: { path: `${hedgerow}/branches` },
  tags: { path: `${hedgerow}/tags` },
  commit: { path: (world) => commitPath(world, hedgerow, "main~5") },
  "commit that changes files in every way": { path: (world) => commitPath(world, thicket, "every-change") },
  compare: { path: `${hedgerow}/compare/main...feeds` },
  issues: { path: `${hedgerow}/issues` },
  "many issues": { path: `${archipelago}/issues` },
  issue: { path: (world) => `${hedgerow}/issues/${eventId(world, 1621, "Pages with a colon in the title")}` },
  "busy issue": {
    path: (world) => `${hedgerow}/issues/${eventId(world, 1621, "Building the search index")}`,
    as: "ada",
  },
  "missing issue": { path: `${hedgerow}/issues/${"0".repeat(64)}` },
  "pull requests": { path: `${hedgerow}/prs` },
  "pull request": { path: (world) => `${hedgerow}/prs/${eventId(world, 1618, "Write an Atom feed")}` },
  "pull request to merge": {
    path: (world) => `${hedgerow}/prs/${eventId(world, 1618, "Write an Atom feed")}`,
    as: "ada",
  },
  "pull request commits": {
    path: (world) => `${hedgerow}/prs/${eventId(world, 1618, "Write an Atom feed")}/commits`,
  },
  "pull request files": {
    path: (world) => `${hedgerow}/prs/${eventId(world, 1618, "Write an Atom feed")}/files`,
  },
  "comments on lines": {
    path: (world) =>
      `${hedgerow}/prs/${eventId(world, 1618, "Write an Atom feed")}/files#diff-src_feed_ts_L9`,
    as: "ada",
  },
  patch: { path: (world) => `${hedgerow}/prs/${eventId(world, 1617, "[PATCH 1/2]")}` },
  "patch files": {
    path: (world) => `${hedgerow}/prs/${eventId(world, 1617, "[PATCH 1/2]")}/files`,
  },
  "patch commits": {
    path: (world) => `${hedgerow}/prs/${eventId(world, 1617, "[PATCH 1/2]")}/commits`,
  },
  "patch commit": {
    path: (world) => {
      const [root, last] = [eventId(world, 1617, "[PATCH 1/2]"), eventId(world, 1617, "[PATCH 2/2]")];
      return `${hedgerow}/prs/${root}/commit/${noteEncode(last)}`;
    },
  },
  releases: { path: `${hedgerow}/releases` },
  "releases of several applications": { path: `${tidewater}/releases` },
  "no releases": { path: `/${person("chioma").npub}/kettle/releases` },
  release: { path: (world) => `${hedgerow}/releases/${eventId(world, 30063, "hedgerow@1.1")}` },
  "missing release": { path: `${hedgerow}/releases/${"0".repeat(64)}` },
  applications: { path: `${tidewater}/releases/apps` },
  application: { path: (world) => `${hedgerow}/releases/apps/${eventId(world, 32267, '"Hedgerow"')}` },
  actions: { path: `${hedgerow}/actions` },
  "actions of a maintainer": { path: `${hedgerow}/actions`, as: "ada" },
  "commit with checks": { path: (world) => commitPath(world, hedgerow, "main~2"), as: "ada" },
  "repository about": { path: `${hedgerow}/about` },
  "coordinators of a repository": { path: `${hedgerow}/actions/coordinators` },
  "coordinator of a repository": {
    path: `${hedgerow}/actions/coordinators/${ciCoordinator.npub}`,
    as: "ada",
  },
  coordinator: { path: `/coordinator/${ciCoordinator.npub}`, as: "ada" },
  provider: { path: `/provider/${ciProvider.npub}` },
  "repository settings": { path: `${hedgerow}/settings`, as: "ada" },
  "advanced repair": { path: `${hedgerow}/settings/advanced`, as: "ada" },
};
