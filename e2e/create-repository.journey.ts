import { mkdtemp, readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { git } from "../world/git";
import type { GraspServer } from "../world/grasp-server";
import { person } from "../world/people";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Journeys } from "./journey";
import { assertNobodyElseHeard, storedText, watchRequests } from "./secrecy";
import { signIn } from "./sign-in";

const ada = person("ada");

async function fillIn(page: Page, name: string): Promise<void> {
  await page.getByRole("button", { name: "Create repository" }).click();
  await page.getByLabel("Repository name").fill(name);
  await page.getByLabel("Description").fill("What grows at the water’s edge");
}

/** Clones a repository from one of its servers, checks every object, and gives its README. */
async function readClone(server: GraspServer | undefined, path: string): Promise<string> {
  assert(server);
  const clone = await mkdtemp(join(tmpdir(), "clone-"));
  await git(clone, ["clone", "-q", await server.git.repository(path), "."]);
  await git(clone, ["fsck", "--strict"]);
  return readFile(join(clone, "README.md"), "utf8");
}

export const journeys: Journeys = {
  "a new repository, which others can clone": async ({ world, visitor }) => {
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    await fillIn(page, "hedgerow");
    await expectAccessible(page);
    await page.getByRole("button", { name: "Create Repository" }).click();
    await page.getByText("already belongs to a different repository").waitFor();
    await page.getByRole("button", { name: "Back" }).click(); // to what was typed
    await page.getByLabel("Repository name").fill("reed//bed"); // no server could keep it
    await page.getByText("Put something before and after each slash").waitFor();
    assert(await page.getByRole("button", { name: "Create Repository" }).isDisabled());
    await page.getByLabel("Repository name").fill("reed bed");
    await page.getByText("reed-bed").waitFor();
    await page.getByRole("button", { name: "Create Repository" }).click();
    await page.getByRole("link", { name: "View Repository" }).click();
    await page.waitForURL("**/reed-bed");
    await page.getByRole("heading", { name: "reed bed" }).last().waitFor();
    assert.equal(
      await readClone(world.graspServers[0], `${ada.npub}/reed-bed.git`),
      "# reed bed\n\nWhat grows at the water’s edge\n",
    );
  },

  "whoever deletes a first try, which had got stuck half-way, can use its name again": async ({
    world,
    visitor,
  }) => {
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    for (const server of world.graspServers) server.git.conduct.status = 500;
    await fillIn(page, "marsh");
    await page.getByRole("button", { name: "Create Repository" }).click();
    await page.getByText("Git push failed on all servers:").waitFor();
    for (const server of world.graspServers) delete server.git.conduct.status;
    await page.goto(`/${ada.npub}/marsh/settings`);
    await page.getByRole("button", { name: "Delete repository" }).click();
    await expectAccessible(page);
    await page.getByRole("button", { name: "Delete entire repository" }).click();
    await page.waitForURL(/\?tab=repositories$/);
    await page.goto("/");
    await fillIn(page, "marsh");
    await page.getByRole("button", { name: "Create Repository" }).click();
    await page.getByRole("link", { name: "View Repository" }).click();
    await page.getByText("What grows at the water’s edge").first().waitFor();
  },

  "a server that is away while a repository is made hears of it once it is back": async ({
    world,
    visitor,
  }) => {
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    const [, server] = world.graspServers;
    assert(server);
    server.down = true;
    await fillIn(page, "marsh");
    await page.getByRole("button", { name: "Create Repository" }).click();
    await page.getByText(`${server.relay.name} didn’t take the code.`).waitFor();
    server.down = false;
    await page.evaluate(() => window.dispatchEvent(new Event("online")));
    const announcement = { kinds: [30617], authors: [ada.pubkey], "#d": ["marsh"] };
    await eventually(() => assert.equal(server.relay.stored.query([announcement]).length, 1));
  },

  "a push that every server refuses can be tried again, also after a reload": async ({ world, visitor }) => {
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    const refuse = (status: number | undefined) => {
      for (const server of world.graspServers) server.git.conduct.status = status;
    };
    refuse(500);
    await fillIn(page, "marsh");
    await page.getByRole("button", { name: "Create Repository" }).click();
    await page.getByText("Git push failed on all servers:").waitFor();
    await page.getByRole("button", { name: "Retry Push" }).waitFor();

    await page.reload();
    refuse(undefined);
    await fillIn(page, "marsh");
    await page.getByRole("button", { name: "Create Repository" }).click();
    await page.getByRole("heading", { name: "Repository created" }).waitFor();
    assert.match(await readClone(world.graspServers[0], `${ada.npub}/marsh.git`), /^# marsh\n/);
  },

  "a private repository, of which only its own service knows": async ({ world, visitor }) => {
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    const requests = watchRequests(page);
    await fillIn(page, "hidden spring");
    await page.getByRole("checkbox", { name: "Private repository" }).click();
    await page.getByRole("button", { name: "Create Repository" }).click();
    await page.getByRole("link", { name: "View Repository" }).click();
    await page.getByRole("heading", { name: "hidden spring" }).last().waitFor();
    const stranger = await visitor();
    await stranger.goto("/");
    const strangersRequests = watchRequests(stranger);
    await stranger.goto(new URL(page.url()).pathname);
    await stranger.getByText("Log in to open a repository on a private Git service.").waitFor();
    assert.match(
      await readClone(world.privateGraspServer, `${ada.npub}/hidden-spring.git`),
      /^# hidden spring/,
    );
    await page.goto("/"); // where new repositories are listed, and asked about
    await page.getByRole("link", { name: "hedgerow" }).first().waitFor();
    assertNobodyElseHeard(world, [...requests, ...strangersRequests], "hidden-spring");
    const stored = await storedText(page);
    const events = world.privateGraspServer.relay.stored.query([
      { authors: [ada.pubkey], "#d": ["hidden-spring"] },
    ]);
    assert.equal(events.length, 2);
    for (const secret of ["hidden", ...events.map(({ id }) => id)]) assert(!stored.includes(secret), secret);
  },
};
