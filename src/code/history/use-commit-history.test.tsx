// @vitest-environment jsdom
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { act, configure, renderHook, waitFor } from "@testing-library/react";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { useRepositoryGitPool } from "@/git/pool/use-repository-git-pool";
import { type Door, openDoor } from "../../../world/doors";
import { git } from "../../../world/git";
import { GitHost } from "../../../world/git-host";
import { useFullTreeListing } from "../files/use-full-tree-listing";
import { usePagedCommitHistory } from "./use-commit-history";

// One wait may take ten seconds, half of a test's limit, so a single wait that fails can report
// its own reason before the test times out.
configure({ asyncUtilTimeout: 10_000 });
vi.setConfig({ testTimeout: 20_000 }); // git runs for every step, on a machine that may be busy

/**
 * Shared by the tests, which run in order: the first adds a commit to the garden repository and
 * the last builds on it.
 */
let folder: string;
let host: GitHost;
let door: Door;
let url: string;
let repository: string;

/**
 * Commit number n has n as its message and as the content of its one file, and is dated n seconds
 * after a fixed start. The tests can therefore check order by number alone.
 */
const write = async (count: number, start: number) => {
  const commits = Array.from({ length: count }, (_, i) => {
    const person = `Ada <ada@example.org> ${1_700_000_000 + start + i} +0000`;
    // Within one import, each commit follows the one before on the same branch. A later import has
    // to name the branch's present tip for its first commit, while the very first commit of all
    // has no parent.
    const from = start + i > 0 && i === 0 ? "from refs/heads/main^0\n" : "";
    const text = `${start + i}`;
    // The length given to fast-import counts bytes. The string's length will do because the text
    // is made of ASCII digits.
    const change = `M 100644 inline .notes/N.MD\ndata ${text.length}\n${text}\n`;
    return `commit refs/heads/main\ncommitter ${person}\ndata ${text.length}\n${text}\n${from}${change}\n`;
  });
  await git(repository, ["fast-import", "--quiet"], { input: commits.join("") });
};

beforeAll(async () => {
  // The order matters: the host needs the folder, the URL needs the port of the opened door, and
  // commits need the repository.
  folder = await mkdtemp(join(tmpdir(), "history-"));
  host = new GitHost(folder);
  door = await openDoor("plain", () => host);
  url = `http://localhost:${door.port}/garden.git`;
  repository = await host.repository("garden.git");
  await write(55, 0);
});
afterAll(async () => {
  await door.close();
  await rm(folder, { recursive: true });
});

const tip = () => git(repository, ["rev-parse", "main"]);

/**
 * Mounts the hook with pages of 20, so that 55 commits take three pages. Commit and visit are
 * separate, as some checks change one and keep the other.
 */
function open(commitId: string, visit: string, cloneUrl = url) {
  const { result, rerender } = renderHook(
    ({ commitId }) => {
      const { pool } = useRepositoryGitPool([cloneUrl], { repository: cloneUrl });
      return { pool, ...usePagedCommitHistory(pool, commitId, visit, 20) };
    },
    { initialProps: { commitId } },
  );
  const listed = () => result.current.commits.map(({ message }) => Number(message));
  return { result, rerender, listed };
}

test("pages through a history, keeps it when a server fails, and comes back to the same place of it", async () => {
  const commitId = await tip();
  const { result, rerender, listed } = open(commitId, "first visit");
  await waitFor(() => expect(listed()).toHaveLength(20));
  // Numbers start at 0, so the newest of 55 commits is 54.
  expect([listed()[0], result.current.older]).toEqual([54, "more"]);

  const firstPage = listed();
  host.down = true;
  // Raises the listed count to 40 even though the read is going to fail; the retry below repeats
  // the read and needn't raise it again.
  act(() => result.current.loadMore());
  expect(result.current.older).toBe("reading");
  await waitFor(() => expect(result.current.older).toBe("failed"));
  // Compares the first 20 alone, since the failed read may have left more commits in the list.
  expect(listed().slice(0, 20)).toEqual(firstPage);
  host.down = false;
  act(() => result.current.recovery.retry());
  await waitFor(() => expect(listed()).toHaveLength(40));
  // Now 60 are wanted but 55 exist, so the list ends at the first commit, and "none" says that
  // nothing follows.
  act(() => result.current.loadMore());
  await waitFor(() => expect(result.current.older).toBe("none"));
  expect(listed()).toEqual(Array.from({ length: 55 }, (_, i) => 54 - i));

  // Checked without waiting: the same visit remembers its reach and must show the whole list at
  // once. Another visit starts with one page, although more has been read.
  expect(open(commitId, "first visit").listed()).toHaveLength(55);
  expect(open(commitId, "another visit").listed()).toHaveLength(20);

  await write(1, 55);
  rerender({ commitId: await tip() });
  // The old list stays while the history of the new tip is being read, instead of giving way to an
  // empty one.
  expect(listed()).toHaveLength(55);
  await waitFor(() => expect(listed()).toHaveLength(56));
});

test("tells where a shallow copy ends from where a history begins", async () => {
  const whole = await host.repository("whole.git");
  const commits = [1, 2, 3].map(
    (i) => `commit refs/heads/main\ncommitter Ada <a@b> 160000000${i} +0000\ndata 1\n${i}\n`,
  );
  await git(whole, ["fast-import", "--quiet"], { input: commits.join("") });
  // Git ignores a depth when it clones from a plain local path, hence the file URL. The copy holds
  // commits 3 and 2.
  await git(folder, ["clone", "-q", "--bare", "--depth=2", `file://${whole}`, "shallow.git"]);
  const main = await git(whole, ["rev-parse", "main"]);
  const { result, listed } = open(main, "a copy", url.replace("garden", "shallow"));
  // Commit 2 names a parent that the copy lacks, so the history doesn't count as having reached
  // its beginning.
  await waitFor(() => expect(result.current.older).toBe("missing"));
  expect(listed()).toEqual([3, 2]);
});

test("the list of all files comes when it is asked for, and stays until the next when the branch moves on", async () => {
  const commitId = await tip();
  const { result, rerender } = renderHook(
    ({ commitId }) => {
      const { pool } = useRepositoryGitPool([url], { repository: "garden" });
      return useFullTreeListing(pool, commitId, "main");
    },
    { initialProps: { commitId } },
  );
  // Before the fetch is triggered, the state already reads as "reading" and the list is empty.
  expect([result.current.status, result.current.listing.entries]).toEqual(["reading", []]);
  act(() => result.current.triggerFetch());
  await waitFor(() => expect(result.current.status).toBe("read"));
  expect(result.current.listing.entries).toMatchObject([
    { path: ".notes", type: "directory" },
    { path: ".notes/N.MD", type: "file" },
  ]);
  const { listing } = result.current;
  await write(1, 56);
  rerender({ commitId: await tip() });
  // Compares identity: the very same listing must remain until the one of the new tip replaces it.
  expect(result.current.listing).toBe(listing);
  await waitFor(() => expect(result.current.listing).not.toBe(listing));
  // The new commit rewrites the same file, so there are still two entries, the folder and the
  // file.
  expect(result.current.listing.entries).toHaveLength(2);
});
