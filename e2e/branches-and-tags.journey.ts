import { git } from "../world/git";
import { person } from "../world/people";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { eventually, type Journeys } from "./journey";

const thicket = `${person("hiro").npub}/thicket`;

/** What real git says of each branch: its name, its commit, and how far it is from main. */
async function describeBranches(repository: string): Promise<string[][]> {
  const refs = await git(repository, ["for-each-ref", "--format=%(refname) %(objectname)", "refs/heads"]);
  return Promise.all(
    refs.split("\n").map(async (line) => {
      const [ref = "", commit = ""] = line.split(" ");
      const counts = await git(repository, [
        "rev-list",
        "--left-right",
        "--count",
        `refs/heads/main...${ref}`,
      ]);
      const [behind, ahead] = counts.split("\t").map(Number);
      return [
        ref.slice("refs/heads/".length),
        commit.slice(0, 8),
        ...(ahead ? [`${ahead} ahead`] : []),
        ...(behind ? [`${behind} behind`] : []),
        ...(behind && !ahead ? ["merged"] : []),
      ];
    }),
  );
}

export const journeys: Journeys = {
  "branches and tags are those that git has, and a signed tag shows its message": async ({
    world,
    visitor,
  }) => {
    const repository = await world.graspServers[0]?.git.repository(`${thicket}.git`);
    assert(repository);
    await git(repository, ["tag", "just-a-file", "main:README.md"]);
    const page = await visitor();
    await page.goto(`/${thicket}`);
    await page.getByRole("list", { name: "Files" }).waitFor();
    for (const { git } of world.graspServers) git.conduct.status = 503;
    await page.getByRole("link", { name: "Branches" }).click();
    await page.getByText("Some branches could not be compared.").waitFor();
    assert.equal(await page.getByText("orphaned").count(), 0);
    for (const { git } of world.graspServers) git.conduct.status = undefined;
    await page.getByRole("button", { name: "Retry now" }).click();
    const branches = await describeBranches(repository);
    const rows = page.getByRole("list", { name: "Branches" }).getByRole("listitem");
    assert.equal(await rows.count(), branches.length);
    for (const words of branches) {
      const [name = ""] = words;
      const row = rows.filter({ has: page.getByRole("link", { name, exact: true }) });
      await eventually(async () => {
        const text = (await row.innerText()).replace(/\s+/g, " ");
        for (const word of words) assert(text.includes(word), `"${text}" doesn't say "${word}"`);
        assert.equal(/ahead|behind/.test(text), words.length > 2, text);
      });
    }
    await expectAccessible(page);
    await page.getByRole("link", { name: "1 ahead" }).first().click();
    await page.getByText("is 1 commit ahead of main.").or(page.getByText("is 1 ahead and")).waitFor();

    await page.goto(`/${thicket}/tags`);
    const tags = await git(repository, ["for-each-ref", "--format=%(refname:lstrip=2)", "refs/tags"]);
    await page.getByRole("link", { name: "just-a-file" }).waitFor(); // which nobody has signed
    const names = await page.getByRole("list", { name: "Tags" }).getByRole("link").allInnerTexts();
    assert.deepEqual(names.toSorted(), tags.split("\n").toSorted());

    const [annotated = ""] = (
      await git(repository, ["for-each-ref", "--format=%(objecttype) %(refname:lstrip=2)", "refs/tags"])
    )
      .split("\n")
      .filter((line) => line.startsWith("tag "))
      .map((line) => line.slice("tag ".length));
    const subject = await git(repository, ["tag", "--list", "--format=%(contents:subject)", annotated]);
    await page.getByRole("button", { name: `Show message for ${annotated}` }).click();
    await page.getByText(subject).waitFor();
    await expectAccessible(page);

    await page.getByText("names a file, not a commit").waitFor();
    await page.getByRole("link", { name: "just-a-file" }).click();
    await page.getByText("The tag just-a-file names a file, not a commit.").waitFor();
  },
};
