/*
 * Runs a GitServerPool against three local git hosts and checks what it shows, which servers it
 * asks and how often. A test pushes commits to some hosts, opens a pool on their URLs, mostly
 * hands it a signed state, and then waits for a published state that meets a condition. The hosts
 * live as long as the whole run, so before each test their conduct is set back and a fresh
 * repository path is chosen; the pool is disposed of after each test. Pushes go straight to the
 * repository folders, so they neither count as requests nor need the host to be up.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { filter, firstValueFrom, timeout } from "rxjs";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { branchRef, tagRef } from "@/lib/ref-name";
import { type Door, openDoor } from "../../../world/doors";
import { git } from "../../../world/git";
import { GitHost } from "../../../world/git-host";
import { commitOn } from "./clone-url-tracker";
import { GitServerPool } from "./git-server-pool";
import type { GitPoolState } from "./pool-state";
import type { RepositoryStateSnapshot } from "./repository-state-tracker";

vi.setConfig({ testTimeout: 20_000 }); // git runs for every step, on a machine that may be busy

interface Server {
  host: GitHost;
  door: Door;
  url: string;
  requests: () => number;
  push: (commit: string, ref?: string) => Promise<unknown>;
}

let folder: string;
let work: string;
let path: string;
/**
 * Never set back: it numbers the repository paths and goes into the commit messages, which keeps
 * the tests apart on hosts they share.
 */
let runs = 0;
let pool: GitServerPool;
let one: Server;
let two: Server;
let three: Server;

async function startServer(name: string): Promise<Server> {
  const host = new GitHost(join(folder, name));
  // The callback looks at the flag when it is called, so a test can take a host down and bring it
  // back without opening another door.
  const door = await openDoor("plain", () => (host.down ? undefined : host));
  return {
    host,
    door,
    // A getter, since the servers are started before any test has chosen its path. A plain
    // property would keep the URL of a repository that doesn't exist.
    get url() {
      return `http://localhost:${door.port}/${path}`;
    },
    requests: () => host.requests.length,
    // Forced, because tests also move a branch to a commit that doesn't follow the one it was at.
    push: async (commit, ref = "refs/heads/main") =>
      git(work, ["push", "-qf", await host.repository(path), `${commit}:${ref}`]),
  };
}

/** A commit made so many seconds after the first, with a README that tells its message. */
async function commit(message: string, seconds: number, parent?: string): Promise<string> {
  // Fixed dates let a test decide which commit is the newest, however fast the commits are made.
  // The objects are written without moving a branch, so a commit stays in the work folder until it
  // is pushed. The run number is in the message but not in the README, whose text tests can
  // therefore predict.
  const date = `${1_700_000_000 + seconds} +0000`;
  const env = { GIT_AUTHOR_DATE: date, GIT_COMMITTER_DATE: date };
  const blob = await git(work, ["hash-object", "-w", "--stdin"], { input: `# ${message}\n` });
  const tree = await git(work, ["mktree"], { input: `100644 blob ${blob}\tREADME.md\n` });
  const parents = parent ? ["-p", parent] : [];
  return git(work, ["commit-tree", tree, ...parents, "-m", `${message} ${runs}`], { env });
}

function signed(main: string, secondsAgo = 0): RepositoryStateSnapshot {
  return {
    refs: [{ name: "refs/heads/main", commitId: main }],
    headRef: "refs/heads/main",
    createdAt: Math.floor(Date.now() / 1000) - secondsAgo,
  };
}

/**
 * The returned array keeps growing with every state the pool publishes. A test that wants just the
 * later ones sets its length to 0; another array in its place would stay empty.
 */
function open(...servers: Server[]): GitPoolState[] {
  pool = new GitServerPool({ cloneUrls: servers.map(({ url }) => url) });
  const states: GitPoolState[] = [];
  pool.observable.subscribe((state) => states.push(state));
  return states;
}

/**
 * Gives up after 15 seconds, before the 20 that a test may take, so a condition that is never met
 * fails at the line that waits for it.
 */
const until = (isReached: (state: GitPoolState) => boolean) =>
  firstValueFrom(pool.observable.pipe(filter(isReached), timeout(15_000)));
/**
 * A cycle may stop loading as soon as some server has the head, before the others have answered;
 * the time of the check or an error comes with its end. Both outlast a cycle, so in later rounds
 * this can be true at once and needs a second condition beside it.
 */
