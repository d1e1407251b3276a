import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { GitAuthorizationProvider } from "../access/git-authorization";
import { GitObjectCache } from "../cache/object-cache";
import { CorsProxyResolver } from "./cors-proxy";
import { encodePktLine, FLUSH } from "./pkt-lines";
import { ServerAccess } from "./server-access";

const refs = encodePktLine(`${"a".repeat(40)} HEAD\0shallow\n`) + FLUSH;
const remote = "https://git.example/a.git";
const blocked = () => Promise.reject(new TypeError("Failed to fetch"));
let scopes = 0;
let access: ServerAccess;

/** With a cache of its own. */
function makeAccess({
  proxy = null as string | null,
  provider = undefined as GitAuthorizationProvider | undefined,
} = {}) {
  const cache = new GitObjectCache(`test${scopes++}`);
  return new ServerAccess(cache, new CorsProxyResolver(proxy), provider);
}

/** Answers by address; what is not listed is blocked. */
function play(answers: Record<string, () => Promise<Response> | Response>) {
  const asked: string[] = [];
  vi.stubGlobal("fetch", async (address: string) => {
    const base = address.replace("/info/refs?service=git-upload-pack", "");
    asked.push(base);
    return (answers[base] ?? blocked)();
  });
  return asked;
}

beforeEach(() => {
  access = makeAccess();
});
afterEach(() => {
  access.dispose();
  vi.unstubAllGlobals();
});

test("one who gives up does not take the answer from others", async () => {
  const asked = play({ [remote]: () => new Response(refs) });
  const impatient = new AbortController();
  const first = access.fetchInfoRefs(remote, impatient.signal);
  const second = access.fetchInfoRefs(remote);
  impatient.abort();
  await expect(first).rejects.toMatchObject({ name: "AbortError" });
  expect((await second).refs.size).toBe(1);
  expect(asked).toHaveLength(1);
  access.dispose();
  await expect(access.fetchInfoRefs(remote)).rejects.toMatchObject({ name: "AbortError" });
});

test("a clone URL is read that somebody copied with their name and password in it", async () => {
  const asked = play({ [remote]: () => new Response(refs) });
  const copied = "https://ada:secret@git.example/a.git/";
  expect((await access.fetchInfoRefs(copied)).refs.size).toBe(1);
  const post = await access
    .reach(copied)
    .then((server) => access.send(server, access.lifecycleSignal, async (to) => to.url));
  expect([...asked, post]).toEqual([remote, remote]);
});

test("a refused token is renewed once", async () => {
  let tokens = 0;
  const seen: (string | null)[] = [];
  const member = makeAccess({
    provider: {
      accessScope: "private:ada",
      canAuthorize: () => true,
      getAuthorization: async () => `token ${tokens}`,
      invalidateAuthorization: () => {
        tokens++;
      },
    },
  });
  vi.stubGlobal("fetch", async (_: string, init?: RequestInit) => {
    const token = new Headers(init?.headers).get("Authorization");
    seen.push(token);
    return token === "token 1" ? new Response(refs) : new Response("", { status: 401 });
  });
  expect((await member.fetchInfoRefs(remote)).refs.size).toBe(1);
  expect(seen).toEqual(["token 0", "token 1"]);
  tokens = 5;
  member.cache.invalidateInfoRefs(remote);
  await expect(member.fetchInfoRefs(remote)).rejects.toMatchObject({ kind: "unauthorized" });
  expect(seen.slice(2)).toEqual(["token 5", "token 6"]);
});

describe("when the list of refs can't be read", () => {
  test("a server that refused for good is not asked again until somebody retries", async () => {
    const asked = play({ [remote]: () => new Response("", { status: 404, statusText: "Not Found" }) });
    const message = `Permanent HTTP error for ${remote}: HTTP 404 from Git info/refs: Not Found`;
    for (let i = 0; i < 2; i++) {
      await expect(access.fetchInfoRefs(remote)).rejects.toMatchObject({ message, kind: "http-error" });
    }
    expect(asked).toHaveLength(1);
    access.resetReadFailures();
    await expect(access.reach(remote)).rejects.toThrow(message);
    expect(asked).toHaveLength(2);
  });

  test("a host that blocks web pages is read through the proxy from then on", async () => {
    const viaProxy = "https://proxy.example/git.example/a.git";
    const asked = play({ [viaProxy]: () => new Response(refs) });
    const proxied = makeAccess({ proxy: "https://proxy.example" });
    expect((await proxied.fetchInfoRefs(remote)).capabilities).toEqual(["shallow"]);
    proxied.cache.invalidateInfoRefs(remote);
    await proxied.fetchInfoRefs(remote);
    expect(asked).toEqual([remote, viaProxy, viaProxy]);
    expect(proxied.cors.originNeedsProxy("https://git.example/b.git")).toBe(true);
  });

  test.each([
    [
      "blocked both ways",
      {},
      "cors-blocked",
      `Both direct and proxy fetch failed for ${remote}: Failed to fetch`,
    ],
    [
      "down, as the proxy tells",
      { "https://proxy.example/git.example/a.git": () => new Response("", { status: 502 }) },
      "proxy-error",
      `Both direct and proxy fetch failed for ${remote}: HTTP 502`,
    ],
    [
      "missing, as the proxy tells",
      { "https://proxy.example/git.example/a.git": () => new Response("", { status: 404 }) },
      "http-error",
      `Both direct and proxy fetch failed for ${remote}: HTTP 404`,
    ],
    [
      "a page",
      { [remote]: () => new Response("<html>") },
      "not-git",
      `No git data returned from ${remote} (server`,
    ],
    [
      "a page from the proxy",
      { "https://proxy.example/git.example/a.git": () => new Response("<html>") },
      "proxy-error",
      `No git data returned from ${remote} via proxy (server`,
    ],
    [
      "down",
      { [remote]: () => Promise.reject(new TypeError("net::ERR_CONNECTION_REFUSED")) },
      "network",
      `Permanent HTTP error for ${remote}: net::ERR_CONNECTION_REFUSED`,
    ],
  ])("%s is remembered", async (_, answers, kind, message) => {
    const asked = play(answers);
    const proxied = makeAccess({ proxy: "https://proxy.example" });
    const failure = await proxied.fetchInfoRefs(remote).catch((error) => error);
    expect(failure).toMatchObject({ kind });
    expect(failure.message).toContain(message);
    const soFar = asked.length;
    await expect(proxied.fetchInfoRefs(remote)).rejects.toBe(failure);
    expect(asked).toHaveLength(soFar);
  });

  test("without a proxy, a blocked read is worth another try", async () => {
    const asked = play({});
    for (let i = 0; i < 2; i++) await expect(access.fetchInfoRefs(remote)).rejects.toThrow("Failed to fetch");
    expect(asked).toEqual([remote, remote]);
  });
});
