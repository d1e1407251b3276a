import type { Page } from "playwright-core";
import type { World } from "../world/world";
import assert from "./assert";

/** Everything that scripts have stored in this browser, as one text. */
export function storedText(page: Page): Promise<string> {
  return page.evaluate(async () => {
    const finished = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve, reject) => {
        request.onsuccess = () => resolve(request.result);
        request.onerror = () => reject(request.error);
      });
    const asText = (_: string, value: unknown) =>
      ArrayBuffer.isView(value) ? new TextDecoder().decode(value) : value;
    const texts = [JSON.stringify(localStorage), JSON.stringify(sessionStorage)];
    for (const { name = "" } of await indexedDB.databases()) {
      const database = await finished(indexedDB.open(name));
      for (const store of database.objectStoreNames) {
        const objects = database.transaction(store).objectStore(store);
        texts.push(JSON.stringify(await finished(objects.getAllKeys()), asText));
        texts.push(JSON.stringify(await finished(objects.getAll()), asText));
      }
      database.close();
    }
    for (const name of await caches.keys()) {
      for (const request of await (await caches.open(name)).keys()) texts.push(request.url);
    }
    return texts.join("\n");
  });
}

/** All strings that the page still holds in memory. */
export async function rememberedText(page: Page): Promise<string> {
  const session = await page.context().newCDPSession(page);
  const chunks: string[] = [];
  session.on("HeapProfiler.addHeapSnapshotChunk", ({ chunk }) => chunks.push(chunk));
  await session.send("HeapProfiler.collectGarbage");
  await session.send("HeapProfiler.takeHeapSnapshot");
  await session.detach();
  const { strings }: { strings: string[] } = JSON.parse(chunks.join(""));
  return strings.join("\n");
}

/**
 * Everything that this browser asks for over HTTP, from now on, with what was signed for it. The client's own host is only
 * heard about from where its files were asked for.
 */
export function watchRequests(page: Page): string[] {
  const requests: string[] = [];
  page.context().on("request", (request) => {
    const headers = request.headers();
    const signed = Buffer.from(headers.authorization?.replace(/^Nostr /, "") ?? "", "base64");
    if (!request.url().startsWith(new URL(page.url()).origin))
      requests.push(`${request.url()} ${JSON.stringify(headers)} ${signed} ${request.postData()}`);
    else if (!request.isNavigationRequest()) requests.push(`own host, from ${headers.referer}`);
  });
  return requests;
}

/** No other server was told the names of the repository and its service, or the id of anything that is in it. */
export function assertNobodyElseHeard(
  world: World,
  requests: readonly string[] = [],
  identifier = "field-notes",
): void {
  const { relay: service } = world.privateGraspServer;
  const events = service.stored.query([{}]);
  const proposed = events
    .flatMap(({ kind, tags }) => (kind === 1618 ? tags : []))
    .filter(([name]) => name === "c");
  const secrets = [
    identifier,
    service.name,
    ...events.map(({ id }) => id),
    ...proposed.map(([, commit = ""]) => commit),
  ];
  const told = [
    ...world.relays
      .filter((relay) => relay !== service)
      .flatMap(({ name, frames }) =>
        frames.map(({ from, text }) => (from === "client" ? `${name} ${text}` : "")),
      ),
    ...requests.filter((request) => !request.startsWith(`https://${service.name}/`)),
  ];
  assert.deepEqual(
    told.filter((text) => secrets.some((secret) => text.includes(secret))),
    [],
  );
}