const isSettled = ({ loading, pulling, lastCheckedAt, error }: GitPoolState) =>
  !loading && !pulling && (lastCheckedAt !== undefined || error !== undefined);
const main = ({ authoritativeRefs }: GitPoolState) => authoritativeRefs.get("refs/heads/main");

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "pool-"));
  work = join(folder, "work");
  await git(folder, ["init", "-q", "--initial-branch=main", work]);
  [one, two, three] = [await startServer("one"), await startServer("two"), await startServer("three")];
});
// The doors close first, so that nobody is served from a folder that is being deleted.
afterAll(async () => {
  for (const { door } of [one, two, three]) await door.close();
  await rm(folder, { recursive: true });
});
// Conduct that a test changes on a host would otherwise reach into the next test. A new field that
// tests set belongs in this list, unless its value can't matter to other repositories.
beforeEach(() => {
  path = `r${++runs}.git`;
  for (const { host } of [one, two, three]) {
    host.down = false;
    host.requests.length = 0;
    host.conduct.delay = 0;
    host.conduct.addedRefs = [];
    host.conduct.cutPackAfter = undefined;
    host.conduct.status = undefined;
  }
});
afterEach(() => pool.dispose());

test("servers that hold what was signed are read once, and reads go on when the preferred one stops", async () => {
  const first = await commit("First", 0);
  await Promise.all([one.push(first), two.push(first)]);
  const states = open(one, two);
  // Opening a pool and watching its states asks nobody; the requests begin later.
  expect(one.requests() + two.requests()).toBe(0);
  pool.setAuthoritativeStateEvent(signed(first));
  pool.subscribe(() => {});
  // On a busy machine, the page may be told before the second one answers.
  const haveAnswered = ({ urls }: GitPoolState) => [...urls.values()].every(({ status }) => status === "ok");
  const state = await until((next) => isSettled(next) && haveAnswered(next));
  expect(state).toMatchObject({
    health: "ok",
    defaultBranch: "main",
    error: undefined,
    crossRefDiscrepancies: [],
  });
  expect(main(state)).toMatchObject({ commitId: first, source: "state" });
  expect(state.urls.get(two.url)?.refStatus.get("refs/heads/main")).toBe("match");
  // One list of refs from each server is enough: both name the signed commit, so there is nothing
  // to look up.
  expect(one.requests() + two.requests()).toBe(2);
  expect(states.length).toBeLessThan(12);

  const preferred = state.winnerUrl === one.url ? one : two;
  preferred.host.down = true;
  // Pushed after the servers were asked, so the pool hasn't heard of this commit in any list. It
  // is read by its id alone, and the answer has to come from the server that wasn't preferred.
  const next = await commit("Next", 10, first);
  await Promise.all([one.push(next), two.push(next)]);
  const found = await pool.getObjectByPath(next, "README.md");
  expect(new TextDecoder().decode(found?.data)).toBe("# Next\n");
  // A shortened id is an error of the caller and rejects, unlike a full id that nobody has, which
  // gives undefined.
  await expect(pool.getSingleCommit(next.slice(0, 7))).rejects.toThrow(/Invalid commit ID/);
});

