// @vitest-environment jsdom
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { cleanup, configure, renderHook, waitFor } from "@testing-library/react";
import { StrictMode } from "react";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { usePoolState, useRepositoryGitPool } from "@/git/pool/use-repository-git-pool";
import { type Door, openDoor } from "../../../world/doors";
import { git } from "../../../world/git";
import { GitHost } from "../../../world/git-host";
import { person } from "../../../world/people";
import type { CodeView } from "./code-view";
import { useCodeView } from "./use-code-view";

// One `waitFor` gives up after 10 seconds and a test after 20, so a single stuck wait can fail
// with its own last mismatch rather than as a test that ran out of time.
configure({ asyncUtilTimeout: 10_000 });
vi.setConfig({ testTimeout: 20_000 }); // git runs for every step, on a machine that may be busy

let folder: string;
let host: GitHost;
let door: Door;
let url: string;

/**
 * Writes one commit with `git fast-import`. The stream names no parent, so each call makes a root
 * commit that holds just the given files, and `--force` lets it replace a branch that already
 * stands elsewhere. Whoever moves a branch on must therefore list the old files again.
 */
async function commit(
  path: string,
  ref: string,
  files: Record<string, string>,
  more: string[] = [],
): Promise<void> {
  // `data` announces a count of bytes, but `length` counts UTF-16 units, so the texts must stay
  // ASCII. "# Garden\n" is announced as `data 9`.
  const changes = Object.entries(files).map(
    ([name, text]) => `M 100644 inline ${name}\ndata ${text.length}\n${text}\n`,
  );
  // The lines of `more` are joined with nothing between them, so each but the last needs its own
  // newline. The message is the single byte "x", which the first test looks for in the head
  // commit.
  await git(await host.repository(path), ["fast-import", "--quiet", "--force"], {
    input: `commit ${ref}\ncommitter Ada <ada@example.org> 1700000000 +0000\ndata 1\nx\n${[...changes, ...more].join("")}\n`,
  });
}

// All tests share this one server, so `host.requests` keeps growing; tests compare it with a count
// that they took themselves.
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "code-view-"));
  host = new GitHost(folder);
  door = await openDoor("plain", () => host);
  url = `http://localhost:${door.port}/garden.git`;
  // Mode 160000 makes `src/beds/outer` a submodule entry. It names a commit of another repository,
  // so no object with that hash has to exist here.
  await commit("garden.git", "refs/heads/main", { "README.md": "# Garden\n", "src/beds/rose.txt": "red\n" }, [
    `M 160000 ${"5".repeat(40)} src/beds/outer`,
  ]);
  // A branch with a slash in its name: in "feature/x/src" the ref can't simply end at the first
  // slash.
  await commit("garden.git", "refs/heads/feature/x", { "src/new.txt": "new\n" });
});
afterEach(cleanup); // servers answer later than a test needs them
// The door closes first, so that nothing is served any more from a folder that is being removed.
afterAll(async () => {
  await door.close();
  await rm(folder, { recursive: true });
});

/** The state event of a repository whose branches all stand at one commit. */
function sign(commit: string, ...branches: string[]) {
  // `sign(c, "other")` puts both `refs/heads/main` and `refs/heads/other` at `c`.
  const refs = ["main", ...branches].map((branch) => [`refs/heads/${branch}`, commit]);
  return person("ada").sign({
    kind: 30618,
    tags: [["d", "garden"], ...refs, ["HEAD", "ref: refs/heads/main"]],
  });
}

/**
 * For anything but a directory this gives the kind, so a failed comparison shows "loading" or
 * "unavailable" instead of a type error.
 */
const namesIn = (view: CodeView) =>
  view.kind === "directory" ? view.entries.map(({ path }) => path) : view.kind;

/**
 * `drawn` collects the kind of every render, also of those that pass between two checks of
 * `waitFor`. StrictMode renders twice, so kinds may repeat; tests may ask whether one occurs, but
 * not how often.
 */
function open(refAndPath?: string, cloneUrl = url) {
  const drawn: string[] = [];
  const hook = renderHook(
    ({ refAndPath }) => {
      const servers = useRepositoryGitPool([cloneUrl], { repository: cloneUrl });
      const page = useCodeView(servers.pool, usePoolState(servers), refAndPath);
      drawn.push(page.view.kind);
      return { ...page, pool: servers.pool };
    },
    { initialProps: { refAndPath }, wrapper: StrictMode },
  );
  return { ...hook, drawn };
}

test("finds directories, files and submodules, and what was read before at once", async () => {
  const { result, rerender, drawn } = open();
  await waitFor(() => expect(namesIn(result.current.view)).toEqual(["src", "README.md"]));
  await waitFor(() => expect(result.current.headCommit?.message).toBe("x"));
  expect(result.current.place).toMatchObject({ linkName: "main", path: "" });
  rerender({ refAndPath: "main/src/beds/rose.txt" });
  await waitFor(() =>
    expect(result.current.view).toMatchObject({
      kind: "file",
      entry: { name: "rose.txt" },
      siblings: [{ path: "src/beds/outer", type: "submodule" }, { path: "src/beds/rose.txt" }],
    }),
  );
  rerender({ refAndPath: "feature/x/src" });
  await waitFor(() => expect(namesIn(result.current.view)).toEqual(["src/new.txt"]));

  // From here the answers must come from what was read. The way to `rose.txt` has three parts, so
  // main's tree was read deep enough for `src/beds/outer` and for `src/none`. The expectations
  // stand without `waitFor`, because the very first render must already be right.
  const soFar = host.requests.length;
  drawn.length = 0;
  rerender({ refAndPath: "main/src/beds/outer" });
  expect(result.current.view).toMatchObject({
    kind: "file",
    entry: { type: "submodule", hash: "5".repeat(40) },
  });
  // "nothing" means that the tree is known and has no such path; "unavailable" would mean that
  // there is no tree to look in.
  rerender({ refAndPath: "main/src/none" });
  expect(result.current.view.kind).toBe("nothing");
  expect(drawn).not.toContain("loading");
  expect(host.requests.length).toBe(soFar);

  rerender({ refAndPath: "nowhere/src" });
  await waitFor(() =>
    expect(result.current.view).toEqual({
      kind: "unavailable",
      message: 'No ref found matching "nowhere/src"',
    }),
  );
});

