import { neventEncode } from "nostr-tools/nip19";
import type { Page } from "playwright-core";
import { ciCoordinator, ciProvider } from "../world/ci-coordinator";
import { type Person, person } from "../world/people";
import { FULL_LOG_PATH } from "../world/sample/ci-runs";
import type { World } from "../world/world";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Journeys, notice } from "./journey";
import { signIn } from "./sign-in";

const ada = person("ada");
const hedgerow = `30617:${ada.pubkey}:hedgerow`;
const actions = `/${ada.npub}/hedgerow/actions`;
const now = () => Math.floor(Date.now() / 1000);

/** Says something about CI for hedgerow, where its relays tell of it. */
function publish(world: World, author: Person, kind: number, tags: string[][], content = "") {
  const event = author.sign({ kind, content, tags: [["a", hedgerow], ...tags] });
  for (const { relay } of world.graspServers) relay.publish(event);
  return event;
}

const runOf = (page: Page, workflow: string) =>
  page.getByRole("region", { name: "Actions" }).getByRole("listitem").filter({ hasText: workflow });

export const journeys: Journeys = {
  "a run is followed from the queue to its failure, and its log read to the beginning": async ({
    world,
    visitor,
  }) => {
    const page = await visitor();
    await page.goto(actions);
    const about = [
      ["w", ".ci/nightly.yml"],
      ["queued_at", String(now())],
    ];
    const progress = (...tags: string[][]) =>
      publish(world, ciCoordinator, 39842, [
        ["d", "n1"],
        ...about,
        ...tags,
        ["expiration", String(now() + 600)],
      ]);
    progress(["status", "queued"], ["queue", "3"]);
    const run = runOf(page, "nightly.yml");
    await run.getByText("Queued", { exact: true }).first().waitFor();
    await run.getByRole("button", { name: "Expand workflow run" }).click();
    await run.getByText(/queue position 3/).waitFor();

    await new Promise((resolve) => setTimeout(resolve, 1100)); // relays keep the newer one, by the second
    progress(["status", "in_progress"], ["started_at", String(now())], ["in-progress", "build"]);
    await run.getByText("Running", { exact: true }).waitFor();
    await run.getByText("build", { exact: true }).waitFor();

    const tail = Array.from({ length: 60 }, (_, i) => `\x1b[2mstep ${i + 1}\x1b[22m of the tail\n`).join("");
    const head = Array.from({ length: 300 }, (_, i) => `step ${i + 1} of the beginning\n`).join("");
    world.ciLogs.logs.set("/nightly.log", head + tail);
    world.ciLogs.conduct.status = 404;
    const job = publish(
      world,
      ciProvider,
      9841,
      [
        ["job", "build"],
        ["conclusion", "failure"],
        ["exit_code", "2"],
        ["logs", `${world.origin("windrow-logs")}/nightly.log`],
      ],
      `[log-tail omitted=${head.length}]\n${tail}`,
    );
    publish(world, ciCoordinator, 9842, [...about, ["r", "n1"], ["conclusion", "failure"], ["q", job.id]]);
    await run.getByText("Failure", { exact: true }).waitFor();
    await run.getByText("exit 2").waitFor(); // whoever opened it while it was queued still has it open
    await run.getByRole("button", { name: "Show log" }).click();
    await run.getByText("Could not fetch the full log. Showing the saved tail. (HTTP 404)").waitFor();

    const log = run.getByRole("region", { name: "Log" });
    await log.hover();
    await page.mouse.wheel(0, -200);
    const lineInView = () =>
      log.evaluate((box) => {
        const { bottom, left } = box.getBoundingClientRect();
        const range = document.caretRangeFromPoint(left + 20, bottom - 30);
        const text = range?.startContainer.textContent ?? "";
        return text.slice(text.lastIndexOf("\n", (range?.startOffset ?? 1) - 1) + 1).split("\n")[0];
      });
    const line = await eventually(async () => {
      const shown = await lineInView();
      assert.match(shown ?? "", /^step \d+ of the tail$/);
      assert.notEqual(shown, "step 59 of the tail");
      assert.notEqual(shown, "step 60 of the tail");
      return shown;
    });
    delete world.ciLogs.conduct.status;
    await run.getByRole("button", { name: "Retry now" }).click();
    await log.getByText("step 1 of the beginning").waitFor();
    assert.equal(await lineInView(), line);
    const asked = world.ciLogs.requests.at(-1);
    assert.deepEqual(asked, { path: "/nightly.log", cookie: undefined, referer: undefined });
    assert(!world.ciLogs.requests.some(({ path }) => path === FULL_LOG_PATH));
  },

  "a maintainer has a workflow run again": async ({ world, visitor }) => {
    world.ciCoordinator.conclusion = "failure";
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    await page.goto(actions);
    const release = runOf(page, "release.yml");
    await release.getByRole("button", { name: "Expand workflow run" }).click();
    await release.getByRole("button", { name: "Retry workflow" }).click();
    await notice(page, "Workflow retry requested").waitFor();
    const again = runOf(page, "manual").filter({ hasText: "Failure" });
    await again.getByRole("button", { name: "Expand workflow run" }).click();
    await again.getByText("Manual replay").waitFor();
    await again.getByRole("button", { name: "Maintainer-directed. Open CI trust context" }).waitFor();
  },

  "a stranger's green run passes for nobody else's": async ({ world, visitor }) => {
    const stranger = person("impostor");
    const request = publish(world, ada, 9840, [
      ["p", ciCoordinator.pubkey],
      ["w", ".ci/audit.yml"],
    ]);
    const claims = [request.id, "f".repeat(64)].map((id) => ["q", id, "", ada.pubkey, "manual-trigger"]);
    for (const [i, claim] of claims.entries())
      publish(world, stranger, 9842, [["w", `.ci/audit-${i}.yml`], ["conclusion", "success"], claim]);
    const page = await visitor();
    await page.goto(actions);
    for (const workflow of ["audit-0.yml", "audit-1.yml"])
      await runOf(page, workflow)
        .getByRole("button", { name: "No known context. Open CI trust context" })
        .waitFor();
    assert.equal(await runOf(page, "audit").getByText("Requested by").count(), 0);

    // Where somebody who might know doesn't answer, not knowing says less.
    const [silent] = world.graspServers;
    assert(silent);
    silent.down = true;
    const later = await visitor();
    await later.goto(actions);
    await runOf(later, "audit-0.yml")
      .getByRole("button", { name: "Context incomplete. Open CI trust context" })
      .waitFor();
  },

  "what a CI service runs for a fork says nothing about the commits it was made from": async ({
    world,
    visitor,
  }) => {
    const results = world.graspServers[0]?.relay.stored.query([{ kinds: [9842] }]) ?? [];
    const hasTag = (name: string, value: string) => (event: (typeof results)[number]) =>
      event.tags.some((tag) => tag[0] === name && tag[1] === value);
    const [failed] = results.filter(hasTag("conclusion", "failure")).filter(hasTag("o", "push"));
    assert(failed);
    const fork = `30617:${person("somebody").pubkey}:hedgerow`;
    const changed: Record<string, string> = { a: fork, conclusion: "success", queued_at: String(now()) };
    const tags = failed.tags.map(([name = "", value = "", ...rest]) => [
      name,
      changed[name] ?? value,
      ...rest,
    ]);
    for (const { relay } of world.graspServers) relay.publish(ciCoordinator.sign({ kind: 9842, tags }));
    const page = await visitor();
    await page.goto(`/${ada.npub}/hedgerow/commits`);
    const marks = page.getByRole("link", { name: /Open CI details$/ });
    await marks.and(page.getByLabel("1 failed. Maintainer-directed.")).waitFor();
  },

  "the page of a commit says what the project's own CI found, also while it is only proposed": async ({
    world,
    visitor,
  }) => {
    const results = world.graspServers[0]?.relay.stored.query([{ kinds: [9842] }]) ?? [];
    const [commit, proposed] = ["timed_out", "pull_request"].map((word) =>
      results
        .find(({ tags }) => tags.some(([, value]) => value === word))
        ?.tags.find(([name]) => name === "c")
        ?.at(1),
    );
    assert(commit && proposed);
    const about = [
      ["c", commit],
      ["w", ".ci/invented.yml"],
    ];
    publish(world, person("impostor"), 9842, [...about, ["conclusion", "failure"]]);
    const page = await visitor();
    await page.goto(`/${ada.npub}/hedgerow/commit/${commit}`);
    const checks = page.getByRole("region", { name: "Checks" });
    await checks.getByText("Not counted: 1 failed").waitFor();
    await checks.getByRole("button", { name: /ci\.yml/, expanded: true }).waitFor();
    await checks.getByRole("button", { name: /invented\.yml/, expanded: false }).waitFor();

    await page.goto(`/${ada.npub}/hedgerow/commit/${proposed}`);
    await checks.getByText(/^1 (successful|failed)$/).waitFor();
  },

  "people on a phone come from a run to its commit, and by a link to the run as well": async ({
    world,
    visitor,
  }) => {
    const page = await visitor({ phone: true });
    await page.goto(actions);
    await runOf(page, "release.yml")
      .getByRole("link", { name: /^Checks of commit/ })
      .click();
    const checks = page.getByRole("region", { name: "Checks" });
    await checks.getByText("release.yml").waitFor();
    const { pathname, hash } = new URL(page.url());

    const [result] =
      world.graspServers[0]?.relay.stored
        .query([{ kinds: [9842] }])
        .filter(({ tags }) => tags.some(([name, value]) => name === "w" && value?.endsWith("release.yml"))) ??
      [];
    assert(result);
    // Only the repository's own relays have it.
    const [host] = world.services.DEFAULT_GRASP_SERVERS;
    await page.goto(`/${neventEncode({ id: result.id, relays: [`wss://${host}`] })}`);
    await checks.getByText("release.yml").waitFor();
    assert.equal(new URL(page.url()).hash, hash);
    assert(new URL(page.url()).pathname.endsWith(pathname.slice(pathname.indexOf("/commit/"))));
  },

  "relays that can't be read don't pass for a repository without runs": async ({ world, visitor }) => {
    for (const server of world.graspServers) server.down = true;
    const page = await visitor();
    await page.goto(`/${person("grace").npub}/tidewater/actions`); // no other relay knows of runs there
    await page.getByText("No workflow runs found, but some relays could not be read.").waitFor();
  },

  "no flood of strangers' runs hides those of the service that maintainers asked for": async ({
    world,
    visitor,
  }) => {
    const stranger = person("impostor");
    for (const { relay } of world.graspServers) relay.conduct.maxPage = 30;
    for (let i = 0; i < 60; i++) {
      const job = publish(world, stranger, 9841, [["job", `flood-${i}`]]);
      publish(world, stranger, 9842, [
        ["w", `.ci/flood-${i}.yml`],
        ["conclusion", "success"],
        ["q", job.id],
      ]);
    }
    const page = await visitor();
    await page.goto(actions);
    await page.getByRole("searchbox", { name: "Search workflow runs" }).fill("release.yml");
    const release = runOf(page, "release.yml");
    await release.getByRole("button", { name: "Expand workflow run" }).click();
    await release.getByText("Executed by").filter({ visible: true }).first().waitFor();
  },
};