test("shows the newest commit that is proven to follow what was signed, whoever else has a newer one", async () => {
  const base = await commit("Base", 0);
  const signedCommit = await commit("Signed", 10, base);
  const ahead = await commit("Ahead", 20, signedCommit);
  // The newest by date, but it branches off before the signed commit. Choosing by date alone would
  // show this one instead of "Ahead".
  const aside = await commit("Aside", 30, base);
  await Promise.all([one.push(base), two.push(ahead), three.push(aside)]);
  const states = open(one, two, three);
  pool.setAuthoritativeStateEvent(signed(signedCommit));
  pool.subscribe(() => {});
  const state = await until((next) => isSettled(next) && main(next)?.source === "git");
  expect(main(state)).toMatchObject({ commitId: ahead, source: "git", sourceUrl: two.url });
  expect(state.authoritativeHead).toEqual(main(state));
  expect(state.authoritativeHead?.signed?.commitId).toBe(signedCommit);
  const statuses = [one, two, three].map(({ url }) => state.urls.get(url)?.refStatus.get("refs/heads/main"));
  // Refs are compared by id, without regard to descent, so even the server that is ahead counts as
  // "behind". This is also why three of three disagree below.
  expect(statuses).toEqual(["behind", "behind", "behind"]);
  expect(state.crossRefDiscrepancies).toMatchObject([
    { refName: "refs/heads/main", disagreeCount: 3, totalServers: 3, expectedCommit: signedCommit },
  ]);

  // The choice of a source takes effect at once: the state is read right after each call, with no
  // wait in between.
  pool.setViewSource("nostr");
  expect(pool.getState().effectiveRefs.get("refs/heads/main")?.commitId).toBe(signedCommit);
  pool.setViewSource(three.url);
  expect(pool.getState().effectiveRefs.get("refs/heads/main")?.commitId).toBe(aside);
  pool.setViewSource("default");
  expect(pool.getState().effectiveRefs.get("refs/heads/main")?.commitId).toBe(ahead);

  // Another look at the servers shows nothing but what is new.
  const later = await commit("Later", 40, ahead);
  await two.push(later);
  states.length = 0;
  pool.refreshAdvertisedRefs();
  await until((next) => main(next)?.commitId === later);
  expect(states.some(({ loading, pulling }) => loading || pulling)).toBe(false);
  // The signed commit is absent from this set: while the servers are asked again, the page must
  // not fall back to it and then jump forward.
  expect(new Set(states.map((next) => main(next)?.commitId))).toEqual(new Set([ahead, later]));

  // The maintainers sign what the second server has: that settles it without another look at the servers.
  const requests = one.requests() + two.requests() + three.requests();
  pool.setAuthoritativeStateEvent(signed(later));
  const settled = await until(({ urls }) => urls.get(two.url)?.refStatus.get("refs/heads/main") === "match");
  expect(main(settled)).toMatchObject({ commitId: later, source: "state" });
  // The lists of refs that are already there are compared with the new state, so no server hears
  // of the change.
  expect(one.requests() + two.requests() + three.requests()).toBe(requests);
});

test("what a server has counts no more once its repository doesn't name it", async () => {
  const first = await commit("First", 0);
  const next = await commit("Next", 10, first);
  await Promise.all([one.push(next), two.push(first)]);
  open(one, two);
  pool.setAuthoritativeStateEvent(signed(first));
  // The subscriber names the repository's servers. Once it has left and another names just the
  // second one, the commit of the first must vanish from the state, and so must the view and the
  // preference that rested on it.
  const leave = pool.subscribe(() => {}, [one.url, two.url]);
  await until((state) => isSettled(state) && main(state)?.commitId === next);
  pool.setViewSource(one.url);

  leave();
  pool.subscribe(() => {}, [two.url]);
  const state = await until((left) => main(left)?.commitId === first);
  expect(main(state)).toMatchObject({ commitId: first, source: "state" });
  expect(state).toMatchObject({ viewSource: "default", winnerUrl: two.url });
});

test("calls no server ahead whose commit isn't proven to follow the signed one", async () => {
  const first = await commit("First", 0);
  await Promise.all([one.push(first), two.push(first)]);
  const repository = await two.host.repository(path);
  // Its parent is nowhere, so nobody can tell where it comes from.
  const raw = (await git(repository, ["cat-file", "commit", first])).replace(
    "\n",
    `\nparent ${first.slice(1)}0\n`,
  );
  // Both dates move on by 900 seconds. The stray commit is thus the newest, and the missing proof
  // of its descent is what keeps it from being shown.
  const newer = raw.replaceAll("1700000000", "1700000900");
  const stray = await git(repository, ["hash-object", "-t", "commit", "-w", "--stdin", "--literally"], {
    input: newer,
  });
  await git(repository, ["update-ref", "refs/heads/main", stray]);
  open(one, two);
  pool.setAuthoritativeStateEvent(signed(first, 1000));
  pool.subscribe(() => {});
  await until(isSettled);
  expect(await pool.resolveRef("refs/heads/main")).toMatchObject({ commitId: first, source: "state" });
  const { urls } = pool.getState();
  // Shows that the pool did hear of the stray commit and turned it down, rather than never having
  // seen it.
  expect(commitOn(urls.get(two.url), "refs/heads/main")).toBe(stray);
});

