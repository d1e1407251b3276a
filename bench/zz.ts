import { BrowserSlot } from "../e2e/browser-slot";
import { person } from "../world/people";
const slot = await BrowserSlot.open(); const world = await slot.enter();
const page = await slot.visitor();
const ann = [...world.relays.values?.() ?? world.relays].flatMap((r: any) => [...r.stored.query?.([{kinds:[30617]}]) ?? []]);
for (const visit of [1,2,3]) {
  await page.goto(`/${person(process.argv[2] ?? "ada").npub}/${process.argv[3] ?? "archipelago"}/issues`);
  const seen: string[] = []; const t0 = Date.now();
  while (Date.now() - t0 < 9000) { const t = (await page.getByRole("link", { name: /^(Issues|PRs)/ }).allInnerTexts()).join(" ").replace(/\n/g, " "); if (t !== seen.at(-1)) { seen.push(t); console.log(visit, await page.evaluate(() => Math.round(performance.now())), t); } await new Promise(r => setTimeout(r, 50)); }
}
await page.screenshot({ path: "/tmp/arch.png" });
await slot.leave(); await slot.close(); process.exit();