test("shows a directory until its next version is read, when the branch moves on", async () => {
  await commit("moving.git", "refs/heads/main", { "one.txt": "1\n" });
  const { result, drawn } = open("main", url.replace("garden", "moving"));
  await waitFor(() => expect(namesIn(result.current.view)).toEqual(["one.txt"]));
  // The first visit has to be over before `drawn` is emptied, or its own "loading" could be
  // counted against the update.
  await waitFor(() => expect(result.current.headCommit).toBeDefined());
  drawn.length = 0;
  // The replacing commit starts from an empty tree, so `one.txt` is given again to remain in the
  // listing.
  await commit("moving.git", "refs/heads/main", { "one.txt": "1\n", "two.txt": "2\n" });
  result.current.pool?.refreshAdvertisedRefs();
  await waitFor(() => expect(namesIn(result.current.view)).toEqual(["one.txt", "two.txt"]));
  expect(drawn).not.toContain("loading");
});

test("shows the newest commit that servers have while the signed one is missing", async () => {
  await commit("late.git", "refs/heads/main", { "README.md": "# Late\n" });
  const tip = await git(await host.repository("late.git"), ["rev-parse", "main"]);
  const lateUrl = url.replace("garden", "late");
  // A well-formed hash that stands for no commit in the repository, so the signed state is ahead
  // of what any server can deliver.
  const coming = "1".repeat(40);
  const stateEvent = sign(coming, "other");
  const { result, rerender } = renderHook(
    ({ refAndPath }) => {
      const servers = useRepositoryGitPool([lateUrl], { repository: "late", stateEvent });
      const poolState = usePoolState(servers);
      return {
        ...useCodeView(servers.pool, poolState, refAndPath),
        isLost: poolState.authoritativeHead?.isLost,
      };
    },
    { initialProps: { refAndPath: undefined as string | undefined } },
  );
  await waitFor(() => expect(namesIn(result.current.view)).toEqual(["README.md"]));
  expect(result.current.place).toMatchObject({ commitId: tip, linkName: "main" });
  await waitFor(() => expect(result.current.isLost).toBe(true));

  // `other` stands only in the signed state. The server has no branch of that name whose commit
  // could take its place, as its `main` did above, so the page must say which commit is missing.
  rerender({ refAndPath: "other" });
  await waitFor(() =>
    expect(result.current.view).toMatchObject({
      kind: "unavailable",
      detail: { kind: "commit-missing", requestedCommit: coming },
    }),
  );
});

// Depends on the first test, which read the files of this commit; the view has to be complete in
// the first render.
test("needs no server for what is signed and on the device", async () => {
  const tip = await git(await host.repository("garden.git"), ["rev-parse", "main"]);
  const stateEvent = sign(tip);
  const soFar = host.requests.length;
  // Holds the server's answers back, so that none can help the expectations below, which don't
  // wait.
  host.conduct.delay = 500;
  const { result } = renderHook(() => {
    const servers = useRepositoryGitPool([`${url}?other`], { repository: "mirror", stateEvent });
    return useCodeView(servers.pool, usePoolState(servers));
  });
  expect(result.current.place).toMatchObject({ commitId: tip, linkName: "main" });
  expect(namesIn(result.current.view)).toEqual(["src", "README.md"]);
  host.conduct.delay = 0;
  expect(host.requests.length).toBe(soFar);
});

// The second case names `master`, which isn't among the signed refs. In both cases the page has to
// settle on `main`.
test.each([
  ["no HEAD", []],
  ["a HEAD that it doesn't list", ["HEAD", "ref: refs/heads/master"]],
])("shows what was signed by a state with %s, whatever a server has", async (_, head) => {
  // Signs `main` at the commit of `feature/x`, whose root holds only `src`. The server's own
  // `main` also has `README.md`, so the listing tells which of the two was taken.
  const signed = await git(await host.repository("garden.git"), ["rev-parse", "feature/x"]);
  const tags = [["d", "garden"], ["refs/heads/main", signed], head];
  // The case without HEAD brings an empty array, which is dropped here because it is no tag.
  const stateEvent = person("ada").sign({ kind: 30618, tags: tags.filter((tag) => tag.length > 0) });
  const { result } = renderHook(() => {
    // The name contains the case's tag, so that the two cases don't go by the same repository
    // name.
    const servers = useRepositoryGitPool([url], { repository: `signed ${head}`, stateEvent });
    const state = usePoolState(servers);
    return { ...useCodeView(servers.pool, state), servers: [...state.urls.values()] };
  });
  await waitFor(() => expect(namesIn(result.current.view)).toEqual(["src"]));
  // Once the server's branch counts as "behind", its refs have been read and compared. Only then
  // does the last expectation show that they didn't displace the signed commit.
  await waitFor(() => expect(result.current.servers[0]?.refStatus.get("refs/heads/main")).toBe("behind"));
  expect(result.current.place).toMatchObject({ commitId: signed, linkName: "main" });
});