test("reads a signed tag before it believes a server what it stands for, many of them at once", async () => {
  const [tagged, other] = [await commit("Tagged", 0), await commit("Other", 10)];
  const names = Array.from({ length: 30 }, (_, i) => `v${i}`);
  for (const name of names) await git(work, ["tag", "-fam", name, name, tagged]);
  await git(work, [
    "push",
    "-q",
    await one.host.repository(path),
    ...names.map((name) => `refs/tags/${name}`),
  ]);
  const tagIds = (await git(work, ["rev-parse", ...names.map((name) => `refs/tags/${name}`)])).split("\n");
  // For each tag the server claims that it stands for another commit than the tag object says.
  // Believing the list would give "Other"; reading the tag gives "Tagged".
  one.host.conduct.addedRefs = names.map((name) => `${other} refs/tags/${name}^{}`);
  const refs = names.map((name, i) => ({ name: tagRef(name), commitId: tagIds[i] ?? "" }));
  open(one);
  pool.setAuthoritativeStateEvent({ refs, createdAt: 0 });
  pool.subscribe(() => {});
  const state = await until(({ urls }) => urls.get(one.url)?.infoRefs !== undefined);
  // Until the tag is read, its own id stands in for the commit, marked as pending.
  expect(state.effectiveRefs.get("refs/tags/v0")).toMatchObject({ commitId: tagIds[0], isPending: true });
  const before = one.requests();
  const found = await Promise.all(refs.map(({ name }) => pool.resolveRef(name)));
  expect(new Set(found.map((ref) => ref?.commitId))).toEqual(new Set([tagged]));
  // Thirty tags in at most three requests, so tags asked for at the same time have to share them.
  expect(one.requests() - before).toBeLessThan(4);
  // Once the tag was read, the server's word is held against the real commit. While it was unread,
  // the matching tag id would have been enough.
  expect(pool.getState().urls.get(one.url)?.refStatus.get("refs/tags/v0")).toBe("behind");
});

test("a signed tag stands for its commit, though the only server that has it doesn't list it", async () => {
  const tagged = await commit("Tagged", 0);
  await git(work, ["tag", "-fam", "Hidden", "hidden", tagged]);
  // The tag object itself is pushed, under a name outside of the tags, so it can be found just by
  // asking for its id. Nobody subscribes here: resolving a ref has to reach the servers by itself.
  await git(work, ["push", "-q", await one.host.repository(path), "hidden:refs/patch/hidden"]);
  const tagId = await git(work, ["rev-parse", "hidden"]);
  open(one);
  pool.setAuthoritativeStateEvent({ refs: [{ name: "refs/tags/hidden", commitId: tagId }], createdAt: 0 });
  expect(await pool.resolveRef("refs/tags/hidden")).toMatchObject({ commitId: tagged, tagId });
});

test("a tag of a file or a directory is found to be one, signed or not", async () => {
  const first = await commit("First", 0);
  // A light tag that points straight at a file, whereas the next one is a tag object that points
  // at a directory. Both kinds must be told from a tag of a commit.
  await git(work, ["tag", "-f", "readme", `${first}:README.md`]);
  await git(work, ["tag", "-fam", "Files", "files", `${first}^{tree}`]);
  await git(work, [
    "push",
    "-qf",
    await one.host.repository(path),
    "readme",
    "files",
    `${first}:refs/tags/v1`,
  ]);
  const tagId = await git(work, ["rev-parse", "files"]);
  open(one);
  const typesOf = async () => {
    const refs = ["readme", "files", "v1"].map((name) => pool.resolveRef(`refs/tags/${name}`));
    // A ref without a target type stands for a commit. A tag that wasn't found stays undefined
    // here, so it can't pass for one.
    return (await Promise.all(refs)).map((ref) => ref && (ref.targetType ?? "commit"));
  };
  pool.subscribe(() => {});
  await until(isSettled);
  expect(await typesOf()).toEqual(["blob", "tree", "commit"]);
  pool.setAuthoritativeStateEvent({ refs: [{ name: "refs/tags/files", commitId: tagId }], createdAt: 0 });
  expect(await typesOf()).toEqual(["blob", "tree", "commit"]);
  const shown = () => pool.getState().effectiveRefs.get("refs/tags/files");
  expect(shown()).toMatchObject({ tagId, source: "state" });
  pool.setViewSource(one.url);
  expect(shown()).toMatchObject({ tagId, source: "git", targetType: "tree" });
});

