/*
 * Tests how connections make way for each other: a shared one yields to a newer version, a
 * stubborn one is reported, and a transaction without end can be aborted. Each test uses a
 * database name of its own, because the in-memory database lasts for the whole run.
 */
import "fake-indexeddb/auto";
import type { DBSchema } from "idb";
import { expect, test } from "vitest";
import { abortTransactions, openObjectDatabase, sharedObjectDatabase } from "./object-database";

interface Schema extends DBSchema {
  things: { key: string; value: string };
}
const options = (version: number, name: string) => ({
  name,
  version,
  upgrade: (database: Parameters<Parameters<typeof openObjectDatabase<Schema>>[0]["upgrade"]>[0]) => {
    if (!database.objectStoreNames.contains("things")) database.createObjectStore("things");
  },
});

test("a window with a newer build is let through, and this one opens the database again when it needs it", async () => {
  const open = sharedObjectDatabase<Schema>(options(1, "shared"));
  const connection = await open();
  expect(await open()).toBe(connection);
  // Asking for version 2 sends a versionchange event to the version 1 connection, which closes
  // itself and is forgotten, so the next open() starts afresh.
  const newer = await openObjectDatabase<Schema>(options(2, "shared"));
  await newer.put("things", "value", "key");
  await expect(open()).rejects.toThrow(); // the database is newer than this build
});

test("an old connection that won't go away is named as the reason", async () => {
  const stubborn = await new Promise<IDBDatabase>((resolve) => {
    const request = indexedDB.open("blocked", 1);
    // Opened without the helper, this connection has no versionchange listener and stays open,
    // which blocks the upgrade.
    request.onsuccess = () => resolve(request.result);
  });
  const blockedMessage = "History is blocked by another window.";
  await expect(openObjectDatabase<Schema>({ ...options(2, "blocked"), blockedMessage })).rejects.toThrow(
    blockedMessage,
  );
  stubborn.close();
  const database = await openObjectDatabase<Schema>(options(2, "blocked"));
  expect(database.version).toBe(2);
});

test("what a page that is left was still writing holds up no other page", async () => {
  const database = await openObjectDatabase<Schema>(options(1, "left"));
  await database.put("things", "whole", "key");
  const { store } = database.transaction("things", "readwrite");
  // Each put is requested as soon as the one before succeeds, so the transaction never runs dry
  // and can't commit by itself.
  const writeForever = (): Promise<unknown> => store.put("half", "key").then(writeForever);
  const writing = writeForever();
  abortTransactions();
  await expect(writing).rejects.toThrow();
  // The abort rolled back every "half", and the connection itself remains usable.
  expect(await database.get("things", "key")).toBe("whole");
});
