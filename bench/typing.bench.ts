import { npubEncode } from "nostr-tools/nip19";
import type { Page } from "playwright-core";
import { BrowserSlot } from "../e2e/browser-slot";
import { ExtensionSigner } from "../e2e/extension-signer";
import { signIn } from "../e2e/sign-in";
import { person } from "../world/people";
import { addAnthill } from "./anthill";
import type { Figure } from "./figure";
import { longestHold } from "./page-hold";
import { pubkeyOf, rememberEvents } from "./remembered-events";

const knownPeople = 2000;
const ada = person("ada");

const profiles = Array.from({ length: knownPeople }, (_, i) => ({
  kind: 0,
  pubkey: pubkeyOf(i),
  content: JSON.stringify({
    name: `ant${i}`,
    display_name: `Ant ${i} of the Hill`,
    about: "Busy. ".repeat(20),
  }),
}));

const long = "The ants carry leaves, and #some of them `sing`. ".repeat(100);
const tasks: Record<string, [before: string, typed: string]> = {
  "a comment": ["", "It went into the hill and came out with a leaf."],
  "the name of one of 2,000 people": ["Ask ", "@ant 1@ant1999"],
  "the title of one of 5,000 issues": ["See ", "#tunnel #4999"],
  "at the end of 5,000 characters": [long, "and #more @ant12"],
};

/** Opens an issue as after a reload, and gives the longest time for which each task holds the page up. */
async function typeEverything(page: Page, issuePath: string): Promise<number[]> {
  await page.goto(issuePath);
  await page.getByRole("link", { name: /^Issues.*3,?333/ }).waitFor({ timeout: 120_000 });
  await page.waitForTimeout(3_000);
  await page.requestGC(); // clearing away what loading left takes longer than any key, and comes at any time
  const field = page.getByRole("textbox", { name: "Comment", exact: true });
  const holds: number[] = [];
  for (const [before, typed] of Object.values(tasks)) {
    await field.fill(before);
    await field.press("Control+End");
    holds.push(await longestHold(page, () => page.keyboard.type(typed, { delay: 60 })));
  }
  return holds;
}

/** For how long a pasted log of 200 KB holds the page up, when each line ends with the text given for it. */
async function pasteLog(page: Page, endOfLine: (line: number) => string): Promise<number> {
  const lines = Array.from({ length: 2_000 }, (_, i) => `${i} connected to a peer: ${endOfLine(i)}`);
  const field = page.getByRole("textbox", { name: "Comment", exact: true });
  await field.fill("");
  await page.evaluate((text) => navigator.clipboard.writeText(text), lines.join("\n"));
  return longestHold(page, () => field.press("Control+v"));
}

/** Writing a comment where there are 5,000 issues, and 2,000 people whom the writer follows. */
export async function measure(): Promise<Figure[]> {
  const slot = await BrowserSlot.open();
  try {
    const world = await slot.enter();
    const { path, issueId } = addAnthill(world);
    const follows = Array.from({ length: knownPeople }, (_, i) => ["p", pubkeyOf(i)]);
    for (const relay of world.services.DEFAULT_EXTRA_RELAYS) {
      world.relay(relay).stored.load([ada.sign({ kind: 3, tags: follows })]);
    }
    const page = await slot.visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    await rememberEvents(page, profiles);
    // A busy machine may hold any of them up: the best of three counts.
    const turns: number[][] = [];
    const logs: { withKeys: number; without: number }[] = [];
    for (let turn = 0; turn < 3; turn++) {
      turns.push(await typeEverything(page, `${path}/issues/${issueId}`));
      logs.push({
        withKeys: await pasteLog(page, (i) => npubEncode(pubkeyOf(i))),
        without: await pasteLog(page, (i) => pubkeyOf(i).slice(1)),
      });
    }
    await slot.leave();
    const typing = Object.keys(tasks).map((name, i) => ({
      name: `longest time that typing ${name} holds the page up`,
      ms: Math.min(...turns.map((holds) => holds[i] ?? 0)),
      peer: { name: "what nobody notices", ms: 50 },
      atMost: 1,
    }));
    const pasting = {
      name: "longest time that pasting a log of 200 KB with a key in each line holds the page up",
      ms: Math.min(...logs.map(({ withKeys }) => withKeys)),
      peer: { name: "the same without keys", ms: Math.min(...logs.map(({ without }) => without)) },
      atMost: 10,
    };
    return [...typing, pasting];
  } finally {
    await slot.close();
  }
}