test("an empty server counts among those that lack a signed commit", async () => {
  const old = await commit("Old", 0);
  await one.push(old);
  // The repository exists but has no refs, and the signed commit never leaves the work folder. An
  // empty list is an answer too, and must not keep the search open.
  await two.host.repository(path);
  open(one, two);
  pool.setAuthoritativeStateEvent(signed(await commit("New", 10, old)));
  pool.subscribe(() => {});
  await until((state) => isSettled(state) && main(state)?.isLost === true);
});

test("a signed commit is no longer lost once a server that has it has recovered, whatever its branches", async () => {
  const old = await commit("Old", 0);
  const next = await commit("New", 10, old);
  // The second server has the commit on another branch, so its list alone doesn't tell that main
  // can be served. The commit must be looked for by id after the recovery.
  await Promise.all([one.push(old), two.push(next, "refs/heads/spare")]);
  two.host.conduct.status = 404;
  open(one, two);
  pool.setAuthoritativeStateEvent(signed(next, 100_000));
  pool.subscribe(() => {});
  await until((state) => isSettled(state) && main(state)?.isLost === true);
  two.host.conduct.status = undefined;
  await pool.retryReads();
  await until((state) => main(state)?.commitId === next && !main(state)?.isLost);
});

test("a signed commit that no server has yet is looked for until a push brings it", async () => {
  const old = await commit("Old", 0);
  const next = await commit("New", 10, old);
  await Promise.all([one.push(old), two.push(old)]);
  const states = open(one, two);
  pool.setAuthoritativeStateEvent(signed(old, 1000));
  pool.subscribe(() => {});
  // Both servers already have what was signed, so no further look is planned.
  expect((await until(isSettled)).retryAt).toBeUndefined();

  pool.setAuthoritativeStateEvent(signed(next));
  const waiting = await until((state) => isSettled(state) && main(state)?.isLost === true);
  // Both servers agree on the old commit, so it takes the place of the signed one, which stays
  // known under `signed`.
  expect(main(waiting)).toMatchObject({ commitId: old, isSubstitute: true, signed: { commitId: next } });
  expect(waiting.authoritativeHead).toEqual(main(waiting));
  expect(waiting.retryAt).toBeGreaterThan(Date.now());

  // One server alone can't decide what is shown in its place, however new its commit is.
  await two.push(await commit("Aside", 20));
  states.length = 0;
  pool.refreshAdvertisedRefs();
  // Now the two servers name different commits, so neither takes the place: the signed commit is
  // shown again, still marked as lost.
  await until((state) => main(state)?.isLost === true && main(state)?.commitId === next);

  await two.push(next);
  await until(({ urls }) => commitOn(urls.get(two.url), "refs/heads/main") === next);
  // The first server still lags, so there will be another look.
  const settled = await until((state) => isSettled(state) && state.retryAt !== undefined);
  // What the page says of the signed commit didn't come and go with each look at the servers.
  expect(states.some(({ pulling }) => pulling)).toBe(false);
  expect(main(settled)).toEqual({
    commitId: next,
    signed: { commitId: next },
    source: "state",
    isPending: false,
  });
});

test("another branch, too, goes on from what the servers have while its signed commit is on none of them", async () => {
  const [old, next] = [await commit("Old", 0), await commit("New", 10)];
  const [dev, typo] = [branchRef("dev"), branchRef("typo")];
  const refs = [branchRef("main"), dev, typo];
  await Promise.all(refs.flatMap((ref) => [one.push(old, ref), two.push(old, ref)]));
  open(one, two);
  const state = signed(old, 1000);
  const others = [
    { name: dev, commitId: next },
    { name: typo, commitId: "no commit" },
  ];
  pool.setAuthoritativeStateEvent({ ...state, refs: [...state.refs, ...others] });
  pool.subscribe(() => {});
  await until(isSettled);
  for (const { name } of others)
    expect(await pool.resolveRef(name)).toMatchObject({ commitId: old, isSubstitute: true });
  await two.push(next, dev);
  pool.refreshAdvertisedRefs();
  // Nobody resolves the branch again after the push; the new look at the servers has to correct it
  // by itself.
  await until(({ authoritativeRefs }) => authoritativeRefs.get(dev)?.commitId === next);
});

