/*
 * Drives a `GraspServer` with real git and HTTP requests on a port of this machine. Each test
 * calls `start` first, since it fills the variables that the helpers and the clean-up read: a
 * temporary folder, a work repository with one commit, the server and its door. The first test
 * follows a push from refusal to landing; the second checks who gets into a server with members.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { getToken } from "nostr-tools/nip98";
import type { NostrEvent } from "nostr-tools/pure";
import { afterEach, expect, test } from "vitest";
import { type Door, openDoor } from "./doors";
import { git } from "./git";
import { GraspServer } from "./grasp-server";
import { person } from "./people";

const ada = person("ada");
const ben = person("ben");
let folder: string;
let work: string;
let server: GraspServer;
let door: Door;
let cloneUrl: string;

async function start(members?: ReadonlySet<string>) {
  folder = await mkdtemp(join(tmpdir(), "grasp-"));
  work = join(folder, "work");
  server = new GraspServer("localhost", join(folder, "served"), members);
  door = await openDoor("plain", () => server);
  // The port is known only once the door is open. The host has to be the server's own name, or the
  // announcement would be refused.
  cloneUrl = `http://localhost:${door.port}/${ada.npub}/garden.git`;
  await git(folder, ["init", "-q", "--initial-branch=main", work]);
  await writeFile(join(work, "README.md"), "# Garden\n");
  await git(work, ["add", "."]);
  await git(work, ["commit", "-qm", "Plant a hedge"]);
}

afterEach(async () => {
  await door.close();
  await rm(folder, { recursive: true });
});

const announcement = () =>
  ada.sign({
    kind: 30617,
    tags: [
      ["d", "garden"],
      ["clone", cloneUrl],
      ["relays", `ws://localhost:${door.port}`],
    ],
  });
let lastState = 0;
/** Each is newer than the one before, though both may be signed within a second. */
const state = async (author = ada) => {
  // Event times are whole seconds: if the last state had 1000 and the clock still says 1000, this
  // one gets 1001.
  lastState = Math.max(lastState + 1, Math.floor(Date.now() / 1000));
  return author.sign({
    kind: 30618,
    created_at: lastState,
    tags: [
      ["d", "garden"],
      ["refs/heads/main", await git(work, ["rev-parse", "HEAD"])],
      ["HEAD", "ref: refs/heads/main"],
    ],
  });
};

test("takes the push that the newest state event asks for, and shows that event once it has landed", async () => {
  await start();
  const publish = (event: NostrEvent) => server.relay.take(event);
  expect(await publish(announcement())).toMatchObject({ accepted: true });
  // The announcement made the repository, but without a state event the list of wanted refs is
  // empty, so the hook turns `main` down.
  await expect(git(work, ["push", "-q", cloneUrl, "main"])).rejects.toThrow(
    "does not match the newest state event",
  );
  // No announcement here names Ben as a maintainer.
  expect(await publish(await state(ben))).toMatchObject({ accepted: false });
  const wanted = await state();
  expect(await publish(wanted)).toMatchObject({
    accepted: true,
    message: expect.stringMatching(/^purgatory:/),
  });
  expect(server.relay.stored.has(wanted.id)).toBe(false);
  await git(work, ["push", "-q", cloneUrl, "main"]);
  // The server publishes the held state before it ends its answer to the push, so nothing has to
  // be awaited here.
  expect(server.relay.stored.has(wanted.id)).toBe(true);

  // The next commit is never pushed, yet its state is shown at once. The branch stays at the first
  // commit, which the clone below receives.
  server.holdsStatesBack = false;
  await git(work, ["commit", "-q", "--allow-empty", "-m", "Water it"]);
  const early = await state();
  expect(await publish(early)).toMatchObject({ accepted: true, message: "" });
  expect(server.relay.stored.has(early.id)).toBe(true);
  await git(folder, ["clone", "-q", "--filter=blob:none", cloneUrl, "copy"]);
  expect(await git(join(folder, "copy"), ["show", "HEAD:README.md"])).toBe("# Garden");
});

test("lets only its members at private repositories", async () => {
  await start(new Set([ada.pubkey]));
  // Made without an announcement, so that the last request finds a repository and not a 404.
  await server.git.repository(`${ada.npub}/garden.git`);
  const statusFor = async (headers: Record<string, string>) => (await fetch(cloneUrl, { headers })).status;
  // The final `true` puts the scheme "Nostr" before the token, without which the server answers
  // 401.
  const tokenOf = async (someone: typeof ada, url = cloneUrl) => ({
    authorization: await getToken(url, "GET", (template) => someone.sign(template), true),
  });
  expect((await fetch(cloneUrl)).headers.get("www-authenticate")).toBe('Nostr method="GET"');
  expect(await statusFor(await tokenOf(ben))).toBe(403);
  // Ada is a member, but her token is signed for another path, so it fails before membership
  // counts; Ben's passes that check and fails on membership.
  expect(await statusFor(await tokenOf(ada, cloneUrl.replace("garden", "pond")))).toBe(401);
  expect(await statusFor(await tokenOf(ada))).toBe(200);
});
