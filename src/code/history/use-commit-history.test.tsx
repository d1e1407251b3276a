// @vitest-environment jsdom
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { act, configure, renderHook, waitFor } from "@testing-library/react";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { usePoolState, useRepositoryGitPool } from "@/git/pool/use-repository-git-pool";
import { type Door, openDoor } from "../../../world/doors";
import { git } from "../../../world/git";
import { GitHost } from "../../../world/git-host";
import { useFullTreeListing } from "../files/use-full-tree-listing";
import { useCommitHistory, usePagedCommitHistory } from "./use-commit-history";

configure({ asyncUtilTimeout: 10_000 });
vi.setConfig({ testTimeout: 20_000 }); // git runs for every step, on a machine that may be busy

let folder: string;
let host: GitHost;
let door: Door;
let url: string;
let repository: string;

const write = async (count: number, start: number) => {
  const commits = Array.from({ length: count }, (_, i) => {
    const person = `Ada <ada@example.org> ${1_700_000_000 + start + i} +0000`;
    const from = start + i > 0 && i === 0 ? "from refs/heads/main^0\n" : "";
    const text = `${start + i}`;
    const change = `M 100644 inline .notes/N.MD\ndata ${text.length}\n${text}\n`;
    return `commit refs/heads/main\ncommitter ${person}\ndata ${text.length}\n${text}\n${from}${change}\n`;
  });
  await git(repository, ["fast-import", "--quiet"], { input: commits.join("") });
};

beforeAll(async () => {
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

test("pages through a history, keeps it when a server fails, and starts afresh when the branch moves", async () => {
  const { result } = renderHook(() => {
    const git = useRepositoryGitPool([url], { repository: "garden" });
    const { pool } = git;
    const history = usePagedCommitHistory(pool, "main", 20);
    const newest = useCommitHistory(pool, usePoolState(git), history.commits[0]?.hash, 3);
    return { pool, history, newest, files: useFullTreeListing(pool, history.commits[0]?.hash) };
  });
  const listed = () => result.current.history.commits.map(({ message }) => Number(message));
  await waitFor(() => expect(listed()).toHaveLength(20));
  expect(listed()[0]).toBe(54);
  await waitFor(() => expect(result.current.newest.commits).toHaveLength(3));

  host.down = true;
  act(() => {
    result.current.history.loadMore();
  });
  expect(result.current.history.loadingMore).toBe(true);
  await waitFor(() => expect(result.current.history.loadingMore).toBe(false));
  expect([listed().length, result.current.history.hasMore]).toEqual([20, true]);
  host.down = false;
  await act(() => result.current.pool?.retryReads() ?? Promise.resolve());
  for (const length of [40, 55]) {
    await act(async () => result.current.history.loadMore());
    await waitFor(() => expect(listed()).toHaveLength(length));
  }
  expect(listed()).toEqual(Array.from({ length: 55 }, (_, i) => 54 - i));
  expect(result.current.history.hasMore).toBe(false);

  act(() => {
    result.current.files.triggerFetch();
  });
  await waitFor(() => expect(result.current.files.status).toBe("read"));
  expect(result.current.files.listing.entries).toMatchObject([
    { path: ".notes", type: "directory" },
    { path: ".notes/N.MD", type: "file" },
  ]);

  await write(1, 55);
  act(() => result.current.pool?.refreshAdvertisedRefs());
  await waitFor(() => expect(listed()[0]).toBe(55));
  expect(listed()).toHaveLength(20);
});
