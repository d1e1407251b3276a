import type { Filter } from "nostr-tools/filter";
import type { Page } from "playwright-core";
import { person } from "../world/people";
import { zapReceipt } from "../world/sample/topic-events";
import { Wallet } from "../world/wallet";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Journeys, notice } from "./journey";
import { storedText } from "./secrecy";
import { signIn } from "./sign-in";

const [ada, elif, hiro] = [person("ada"), person("elif"), person("hiro")];
const walletRelay = "wss://relay.getalby.com/v1";

async function openZapDialog(page: Page): Promise<void> {
  await page.goto(`/${ada.npub}/hedgerow/issues`);
  await page.getByRole("link", { name: "Pages with a colon in the title lose half of it" }).click();
  await page.getByRole("button", { name: "Send zap" }).first().click();
}

async function connectWallet(page: Page, wallet: Wallet): Promise<void> {
  await page.goto("/settings");
  await page.getByRole("radio", { name: "Paste URI" }).click();
  await page.getByRole("textbox", { name: "Connection string" }).fill(wallet.connectionString);
  await page.getByRole("button", { name: "Save", exact: true }).click();
  await page.getByText(wallet.pubkey.slice(0, 12)).waitFor();
}

export const journeys: Journeys = {
  "an issue's author is thanked with a payment from a connected wallet": async ({ world, visitor }) => {
    const server = world.lightning;
    const wallet = new Wallet("of elif", world.relay(walletRelay), walletRelay);
    const page = await visitor({ extension: new ExtensionSigner(elif) });
    await signIn(page);
    await openZapDialog(page);
    await page.getByRole("button", { name: "500", exact: true }).click();
    await page.getByLabel("Message (optional)").fill("Well spotted");
    await expectAccessible(page);
    await page.getByRole("button", { name: "Zap 500 sats" }).click();
    await page.getByRole("button", { name: "Connect a wallet (NWC)" }).click();
    await page.getByRole("tab", { name: "Paste URI" }).click();
    await page.getByPlaceholder("nostr+walletconnect://...").fill(wallet.connectionString);
    await page.getByRole("button", { name: "Connect", exact: true }).click();
    await page.getByRole("button", { name: "Pay with connected wallet" }).click();
    await notice(page, "500 sats delivered.").waitFor();
    assert.deepEqual(wallet.paid, server.invoices);

    const { receipt, relays } = server.receiptFor(wallet.paid[0] ?? "");
    for (const relay of relays) world.relay(relay).publish(receipt);
    await page.getByRole("button", { name: "500 sats in zaps — click to expand" }).click();
    await page.getByText("Well spotted").first().waitFor();
  },

  "a wallet connected in the settings pays, can be read nowhere on the device, and is gone once disconnected":
    async ({ world, visitor }) => {
      const server = world.lightning;
      const wallet = new Wallet("of elif", world.relay(walletRelay), walletRelay);
      const secret = new URL(wallet.connectionString).searchParams.get("secret") ?? "";
      const page = await visitor({ extension: new ExtensionSigner(elif) });
      await signIn(page);
      await connectWallet(page, wallet);
      await openZapDialog(page);
      await page.getByRole("button", { name: "Zap 1,000 sats" }).click();
      await page.getByRole("button", { name: "Pay with connected wallet" }).click();
      await notice(page, "1,000 sats delivered.").waitFor();
      assert.deepEqual(wallet.paid, server.invoices);
      const forms = [
        secret,
        Buffer.from(secret, "hex").toString(),
        btoa(wallet.connectionString).slice(9, 60),
      ];
      const stored = await storedText(page);
      assert(stored.includes("nwcConnection"));
      assert(!["walletconnect", ...forms].some((form) => stored.includes(form)));

      await page.goto("/settings");
      await page.getByRole("button", { name: "Disconnect" }).click();
      await page.getByRole("radio", { name: "Scan QR" }).waitFor();
      assert(!(await storedText(page)).includes("nwcConnection"));
      await page.reload();
      await page.getByRole("radio", { name: "Scan QR" }).waitFor();
    },

  "an invoice over another amount is refused unpaid": async ({ world, visitor }) => {
    const server = world.lightning;
    server.overcharge = 1000;
    const page = await visitor({ extension: new ExtensionSigner(elif) });
    await signIn(page);
    await openZapDialog(page);
    await page.getByRole("button", { name: "Zap 1,000 sats" }).click();
    await page.getByText("an invoice for another amount. Nothing was paid.").waitFor();
    await eventually(() => assert.equal(server.invoices.length, 1));
    assert.equal(await page.getByRole("button", { name: /^Pay with/ }).count(), 0);
  },

  "a forged receipt counts nowhere, and the recipient's wallet service is asked once": async ({
    world,
    visitor,
  }) => {
    const now = Math.floor(Date.now() / 1000);
    const issue = hiro.sign({
      kind: 1621,
      content: "It rains in.",
      tags: [
        ["a", `30617:${ada.pubkey}:hedgerow`],
        ["subject", "Mend the roof"],
      ],
    });
    const paid = [300, 400].map((sats) => zapReceipt({ sender: "elif", sats }, issue, now));
    const { kind, tags } = zapReceipt({ sender: "mallory", sats: 2_100_000_000 }, issue, now);
    const forged = person("mallory").sign({ kind, tags });
    for (const relay of world.relays) for (const event of [issue, ...paid, forged]) relay.publish(event);

    const page = await visitor({ extension: new ExtensionSigner(hiro) });
    await signIn(page);
    await page.goto("/notifications");
    await page.getByText("700 zapped").waitFor();
    await page
      .getByRole("link", { name: /Mend the roof/ })
      .first()
      .click();
    await page.getByRole("button", { name: "700 sats in zaps — click to expand" }).click();
    // Until the wallet's service has answered, the honest one isn't confirmed either.
    const unconfirmed = page.getByText("not confirmed by the recipient's wallet");
    await eventually(async () => assert.equal(await unconfirmed.count(), 1));
    await page.getByRole("complementary", { name: "About this item" }).getByText("700 sats").waitFor();
    assert.equal(await page.getByText(/2\.1b|2,100,000,000/i).count(), 1); // in the unfolded list
    assert.deepEqual(
      world.lightning.asked.filter((name) => name === "hiro"),
      ["hiro"],
    );
  },

  "a wallet may take long to pay, and nobody is offered to pay twice meanwhile": async ({
    world,
    visitor,
  }) => {
    const wallet = new Wallet("of elif", world.relay(walletRelay), walletRelay);
    wallet.isAway = true;
    const page = await visitor({ extension: new ExtensionSigner(elif) });
    await page.clock.install();
    await signIn(page);
    await connectWallet(page, wallet);
    const warning = page.getByText("Your wallet hasn't answered yet and may still pay. Don't pay again.");
    const payLate = async () => {
      await openZapDialog(page);
      await page.getByRole("button", { name: "Zap 1,000 sats" }).click();
      await page.getByRole("button", { name: "Pay with connected wallet" }).click();
      await page.getByText("Paying with connected wallet…").waitFor();
      await page.clock.fastForward(40_000);
      await warning.waitFor();
      await expectAccessible(page);
      await page.getByRole("dialog").getByRole("button", { name: "Close" }).first().click();
      await page.getByRole("button", { name: "Send zap" }).first().click();
      await warning.waitFor();
    };

    await payLate();
    wallet.approve();
    await notice(page, "1,000 sats delivered.").waitFor();
    await warning.waitFor({ state: "detached" });
    assert.deepEqual(wallet.paid, world.lightning.invoices);

    // Whoever reloads the page misses the wallet's word, but not the receipt.
    await payLate();
    await page.reload();
    await page.getByRole("button", { name: "Send zap" }).first().click();
    await warning.waitFor();
    wallet.approve();
    const { receipt, relays } = world.lightning.receiptFor(wallet.paid[1] ?? "");
    for (const relay of relays) world.relay(relay).publish(receipt);
    await notice(page, "1,000 sats delivered.").waitFor();
    assert.deepEqual(wallet.paid, world.lightning.invoices);
  },

  "nobody is said to have no lightning address before relays have told what their profile says": async ({
    world,
    visitor,
  }) => {
    const tags = [
      ["a", `30617:${ada.pubkey}:hedgerow`],
      ["subject", "Mend the roof"],
    ];
    const issue = person("somebody without a profile").sign({ kind: 1621, content: "It rains in.", tags });
    const isAboutAuthor = ({ kinds, authors }: Filter) =>
      kinds?.includes(0) && authors?.includes(issue.pubkey);
    for (const relay of world.relays) {
      relay.publish(issue);
      relay.conduct.endOfStoredAfter = 5000;
      relay.conduct.refuseRequest = (filters) => (filters.some(isAboutAuthor) ? "error: broken" : undefined);
    }
    const page = await visitor({ extension: new ExtensionSigner(elif) });
    await signIn(page);
    await page.goto(`/${ada.npub}/hedgerow/issues/${issue.id}`);
    const button = page.getByRole("complementary", { name: "About this item" }).getByRole("button", {
      name: "Zap",
    });
    await button.waitFor();
    assert.equal(await button.getAttribute("aria-disabled"), "false");
    await button.click(); // it would open as soon as there is an address
    await eventually(async () => assert.equal(await button.getAttribute("aria-disabled"), "true"));
    await button.hover();
    await page.getByText("The recipient's profile can't be read right now").first().waitFor();
    for (const relay of world.relays) delete relay.conduct.refuseRequest;
    await page.getByText("Recipient has no lightning address").first().waitFor();
  },
};
