import type { Route } from "playwright-core";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { copied, eventually, type Journeys } from "./journey";

const THROWING_PAGE = `export function AboutPage() { throw new Error("Thorns"); }`;

export const journeys: Journeys = {
  "a page that fails leaves the header and the way back, also that of the Android shell": async ({
    visitor,
  }) => {
    const page = await visitor({ phone: true });
    await page.addInitScript(() => {
      const nothing = () => {};
      const onBackButton = (listener: (canGoBack: boolean) => void) => {
        const press = () => listener(true);
        window.addEventListener("hardware-back", press);
        return () => window.removeEventListener("hardware-back", press);
      };
      const events = { onOpenUrl: () => nothing, onResume: () => nothing, onBackButton };
      const shell = { platform: "android", launchUrl: async () => undefined, ...events };
      Object.assign(window, { brambleportShell: shell });
    });
    const failure = page.getByRole("heading", { name: "Something went wrong" });
    const directory = page.getByRole("heading", { name: "Repository announcements" });
    const openFailing = async () => {
      await page.getByRole("contentinfo").getByRole("link", { name: "About" }).click();
      await failure.waitFor();
    };
    await page.route("**/assets/about-page-*.js", (route) =>
      route.fulfill({ contentType: "text/javascript", body: THROWING_PAGE }),
    );
    await page.goto("/search");
    await openFailing();
    await expectAccessible(page);
    await page.getByRole("button", { name: "Copy details" }).click();
    await copied(page, /^Thorns\n[\s\S]*AboutPage/);
    await page.getByRole("button", { name: "Try again" }).click();
    await failure.waitFor();

    await page.evaluate(() => window.dispatchEvent(new Event("hardware-back")));
    await directory.waitFor();
    await openFailing();
    await page.getByRole("banner").getByRole("link", { name: "Settings" }).click();
    await page.getByRole("heading", { name: "Settings", level: 1 }).waitFor();
    await page.goBack();
    await failure.waitFor();
    await page.goBack();
    await directory.waitFor();
  },

  "on a slow line a page says that it is being fetched": async ({ visitor }) => {
    const page = await visitor();
    await page.goto("/");
    const held: Route[] = [];
    await page.route("**/assets/settings-page-*.js", (route) => {
      held.push(route);
    });
    await page.getByRole("banner").getByRole("link", { name: "Settings" }).click();
    await page.getByRole("main").getByRole("status").getByText("Loading…").waitFor();
    for (const route of held) await route.continue();
    await page.getByRole("heading", { name: "Settings", level: 1 }).waitFor();
  },

  "a client that can't be fetched is tried once more, and then says so, also where storage is refused":
    async ({ visitor }) => {
      const page = await visitor();
      await page.addInitScript(() => {
        const refuse = () => {
          throw new DOMException("Access is denied for this document.", "SecurityError");
        };
        Object.defineProperty(window, "localStorage", { get: refuse });
        Object.defineProperty(window, "sessionStorage", { get: refuse });
      });
      const start = /\/assets\/index-.*\.js$/;
      let documents = 0;
      page.on("request", (request) => {
        if (request.isNavigationRequest()) documents += 1;
      });
      await page.route(start, (route) => route.abort(), { times: 1 });
      await page.goto("/search?q=hedge#top");
      await page.getByRole("heading", { name: "Repository announcements" }).waitFor();
      assert.equal(documents, 2);
      assert.match(page.url(), /\/search\?q=hedge&brambleport-reload=start#top$/);

      documents = 0;
      await page.route(start, (route) => route.fulfill({ status: 404 }));
      await page.goto("/about");
      const notice = page.getByRole("alert").filter({ hasText: "couldn't be fetched" });
      await notice.waitFor();
      assert.equal(documents, 2);
      await expectAccessible(page);
      await page.unroute(start);
      await notice.getByRole("button", { name: "Reload page" }).click();
      await eventually(() => page.getByRole("heading", { name: /^About/ }).waitFor());
    },
};
