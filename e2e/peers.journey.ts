import { createHash } from "node:crypto";
import type { Page } from "playwright-core";
import { person } from "../world/people";
import assert from "./assert";
import type { Journeys } from "./journey";

/** What a page's script gets from an address: the status, or that the browser kept the answer back. */
const statusIn = (
  page: Page,
  url: string,
  init?: { method: string; body: string; headers?: Record<string, string> },
) =>
  page.evaluate(
    ([address, options]) =>
      fetch(address, options).then(
        (response) => response.status,
        () => "blocked",
      ),
    [url, init] as const,
  );

// A fault here would make other journeys fail, or pass, for the wrong reason.
export const journeys: Journeys = {
  "pages reach the git hosts, media servers and names of the world as browsers allow it": async ({
    world,
    visitor,
  }) => {
    const page = await visitor();
    await page.goto("/robots.txt");
    const [grasp] = world.graspServers;
    assert(grasp);
    const repository = `https://${grasp.relay.name}/${person("ada").npub}/hedgerow.git`;
    const refs = `${repository}/info/refs?service=git-upload-pack`;
    assert.equal(await statusIn(page, refs), 200);
    grasp.git.conduct.allowsOtherOrigins = false;
    assert.equal(await statusIn(page, refs), "blocked");
    const proxied = refs.replace("https:/", world.services.CORS_PROXY_URL);
    assert.equal(await statusIn(page, proxied), 200);
    assert.deepEqual(world.corsProxy.requests, [{ url: refs, authorization: undefined }]);
    grasp.down = true;
    assert.equal(await statusIn(page, proxied), 502);

    const vault = `${world.origin("members-only")}/${person("ada").npub}/field-notes.git`;
    assert.equal(await statusIn(page, vault), 401);

    const [first, second] = world.blossomServers;
    assert(first && second);
    const picture = "a picture";
    const hash = createHash("sha256").update(picture).digest("hex");
    const permissionFor = (x: string) => {
      const expiration = String(Math.floor(Date.now() / 1000) + 60);
      const tags = Object.entries({ t: "upload", x, expiration });
      const permission = JSON.stringify(person("ada").sign({ kind: 24242, tags }));
      return { authorization: `Nostr ${Buffer.from(permission).toString("base64")}` };
    };
    const [origin, otherOrigin] = world.services.DEFAULT_BLOSSOM_SERVERS;
    const upload = { method: "PUT", body: picture };
    assert.equal(await statusIn(page, `${origin}/upload`, upload), 401);
    const wrong = { ...upload, headers: permissionFor("0".repeat(64)) };
    assert.equal(await statusIn(page, `${origin}/upload`, wrong), 401);
    assert.equal(await statusIn(page, `${origin}/upload`, { ...upload, headers: permissionFor(hash) }), 200);
    const mirror = {
      method: "PUT",
      headers: permissionFor(hash),
      body: JSON.stringify({ url: `${origin}/${hash}` }),
    };
    assert.equal(await statusIn(page, `${otherOrigin}/mirror`, mirror), 200);
    assert.equal(second.blobs.get(hash)?.bytes.toString(), picture);

    const name = await page.evaluate(async () => {
      const answer = await fetch("https://people.example/.well-known/nostr.json?name=ada");
      return answer.json();
    });
    assert.deepEqual(name, { names: { ada: person("ada").pubkey } });
  },
};