test("a server that only says to have the signed commit, or answers late, changes nothing about what takes its place", async () => {
  const [old, next] = [await commit("Old", 0), await commit("New", 10)];
  const refs = [branchRef("main"), branchRef("dev")];
  for (const ref of refs) await Promise.all([one.push(old, ref), two.push(old, ref), three.push(old, ref)]);
  // The third server lists the signed commit for both branches but holds the old one only. Its
  // list matches what was signed, so just an attempt to read the commit can tell that it is
  // missing.
  three.host.conduct.addedRefs = refs.map((ref) => `${next} ${ref}`);
  two.host.conduct.delay = 1000;
  open(one, two, three);
  const state = { headRef: refs[0], createdAt: 0, refs: refs.map((name) => ({ name, commitId: next })) };
  pool.setAuthoritativeStateEvent(state);
  pool.subscribe(() => {});
  await until(({ urls }) => urls.get(one.url)?.infoRefs !== undefined);
  // The results are not awaited: the refs are asked for while the second server is still silent,
  // and what comes of it is read from the published state.
  for (const ref of refs) void pool.resolveRef(ref);
  await until(({ authoritativeRefs }) =>
    refs.every(
      (ref) => authoritativeRefs.get(ref)?.isSubstitute && authoritativeRefs.get(ref)?.commitId === old,
    ),
  );

  // Nobody has to ask again for what a push has brought.
  two.host.conduct.delay = 0;
  for (const ref of refs) await one.push(next, ref);
  pool.refreshAdvertisedRefs();
  await until(({ authoritativeRefs }) =>
    refs.every(
      (ref) => authoritativeRefs.get(ref)?.commitId === next && !authoritativeRefs.get(ref)?.isSubstitute,
    ),
  );
});

test("a signed commit that a server fails to send is not called missing, and nothing takes its place", async () => {
  const old = await commit("Old", 0);
  const next = await commit("New", 10, old);
  await Promise.all([one.push(old), two.push(next)]);
  // The second server lists the signed commit but breaks off while sending it. A failed read
  // doesn't prove that the commit is absent, so neither a loss nor a substitute may follow.
  two.host.conduct.cutPackAfter = 10;
  open(one, two);
  pool.setAuthoritativeStateEvent(signed(next, 1000));
  pool.subscribe(() => {});
  const state = await until(isSettled);
  expect(main(state)).toMatchObject({ commitId: next, source: "state" });
  expect(main(state)?.isLost).toBeUndefined();
});

test("tells when nothing can be reached, and tries everything again when asked to", async () => {
  const first = await commit("First", 0);
  await one.push(first);
  const unreadable = "git@example.org:garden.git";
  // One address can't be fetched over HTTP at all, the other answers 404. Both end as permanent
  // failures, which makes the health "all-failed"; they differ in the kind of error.
  pool = new GitServerPool({ cloneUrls: [one.url, unreadable] });
  one.host.conduct.status = 404;
  pool.subscribe(() => {});
  const failed = await until(isSettled);
  expect(failed).toMatchObject({ health: "all-failed", error: "Could not reach any clone URL" });
  expect(failed.urls.get(one.url)).toMatchObject({
    status: "permanent-failure",
    lastErrorKind: "http-error",
  });
  expect(failed.urls.get(unreadable)).toMatchObject({
    status: "permanent-failure",
    lastErrorKind: "not-http",
  });

  one.host.conduct.status = undefined;
  // The host works again, but a server that has failed for good is not asked for objects until a
  // retry is called for.
  expect(await pool.getSingleCommit(first)).toBeUndefined();
  await pool.retryReads({ refreshRefs: false });
  // "degraded" because one server is fine while the other remains a permanent failure.
  expect(await until(isSettled)).toMatchObject({ health: "degraded", error: undefined });
  const requests = one.requests();
  await pool.retryReads({ refreshRefs: false });
  // With nothing left to recover on this server, the same call sends it no request.
  expect(one.requests()).toBe(requests);
});

