import { CI_WORKFLOW_RESULT_KIND, PATCH_KIND } from "../src/events/event-kinds";
import { ciCoordinator } from "../world/ci-coordinator";
import { patchMails } from "../world/patch-mails";
import { person } from "../world/people";
import type { World } from "../world/world";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import type { Journeys } from "./journey";

const [ada, dmitri] = [person("ada"), person("dmitri")];
const path = `${ada.npub}/hedgerow`;

/** The series that the sample has as a branch, sent anew with some words of its last patch replaced. */
async function publishSeries(
  world: World,
  words: string,
  others: string,
): Promise<{ rootId: string; firstCommit: string; lastCommit: string }> {
  const [server] = world.graspServers;
  assert(server);
  const folder = await server.git.repository(`${path}.git`);
  const [first, second] = await patchMails(folder, "main..refs/patch/quiet");
  assert(first && second);
  assert(second.content.includes(words));
  const repository = ["a", `30617:${ada.pubkey}:hedgerow`];
  const root = dmitri.sign({ ...first, kind: PATCH_KIND, tags: [repository, ["t", "root"], ...first.tags] });
  const last = dmitri.sign({
    kind: PATCH_KIND,
    content: second.content.replace(words, others),
    tags: [repository, ["e", root.id, "", "root"], ["e", root.id, "", "reply"], ...second.tags],
  });
  server.relay.publish(root);
  server.relay.publish(last);
  const [firstCommit, lastCommit] = [first, second].map(
    ({ tags }) => tags.find(([name]) => name === "commit")?.[1] ?? "",
  ) as [string, string];
  return { rootId: root.id, firstCommit, lastCommit };
}

export const journeys: Journeys = {
  "a patch shows as the commit that it gives, and tells when that isn't the one it names": async ({
    world,
    visitor,
  }) => {
    const { rootId, firstCommit } = await publishSeries(world, "speaks only", "speaks just");
    const page = await visitor();
    await page.goto(`/${path}/prs/${rootId}/commits`);
    const commits = page.getByRole("list", { name: "Commits" });
    await commits.getByRole("link", { name: "Mention --quiet in the readme" }).click();
    await page.getByRole("heading", { name: "Applied diff" }).waitFor();
    await page.getByRole("region", { name: "README.md" }).getByRole("button", { name: "README.md" }).click();
    await page.getByText("speaks just when something is wrong").waitFor();
    await page.getByRole("button", { name: "hash differs" }).click();
    await page.getByRole("dialog").getByRole("heading", { name: "Commit hash differs" }).waitFor();
    await expectAccessible(page);
    await page.keyboard.press("Escape");

    await page.getByRole("link", { name: firstCommit.slice(0, 8) }).click();
    await page.getByRole("heading", { name: "Say nothing with --quiet", level: 1 }).last().waitFor();
    await page.getByRole("heading", { name: "Applied diff" }).waitFor();
    await page.getByText("checking").waitFor({ state: "detached" });
    assert.equal(await page.getByRole("button", { name: "hash differs" }).count(), 0);
  },

  "a green tick for the commit that patches name doesn't pass for one of the patches": async ({
    world,
    visitor,
  }) => {
    const { rootId, lastCommit } = await publishSeries(world, "speaks only", "speaks just");
    const tags = [
      ["a", `30617:${ada.pubkey}:hedgerow`],
      ["E", rootId],
      ["c", lastCommit],
      ["w", "ci.yml"],
      ["conclusion", "success"],
    ];
    world.graspServers[0]?.relay.publish(ciCoordinator.sign({ kind: CI_WORKFLOW_RESULT_KIND, tags }));
    const page = await visitor();
    await page.goto(`/${path}/prs/${rootId}`);
    const checks = page.getByRole("region", { name: "Checks" });
    await checks.getByText("1 successful").waitFor();
    await checks.getByText(/^These patches give another commit than \w{8}, which was checked/).waitFor();
    await expectAccessible(page);
  },

  "a patch that doesn't fit shows as it was sent, beside all that does": async ({ world, visitor }) => {
    const { rootId } = await publishSeries(world, "hedgerow --watch", "hedgerow --look");
    const page = await visitor();
    await page.goto(`/${path}/prs/${rootId}/files`);
    await page.getByRole("button", { name: "Couldn't cleanly apply patch" }).click();
    await page.getByText("1 file failed — showing raw patch diff").waitFor();
    await page.getByText("Showing 2 changed files").waitFor();
    await expectAccessible(page);
    await page.getByRole("link", { name: "patch 2" }).click();
    await page.getByRole("heading", { name: "Original patch diff" }).waitFor();
    await page.getByText("Patch failed to apply for README.md").waitFor();
    await expectAccessible(page);
  },
};
