import type { Page } from "playwright-core";
import { ACCOUNT_BOOTSTRAP_RELAYS } from "../src/device/built-in-services";
import type { Relay } from "../world/relay";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { eventually, type Journeys, notice } from "./journey";

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });

async function signUp(page: Page): Promise<void> {
  await page.goto("/");
  await button(page, "Sign up").click();
  await page.getByLabel("Display name").fill("Clementine");
  await page.keyboard.press("Enter");
  await page.getByLabel("Copy key").click();
  for (const box of await page.getByRole("checkbox").all()) await box.check();
  await button(page, "Create account").click();
  await notice(page, "Account created").waitFor();
}

/** The profiles by that name which the relay took, one for each time it said yes. */
function acceptances(relay: Relay): number {
  const [profile] = relay.stored
    .query([{ kinds: [0] }])
    .filter((event) => event.content.includes("Clementine"));
  if (!profile) return 0;
  return relay.frames.filter(({ text }) => text.startsWith(`["OK","${profile.id}",true`)).length;
}

export const journeys: Journeys = {
  "what was published arrives once on every relay, though the page was closed at once": async ({
    world,
    visitor,
  }) => {
    const [willing, busy, silent] = ACCOUNT_BOOTSTRAP_RELAYS.map((url) => world.relay(url));
    assert(willing && busy && silent);
    busy.conduct.answerEvent = () => ({ accepted: false, message: "rate-limited: slow down" });
    silent.conduct.answerEvent = () => "silence";

    const page = await visitor();
    await signUp(page);
    await eventually(() => assert.equal(acceptances(willing), 1));
    await page.close();

    const later = await page.context().newPage();
    await later.clock.install({ time: Date.now() });
    await later.goto("/");
    await later.getByRole("button", { name: "Account menu" }).click();
    await later.getByRole("menuitem", { name: "Outbox" }).click();
    const profile = later.getByRole("listitem").filter({ hasText: "Profile" });
    await profile.getByRole("button", { name: "Expand" }).click();
    const ownRelays = profile.getByRole("region", { name: "Bootstrap Relays" });
    await ownRelays.getByText("1/3").waitFor();
    const said = (relay: Relay, words: string) =>
      ownRelays.getByRole("listitem").filter({ hasText: relay.name }).getByText(words);
    await said(willing, "accepted").waitFor();
    await said(busy, "rate limited").waitFor();
    await later.clock.fastForward(10_000);
    await said(silent, "no response").waitFor();
    await expectAccessible(later);

    busy.conduct.answerEvent = silent.conduct.answerEvent = undefined;
    await later.clock.fastForward(70_000);
    await ownRelays.getByText("3/3").waitFor();
    assert.deepEqual([willing, busy, silent].map(acceptances), [1, 1, 1]);

    const dismiss = button(later, "Dismiss");
    await dismiss.first().press("Enter");
    await dismiss.and(later.locator(":focus")).waitFor(); // for the next one
  },
};
