/*
 * Measures how long the inbox of a person with 10,000 notifications blocks the page while it is
 * opened, while single notifications are marked and while all are marked. It fills a relay first,
 * then signs the person in, opens the inbox and loads the older parts until no more are offered,
 * so that marking works on the full list. Each kind of step collects its times in a list, and the
 * smallest one becomes the figure.
 */
import type { Page } from "playwright-core";
import { DEFAULT_EXTRA_RELAYS } from "@/device/built-in-services";
import { BrowserSlot } from "../e2e/browser-slot";
import { ExtensionSigner } from "../e2e/extension-signer";
import { signIn } from "../e2e/sign-in";
import { person } from "../world/people";
import type { World } from "../world/world";
import type { Figure } from "./figure";
import { longestHold } from "./page-hold";

const noor = person("noor");
const threads = 1000;
const answers = 10_000;

/** Ten answers to each of the person's issues. */
function addAnswers(world: World): void {
  const relay = world.relay(DEFAULT_EXTRA_RELAYS[0] ?? "");
  const friends = ["ada", "ben", "chioma", "grace", "hiro"].map(person);
  for (let thread = 0; thread < threads; thread++) {
    const issue = noor.sign({ kind: 1621, tags: [["subject", `Leak ${thread}`]], content: "It rains in." });
    relay.publish(issue);
    // Steps of 1,000 give each issue ten answers: issue 3 gets the numbers 3, 1003 and so on up to
    // 9003. As 1,000 is a multiple of the five friends, all ten come from the same friend, and
    // each number has a minute of its own.
    for (let answer = thread; answer < answers; answer += threads) {
      const tags = [
        ["E", issue.id, "", noor.pubkey],
        ["K", "1621"],
        ["P", noor.pubkey],
        ["e", issue.id, "", noor.pubkey],
        ["k", "1621"],
        ["p", noor.pubkey],
      ];
      const content = "The same here. ".repeat(10);
      const created_at = 1_700_000_000 + answer * 60;
      const comment = friends[answer % friends.length]?.sign({ kind: 1111, created_at, tags, content });
      if (comment) relay.publish(comment);
    }
  }
}

const row = (page: Page) => page.getByRole("list", { name: "Notifications" }).getByRole("listitem").first();

async function openInbox(page: Page): Promise<void> {
  await page.getByRole("banner").getByRole("link", { name: "Notifications" }).click();
  await row(page).waitFor();
}

/** Relays give out older notifications a part at a time. */
async function loadAll(page: Page): Promise<void> {
  const isLoading = page.getByText("Loading older notifications");
  const more = page.getByRole("button", { name: "Load more" });
  // The loading text has to go first, since isVisible looks once and doesn't wait; a look during
  // loading could end the loop with parts still to come.
  for (;;) {
    await isLoading.waitFor({ state: "hidden" });
    if (!(await more.isVisible())) return;
    await more.click();
  }
}

/** The inbox of somebody with 10,000 notifications. */
export async function measure(): Promise<Figure[]> {
  const slot = await BrowserSlot.open();
  try {
    addAnswers(await slot.enter());
    const page = await slot.visitor({ extension: new ExtensionSigner(noor) });
    await signIn(page);
    await openInbox(page);
    await loadAll(page);
    const holds = { opening: [] as number[], marking: [] as number[], all: [] as number[] };
    for (let turn = 0; turn < 3; turn++) {
      const button = row(page).getByRole("button", { name: "Mark as" });
      holds.marking.push(await longestHold(page, () => button.click()));
    }
    const markAll = page.getByRole("button", { name: "Mark all read" });
    holds.all.push(await longestHold(page, () => markAll.click()));
    for (let turn = 0; turn < 3; turn++) {
      // A full load of another page drops the inbox, and the pause keeps the start of the app out
      // of the measured time.
      await page.goto("/about");
      await page.waitForTimeout(3000); // it starts
      holds.opening.push(await longestHold(page, () => openInbox(page)));
    }
    await slot.leave();
    const figure = (name: string, times: readonly number[], atMost: number): Figure => ({
      name: `longest time that ${name} holds the page up`,
      ms: Math.min(...times),
      peer: { name: "what nobody notices", ms: 50 },
      atMost,
    });
    return [
      figure("opening the inbox", holds.opening, 2),
      figure("marking a notification", holds.marking, 1),
      figure("marking all", holds.all, 2),
    ];
  } finally {
    await slot.close();
  }
}
