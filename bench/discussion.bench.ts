import type { Page } from "playwright-core";
import { BrowserSlot } from "../e2e/browser-slot";
import { ExtensionSigner } from "../e2e/extension-signer";
import { signIn } from "../e2e/sign-in";
import { person } from "../world/people";
import type { World } from "../world/world";
import type { Figure } from "./figure";
import { longestHold } from "./page-hold";

const COMMENTS = 1_000;
const people = Array.from({ length: 40 }, (_, index) => person(`neighbour ${index}`));
const someone = (index: number) => people[index % people.length] ?? person("ada");

/** Questions with some answers, one that hundreds answered, and two neighbours who each must have the last word. */
function parentOf(index: number): number | undefined {
  if (index < 300) return index % 4 === 0 ? undefined : index - (index % 4);
  return index < 700 ? 0 : index - 1;
}

/** An issue that half the village has something to say about, on the relays that hold another one of its repository. */
function publishDiscussion(world: World, neighbourIssue: string): string {
  const relays = world.relays.filter((relay) => relay.stored.query([{ ids: [neighbourIssue] }]).length > 0);
  const [other] = relays[0]?.stored.query([{ ids: [neighbourIssue] }]) ?? [];
  const repository = other?.tags.filter(([name]) => name === "a") ?? [];
  const now = Math.floor(Date.now() / 1000) - 2 * COMMENTS;
  const issue = person("ada").sign({
    kind: 1621,
    created_at: now,
    tags: [...repository, ["subject", "Which colour for the gate?"]],
    content: "It needs paint.",
  });
  const events = [issue];
  const comments = [issue];
  for (let index = 0; index < COMMENTS; index++) {
    const parent = comments[(parentOf(index) ?? -1) + 1] ?? issue;
    const comment = someone(index).sign({
      kind: 1111,
      created_at: now + index,
      content: `${"I have thought about it for **days**. ".repeat(1 + (index % 6))}\n\n- \`green\`\n- [blue](https://x.example)\n`,
      tags: [
        ["E", issue.id, "", issue.pubkey],
        ["K", "1621"],
        ["P", issue.pubkey],
        ["e", parent.id, "", parent.pubkey],
        ["k", String(parent.kind)],
        ["p", parent.pubkey],
      ],
    });
    comments.push(comment);
    const reactions = ["+", "🚀"].map((content, which) =>
      someone(index + which + 1).sign({
        kind: 7,
        created_at: now + COMMENTS + index,
        content,
        tags: [
          ["e", comment.id],
          ["p", comment.pubkey],
          ["k", "1111"],
        ],
      }),
    );
    events.push(comment, ...reactions);
  }
  for (const relay of relays) for (const event of events) relay.publish(event);
  return issue.id;
}

/** The page is driven from within: looking for elements from outside would count as its own work. */
const open = (page: Page, address: string) =>
  page.evaluate((to) => {
    history.pushState({}, "", to);
    dispatchEvent(new PopStateEvent("popstate", { state: {} }));
  }, address);

/** As far as a wheel goes, fifty times, and back to the top in one leap. */
const scroll = (page: Page) =>
  page.evaluate(async () => {
    for (let turn = 0; turn < 50; turn++) {
      window.scrollBy(0, 900);
      await new Promise((resolve) => setTimeout(resolve, 60));
    }
    window.scrollTo(0, document.body.scrollHeight);
    await new Promise((resolve) => setTimeout(resolve, 500));
    window.scrollTo(0, 0);
  });

/** What people do in a discussion of 1,000 comments with two reactions each. */
export async function measure(): Promise<Figure[]> {
  const slot = await BrowserSlot.open();
  try {
    const world = await slot.enter();
    const issues = `/${person("ada").npub}/hedgerow/issues`;
    const [neighbour] = world.relays.flatMap((relay) =>
      relay.stored
        .query([{ kinds: [1621] }])
        .filter(({ tags }) => tags.some((tag) => tag[1]?.startsWith("Pages with a colon"))),
    );
    if (!neighbour) throw new Error("The sample has no such issue");
    const discussion = publishDiscussion(world, neighbour.id);

    const page = await slot.visitor({ extension: new ExtensionSigner(person("ben")) });
    await signIn(page);
    await page.goto(`${issues}/${neighbour.id}`); // whatever else loads with a repository has loaded before
    await page.getByText("Windows line endings").waitFor();
    await page.waitForTimeout(3_000);

    const figures: Figure[] = [];
    const watch = async (name: string, action: () => Promise<unknown>, atMost = 1) =>
      figures.push({
        name: `longest time that ${name} holds the page up`,
        ms: await longestHold(page, action),
        peer: { name: "what nobody notices", ms: 100 },
        atMost,
      });
    await watch("opening it", () => open(page, `${issues}/${discussion}`));
    await page.getByText(`${COMMENTS.toLocaleString("en")} comments`).waitFor();
    await watch("scrolling through it", () => scroll(page));
    // All comments go at once, while people wait for another page anyway.
    await watch("leaving it", () => open(page, `${issues}/${neighbour.id}`), 1.5);
    await watch("coming back", () => open(page, `${issues}/${discussion}`));
    await slot.leave();
    return figures;
  } finally {
    await slot.close();
  }
}
