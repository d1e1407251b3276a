import assert from "node:assert/strict";
import type { Page } from "playwright-core";
import { person } from "../world/people";
import type { World } from "../world/world";
import { expectAccessible } from "./accessibility";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Journeys } from "./journey";
import { signIn } from "./sign-in";

const fieldNotes = `/${person("ada").npub}/field-notes`;
const firstWords = "For Ada and Ben. Not secret, just not finished.";

/** Everything that scripts have stored in this browser, as one text. */
function storedText(page: Page): Promise<string> {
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

/** No other relay was told the repository's name, or the id of anything that happened in it. */
function assertNobodyElseHeard(world: World): void {
  const { relay: service } = world.privateGraspServer;
  const secrets = ["field-notes", ...service.stored.query([{}]).map(({ id }) => id)];
  const others = world.relays.filter((relay) => relay !== service);
  assert.deepEqual(
    others.filter((relay) => secrets.some((secret) => relay.heard(secret))).map(({ name }) => name),
    [],
  );
}

async function logInWithKey(page: Page, nsec: string): Promise<void> {
  await page.getByRole("main").getByRole("button", { name: "Log in", exact: true }).click();
  await page.getByRole("button", { name: "Secret Key" }).click();
  await page.getByLabel("Your secret key").fill(nsec);
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Account menu" }).waitFor();
}

export const journeys: Journeys = {
  "a member reads a private repository, and leaves nothing of it behind": async ({ world, visitor }) => {
    const { privateGraspServer } = world;
    const page = await visitor({ extension: new ExtensionSigner(person("ben")) });
    await signIn(page);
    await page.goto(fieldNotes);
    await page.getByText(firstWords).waitFor();
    const issues = page.getByRole("link", { name: /^Issues/ });
    await issues.filter({ hasText: "1" }).waitFor();
    await expectAccessible(page);
    const issue = person("ada").sign({
      kind: 1621,
      content: "They are in seed",
      tags: [["a", `30617:${person("ada").pubkey}:field-notes`]],
    });
    privateGraspServer.relay.publish(issue);
    await issues.filter({ hasText: "2" }).waitFor();
    await page.getByRole("link", { name: "places.md", exact: true }).first().click();
    await page.getByText("An owl that doesn't mind us").waitFor();
    await page.getByRole("navigation", { name: "History" }).getByRole("link", { name: "Commits" }).click();
    await page.getByRole("link", { name: "Plan the next walk" }).click();
    await page.getByRole("heading", { name: "Plan the next walk" }).waitFor();

    const [probe, ...reads] = privateGraspServer.git.requests;
    assert(probe && reads.length > 0);
    assert(privateGraspServer.git.requests.every((request) => request.authorization?.startsWith("Nostr ")));
    assert(!world.corsProxy.requests.some(({ url }) => url.includes("members-only")));
    assertNobodyElseHeard(world);

    const trail = ["field-notes", "members-only", "next walk", "An owl", "in seed"];
    const meanwhile = await storedText(page);
    assert(meanwhile.includes("private_git_relay_list") && meanwhile.includes("Ben Achterberg"));
    assert.deepEqual(
      trail.filter((trace) => meanwhile.includes(trace)),
      [],
    );

    await page.getByRole("button", { name: "Account menu" }).click();
    await page.getByRole("menuitem", { name: "Log out" }).click();
    await page.getByText("Log in to open this private repository.").waitFor();
    await eventually(async () => {
      const left = await storedText(page);
      assert(![...trail, "private_git_relay_list"].some((trace) => left.includes(trace)));
    });

    const requestCount = privateGraspServer.git.requests.length;
    await logInWithKey(page, person("chioma").nsec);
    await page.getByText("Log in to open this private repository.").waitFor({ state: "hidden" });
    await page.getByRole("heading", { name: /unavailable|not found/ }).waitFor();
    assert.equal(await issues.innerText(), "Issues");
    assert.equal(await page.getByText(firstWords).count(), 0);
    assert.equal(privateGraspServer.git.requests.length, requestCount);
  },

  "a private repository stays closed to an account that its service doesn't know": async ({
    world,
    visitor,
  }) => {
    const page = await visitor({ extension: new ExtensionSigner(person("chioma")) });
    await signIn(page);
    await page.goto(fieldNotes.replace("/field", "/members-only.example/field"));
    await page.getByText("Private repository unavailable").waitFor();
    assertNobodyElseHeard(world);
  },

  "a private repository is read from its own service or not at all": async ({ world, visitor }) => {
    world.privateGraspServer.git.conduct.allowsOtherOrigins = false;
    const page = await visitor({ extension: new ExtensionSigner(person("ben")) });
    await signIn(page);
    await page.goto(fieldNotes);
    await page.getByText("Private Git access failed").waitFor();
    assert.deepEqual(world.corsProxy.requests, []);
    world.privateGraspServer.git.conduct.allowsOtherOrigins = true;
    await page.getByRole("button", { name: "Retry now" }).click();
    await page.getByText(firstWords).waitFor();
  },
};
