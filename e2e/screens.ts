// `npm run screens [-- words…]`: a picture of every page in pages.ts, or of those whose name holds a word, for a
// phone and a desktop, light and dark. They land in screens/.
import { mkdir } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { person } from "../world/people";
import { BrowserSlot } from "./browser-slot";
import { ExtensionSigner } from "./extension-signer";
import { pages } from "./pages";
import { settled } from "./settled";
import { signIn } from "./sign-in";

const folder = fileURLToPath(new URL("../screens", import.meta.url));

const words = process.argv.slice(2).map((word) => word.toLowerCase());
const wanted = Object.entries(pages).filter(
  ([name]) => words.length === 0 || words.some((word) => name.toLowerCase().includes(word)),
);
const jobs = wanted.flatMap(([name, { path, as }]) =>
  (["desktop", "phone"] as const).map((device) => ({ name, path, as, device })),
);
await mkdir(folder, { recursive: true });

const slot = await BrowserSlot.open();
const world = await slot.enter();

async function takePictures({ name, path, as, device }: (typeof jobs)[number]): Promise<void> {
  const extension = as === undefined ? undefined : new ExtensionSigner(person(as));
  const page = await slot.visitor({ extension, phone: device === "phone" });
  if (extension) await signIn(page);
  await page.goto(typeof path === "string" ? path : await path(world));
  await settled(page);
  for (const theme of ["light", "dark"] as const) {
    await page.emulateMedia({ colorScheme: theme });
    await page.waitForTimeout(1000); // colours fade, inherited ones one after the other
    const file = `${name.replaceAll(" ", "-")}.${device}.${theme}.png`;
    await page.screenshot({ path: `${folder}/${file}`, fullPage: true });
    console.log(`screens/${file}`);
  }
  await page.context().close();
}

let failures = 0;
await Promise.all(
  Array.from({ length: 5 }, async () => {
    for (let job = jobs.shift(); job; job = jobs.shift()) {
      await takePictures(job).catch((error) => {
        failures += 1;
        console.error(`No picture of "${job?.name}" (${job?.device}): ${error}`);
      });
    }
  }),
);
await slot.leave();
await slot.close();
process.exit(failures > 0 ? 1 : 0);