test("new clone URLs are asked as soon as they are known, and a lost server's refs stay", async () => {
  const first = await commit("First", 0);
  await Promise.all([one.push(first), two.push(first, "refs/heads/only-here")]);
  open(one);
  pool.subscribe(() => {});
  await until(isSettled);
  // The first URL is already known and is given again. The wait below also asks for the second
  // server's status, since the first round has left the pool settled.
  pool.addUrls([one.url, two.url]);
  const both = await until((state) => isSettled(state) && state.urls.get(two.url)?.status === "ok");
  expect(both.effectiveRefs.get("refs/heads/only-here")).toMatchObject({ sourceUrl: two.url });
  two.host.down = true;
  pool.refreshAdvertisedRefs();
  const left = await until((state) => isSettled(state) && state.urls.get(two.url)?.status === "error");
  // Being down counts as a passing error, not as a permanent failure, so one working server keeps
  // the health at "ok".
  expect(left.health).toBe("ok");
  expect(pool.getState().effectiveRefs.get("refs/heads/only-here")?.commitId).toBe(first);
});

test("reads what one server lacks from the next, and keeps what each said about a tree", async () => {
  const first = await commit("First", 0);
  await Promise.all([one.push(first), two.push(first)]);
  // Stays set on the host after this test. The id contains the run number by way of the message,
  // so commits of other tests are not affected.
  one.host.conduct.missingObjects.add(first);
  open(one, two);
  pool.subscribe(() => {});
  await until(isSettled);
  const missing = "1".repeat(40);
  expect(await pool.getTree(missing, 1)).toBeUndefined();
  for (const { url } of [one, two]) {
    // Lacking an object is an answer, not a failure: the server stays "ok", and what it said is
    // noted beside it.
    expect(pool.getState().urls.get(url)).toMatchObject({
      status: "ok",
      lastObjectFetch: { commitHash: missing, result: "object-missing" },
    });
  }
  const other = await commit("Other", 5);
  await three.push(other);
  expect(await pool.getCommitHistory(other, 10)).toBeUndefined();
  // The last argument adds a server for this one read. Without it, the commit is out of reach, as
  // the pool was opened on the other two.
  expect(await pool.getCommitHistory(other, 10, undefined, [three.url])).toHaveLength(1);
  const files = ["First", "Other"].map((text) =>
    git(work, ["hash-object", "--stdin"], { input: `# ${text}\n` }),
  );
  const [own = "", foreign = ""] = await Promise.all(files);
  // An id given twice yields one entry, and a file that no server has is left out instead of
  // failing the whole read.
  expect([...(await pool.getBlobs([own, foreign, own])).keys()]).toEqual([own]);
  expect((await pool.getBlobs([own, foreign], undefined, [three.url])).size).toBe(2);
});

test("reads the commits of many rows in few requests, though some are missing", async () => {
  const ids = await Promise.all(Array.from({ length: 20 }, (_, i) => commit(`Row ${i}`, i)));
  const refs = ids.map((id, i) => `${id}:refs/tags/v${i}`);
  await git(work, ["push", "-q", await one.host.repository(path), ...refs]);
  open(one);
  // All 21 rows ask at once, and fewer than 16 requests may come of it, so they have to be
  // gathered. The missing id at the end must give undefined without harming the rows that it was
  // asked with.
  const rows = [...ids, "1".repeat(40)].map((id) => pool.getSingleCommit(id));
  const found = await Promise.all(rows);
  expect(found.map((row) => row?.hash)).toEqual([...ids, undefined]);
  expect(one.requests()).toBeLessThan(16);
});

test("ends a minute after the last subscriber has left", async () => {
  // Set before the pool is opened, so that its timers are the fake ones. Nothing is awaited up to
  // the end, so time passes just where the test moves it.
  vi.useFakeTimers();
  try {
    open(one);
    const end = vi.fn();
    pool.observable.subscribe({ complete: end });
    const leave = pool.subscribe(() => {});
    leave();
    vi.advanceTimersByTime(59_000);
    // Comes back one second before the minute is over. That has to call off the end, not delay it,
    // hence the two further minutes.
    const leaveAgain = pool.subscribe(() => {});
    vi.advanceTimersByTime(120_000);
    expect(pool.isDisposed).toBe(false);
    leaveAgain();
    // Leaving twice must count once: the pool still ends a minute later, and its observers are
    // told of it a single time.
    leaveAgain();
    vi.advanceTimersByTime(60_000);
    expect(pool.isDisposed).toBe(true);
    expect(end).toHaveBeenCalledOnce();
  } finally {
    // Other tests wait for real servers, and would hang with a clock that stands still.
    vi.useRealTimers();
  }
});
