/*
 * Checks which announced servers a private repository may be read from, against real GRASP servers
 * on local ports and real git repositories in a temporary folder. The first test goes from
 * verification to reading a commit through a pool; the second walks through the refusals in the
 * order in which verification meets them. Each test starts with a new generation and folder, and
 * must admit its relays before a server can pass.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { PrivateKeySigner } from "applesauce-signers";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setPrivateListRelays } from "@/device/private-repository-registry";
import { type Door, openDoor } from "../../../world/doors";
import { git } from "../../../world/git";
import { GraspServer } from "../../../world/grasp-server";
import { person } from "../../../world/people";
import { getOrCreateGitServerPool } from "../pool/pool-registry";
import { verifyPrivateAccess } from "./verify-private-access";

vi.setConfig({ testTimeout: 20_000 }); // git runs for every step, on a machine that may be busy

const ada = person("ada");
const account = { pubkey: ada.pubkey, signer: new PrivateKeySigner(ada.secretKey) };
const path = `${ada.npub}/diary.git`;
const signal = new AbortController().signal;
let folder: string;
let doors: Door[] = [];
let generation = 0;

/**
 * Without a member list the server is open to anybody. The door picks the port, so the clone URL
 * and the relay URL are put together only after it has opened, and they share that port.
 */
async function serve(name: string, members?: string[]) {
  const server = new GraspServer("localhost", join(folder, name), members && new Set(members));
  const door = await openDoor("plain", () => server);
  doors.push(door);
  return { server, url: `http://localhost:${door.port}/${path}`, relay: `ws://localhost:${door.port}` };
}

const admit = (...relays: string[]) => setPrivateListRelays("account", ada.pubkey, generation, relays);

beforeEach(async () => {
  generation++;
  folder = await mkdtemp(join(tmpdir(), "private-"));
});
// The doors close before the folder goes, since their servers were given paths inside it.
afterEach(async () => {
  for (const door of doors) await door.close();
  doors = [];
  await rm(folder, { recursive: true });
});

test("reads only from admitted private services that let the account in, and signs every request", async () => {
  const home = await serve("home", [ada.pubkey]);
  const closed = await serve("closed", [person("ben").pubkey]);
  const open = await serve("open");
  const unlisted = await serve("unlisted", [ada.pubkey]);
  admit(home.relay, closed.relay, open.relay);
  const urls = [home, closed, open, unlisted].map(({ url }) => url);
  const access = await verifyPrivateAccess(urls, account, generation, signal);
  // Only home passes every step: closed is admitted but refuses Ada, open is admitted but not a
  // private service, and unlisted would let her in but was never admitted.
  expect(access).toMatchObject({ cloneUrls: [home.url] });
  // Both drop out before the membership probe, so neither sees a git request that carries her
  // signature.
  expect(open.server.git.requests.length + unlisted.server.git.requests.length).toBe(0);
  if (!access.cloneUrls) return;

  const repository = await home.server.git.repository(path);
  // Empty input makes an empty tree, enough for a commit without any files.
  const tree = await git(repository, ["mktree"], { input: "" });
  const commit = await git(repository, ["commit-tree", tree, "-m", "Secret"]);
  await git(repository, ["update-ref", "refs/heads/main", commit]);
  const pool = getOrCreateGitServerPool({ ...access, repository: "diary" });
  expect((await pool.getSingleCommit(commit))?.message).toBe("Secret\n");
  // No repository here has this commit. The error has to speak of refused access, which shows that
  // the open server was turned down and not merely searched in vain.
  await expect(pool.getSingleCommit("1".repeat(40), undefined, [open.url])).rejects.toThrow(
    `Private Git access to ${open.url} was refused`,
  );
  const requests = home.server.git.requests.filter(({ url }) => !url.endsWith(".git"));
  // The next check would also hold for an empty list, so there must be requests to look at.
  expect(requests.length).toBeGreaterThan(1);
  expect(requests.every(({ authorization }) => authorization?.startsWith("Nostr "))).toBe(true);
  // Subscribing and leaving at once disposes of the pool, after which the registry has to make
  // another for the same access.
  pool.subscribe(() => {})();
  expect(pool.isDisposed).toBe(true);
  expect(getOrCreateGitServerPool({ ...access, repository: "diary" })).not.toBe(pool);
});

test("says why a private repository can't be read", async () => {
  const closed = await serve("closed", [person("ben").pubkey]);
  const errorFor = async (who: typeof account | undefined, ...urls: string[]) =>
    (await verifyPrivateAccess(urls, who, generation, signal)).error;
  expect(await errorFor(undefined, closed.url)).toBe("Log in to access this private repository's Git data.");
  expect(await errorFor(account)).toBe("This private repository does not announce a Git server.");
  // Nothing is admitted yet in this test, so the server fails before its member list matters.
  expect(await errorFor(account, closed.url)).toMatch(/^No announced Git server could be verified/);
  admit(closed.relay);
  expect(await errorFor(account, closed.url)).toBe(
    `This account was not accepted by any announced private Git server. ${closed.url} did not accept this ` +
      "account as a private GRASP member (authenticated GET returned 403)",
  );

  // A member whose clock is wrong is no stranger.
  const home = await serve("home", [ada.pubkey]);
  admit(closed.relay, home.relay);
  const { request } = home.server;
  // Unsigned requests still get the usual answer, and only signed ones a 401. A 403, as above,
  // means that the account is no member; a 401 puts the signature in doubt, and its message is
  // preferred.
  home.server.request = async (asked, response) => {
    if (!asked.headers.authorization) return request.call(home.server, asked, response);
    response.writeHead(401).end();
  };
  generation++;
  admit(closed.relay, home.relay);
  expect(await errorFor(account, home.url)).toMatch(/^http.* Check the clock of this device/);
});
