// @vitest-environment jsdom
import { act, renderHook } from "@testing-library/react";
import { MemoryRouter, useLocation, useNavigate } from "react-router";
import { expect, test, vi } from "vitest";
import { GitServerPool } from "@/git/pool/git-server-pool";
import type { FileEntry } from "./tree-listing";
import { useOpenEntry } from "./use-open-entry";

const file = (name: string): FileEntry => ({ type: "file", name, path: name, hash: name });

test("a chosen file opens once it is read, unless people have gone elsewhere or chosen another", async () => {
  const pool = new GitServerPool({ cloneUrls: [] });
  const reads = new Map<string, () => void>();
  // Each read stays open until the test ends it by its id. The single byte is the letter "A", so
  // the file counts as text and is opened, not saved.
  vi.spyOn(pool, "getBlob").mockImplementation(
    (id) => new Promise((end) => reads.set(id, () => end(new Uint8Array([65])))),
  );
  const { result } = renderHook(
    () => ({ ...useOpenEntry(pool), navigate: useNavigate(), at: useLocation().pathname }),
    { wrapper: MemoryRouter },
  );
  // The promise of `open` isn't awaited, because it settles only after `read`, which comes later.
  const choose = (name: string) => act(async () => void result.current.open(file(name), `/${name}`));
  const read = (name: string) => act(async () => reads.get(name)?.());

  await choose("one");
  await choose("two");
  expect(result.current.busyPath).toBe("two");
  // "one" ends after "two" was chosen. It is no longer the latest choice, so the address stays
  // "/".
  await read("one");
  expect(result.current.at).toBe("/");
  await read("two");
  expect([result.current.at, result.current.busyPath]).toEqual(["/two", undefined]);

  await choose("three");
  // Navigating changes the location key, whose effect forgets the choice; the read that ends
  // afterwards must not pull people back.
  await act(async () => result.current.navigate("/elsewhere"));
  await read("three");
  expect(result.current.at).toBe("/elsewhere");
});
