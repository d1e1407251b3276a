import { person } from "../world/people";
import { Wallet } from "../world/wallet";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Journeys, notice } from "./journey";
import { signIn } from "./sign-in";

const walletRelay = "wss://relay.getalby.com/v1";

export const journeys: Journeys = {
  "a wallet pairs by code or by string, stays connected, and its secret can't be read": async ({
    world,
    visitor,
  }) => {
    const wallet = new Wallet("of ada", world.relay(walletRelay), walletRelay);
    const page = await visitor();
    await page.goto("/settings");
    await expectAccessible(page);
    const authRelay = page.getByLabel("Auth relay");
    await authRelay.fill("wss:/"); // no wallet could answer there
    await page.getByText("Enter a ws:// or wss:// relay URL").waitFor();
    const offer = page.getByRole("link", { name: "Open in wallet app" }).last();
    assert.equal(await offer.count(), 0);
    await authRelay.fill(walletRelay);
    wallet.accept((await offer.getAttribute("href")) ?? "");
    await page.getByText("Connected", { exact: true }).waitFor();
    await page.getByText(wallet.pubkey.slice(0, 12)).waitFor();

    await page.reload();
    await page.getByText(wallet.pubkey.slice(0, 12)).waitFor();
    const stored = await page.evaluate(() => JSON.stringify({ ...localStorage }));
    assert(stored.includes("nwcConnection") && !stored.includes("walletconnect"));
    await page.getByRole("button", { name: "Disconnect" }).click();
    await page.getByRole("radio", { name: "Paste URI" }).click();
    const field = page.getByRole("textbox", { name: "Connection string" });
    await field.fill("nostr+walletconnect://nobody");
    await page.getByRole("button", { name: "Save" }).click();
    await page.getByRole("alert").waitFor();
    await field.fill(wallet.connectionString);
    await page.getByRole("button", { name: "Save" }).click();
    await page.getByText(wallet.pubkey.slice(0, 12)).waitFor();
  },

  "relays of the device and of the person's own list change at once and stay": async ({ world, visitor }) => {
    const ada = person("ada");
    const extension = new ExtensionSigner(ada);
    const page = await visitor({ extension, phone: true });
    await signIn(page);
    await page.goto("/settings");
    const fallback = page.getByRole("region", { name: "Fallback Relays" });
    await fallback.getByRole("textbox").fill("not a relay");
    await fallback.getByRole("button", { name: "Add" }).click();
    await fallback.getByText("That is no relay address.").waitFor();
    await fallback.getByRole("textbox").fill("relay.new.example");
    await fallback.getByRole("button", { name: "Add" }).click();
    await fallback.getByText("wss://relay.new.example", { exact: true }).waitFor();

    const outbox = page.getByRole("region", { name: "Outbox Relays" });
    await outbox.getByRole("textbox").fill("https://outbox.new.example/");
    extension.refuses = true;
    await outbox.getByRole("button", { name: "Add" }).click();
    await notice(page, "Failed to update relay list").waitFor();
    extension.refuses = false;
    extension.isAway = true;
    await page.keyboard.press("Enter"); // what was typed is still there
    await page.keyboard.type("outbox.second.example"); // the next one, meanwhile
    extension.isAway = false;
    await outbox.getByText("wss://outbox.new.example", { exact: true }).waitFor();
    await outbox
      .getByRole("button", { name: "Add", disabled: false })
      .and(page.locator(":not([aria-busy])"))
      .waitFor();
    assert.equal(await outbox.getByRole("textbox").inputValue(), "outbox.second.example");
    await page.keyboard.press("Enter");
    const second = outbox.getByRole("button", { name: "Remove wss://outbox.second.example" });
    await second.press("Enter");
    await second.waitFor({ state: "detached" });
    await outbox
      .locator("button:focus")
      .and(outbox.getByRole("button", { name: /^Remove/ }))
      .waitFor();
    await eventually(() => {
      const [list] = world
        .relay("wss://purplepag.es")
        .stored.query([{ kinds: [10002], authors: [ada.pubkey] }]);
      assert(list?.tags.some(([name, url]) => name === "r" && url?.startsWith("wss://outbox.new.example")));
    });

    await page.reload();
    await fallback.getByText("wss://relay.new.example", { exact: true }).waitFor();
    await fallback.getByRole("button", { name: "Reset" }).click();
    await fallback.getByText("wss://relay.new.example", { exact: true }).waitFor({ state: "detached" });
    await expectAccessible(page);
  },

  "the servers for public and private repositories are kept in lists of their own": async ({
    world,
    visitor,
  }) => {
    const grace = person("grace");
    const index = world.relay("wss://index.brambleport.example");
    const listOf = (kind: number) => index.stored.query([{ kinds: [kind], authors: [grace.pubkey] }])[0];
    const page = await visitor({ extension: new ExtensionSigner(grace) });
    await signIn(page);
    await page.goto("/settings#private-git-services");

    const grasp = page.getByRole("region", { name: "GRASP servers" });
    // An address already, which is looked at while the person types on.
    await page.route("https://silent.example/**", () => {});
    const looked = page.waitForRequest("https://silent.example/**");
    await grasp.getByRole("textbox").fill("silent.example");
    await looked;
    await page.keyboard.type("/grasp");
    assert.equal(await grasp.getByRole("textbox").inputValue(), "silent.example/grasp");

    await grasp.getByRole("textbox").fill("members-only.example");
    await grasp.getByText("Server supports GRASP-01").waitFor();
    await grasp.getByRole("button", { name: "Add GRASP server" }).click();
    await grasp.getByText("new", { exact: true }).waitFor();
    await grasp.getByRole("button", { name: "Save", exact: true }).click();
    await eventually(() =>
      assert(listOf(10317)?.tags.some(([name, url]) => name === "g" && url === "wss://members-only.example")),
    );

    const services = page.getByRole("region", { name: "Private Git services" });
    await services.getByRole("textbox").fill("no address");
    await services.getByRole("button", { name: "Add private Git service" }).click();
    await services.getByText("Enter a ws:// or wss:// relay URL").waitFor();
    await services.getByRole("textbox").fill("https://members-only.example");
    await services.getByRole("button", { name: "Add private Git service" }).click();
    await services.getByRole("button", { name: "Save encrypted list" }).click();
    await notice(page, "Private Git service list updated").waitFor();
    await page.reload();
    await services.getByText("wss://members-only.example").waitFor();
    await expectAccessible(page);
  },

  "somebody who is new to the network begins their lists here, and overwrites nothing of another device":
    async ({ world, visitor }) => {
      const newcomer = person("newcomer");
      const lookup = world.relay("wss://purplepag.es");
      const listOf = (kind: number) =>
        lookup.stored.query([{ kinds: [kind], authors: [newcomer.pubkey] }])[0];
      const page = await visitor({ extension: new ExtensionSigner(newcomer) });
      await signIn(page);
      await page.goto("/settings");
      const outbox = page.getByRole("region", { name: "Outbox Relays" });
      for (const relay of ["nos.lol", "relay.damus.io"]) {
        await outbox.getByRole("textbox").fill(relay);
        await outbox.getByRole("button", { name: "Add" }).click();
        await outbox.getByText(`wss://${relay}`, { exact: true }).waitFor();
      }
      await eventually(() => assert.equal(listOf(10002)?.tags.filter(([name]) => name === "r").length, 2));

      const grasp = page.getByRole("region", { name: "GRASP servers" });
      await grasp.getByRole("button", { name: "Save defaults as my list" }).click();
      const saved = await eventually(() => {
        const list = listOf(10317);
        assert(list);
        return list;
      });
      await grasp
        .getByRole("button", { name: /^Remove/ })
        .first()
        .click();
      const created_at = saved.created_at + 10;
      const tags = [["g", "wss://elsewhere.example"]];
      for (const relay of ["wss://nos.lol", "wss://relay.damus.io"])
        world.relay(relay).publish(newcomer.sign({ kind: 10317, created_at, tags }));
      await grasp.getByRole("button", { name: "Save", exact: true }).click();
      await page
        .getByText(/changed after you began editing/)
        .first()
        .waitFor();

      // The edit still stands there, and is nobody else's.
      await page.getByRole("button", { name: "Account menu" }).click();
      await page.getByRole("menuitem", { name: "Add another account" }).click();
      await page.getByRole("button", { name: "Secret Key" }).click();
      await page.getByLabel("Your secret key").fill(person("another newcomer").nsec);
      await page.keyboard.press("Enter");
      await page.getByRole("dialog").waitFor({ state: "hidden" });
      await grasp.getByRole("button", { name: "Save defaults as my list" }).waitFor();
      assert.equal(await grasp.getByRole("button", { name: "Save", exact: true }).count(), 0);
    },
};
