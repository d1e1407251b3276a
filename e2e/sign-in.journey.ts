import { decode } from "nostr-tools/nip19";
import { getPublicKey } from "nostr-tools/pure";
import type { Page } from "playwright-core";
import { ACCOUNT_BOOTSTRAP_RELAYS, DEFAULT_NOSTR_CONNECT_RELAYS } from "../src/device/built-in-services";
import { person } from "../world/people";
import { RemoteSigner } from "../world/remote-signer";
import { homesOf } from "../world/sample/sample";
import { Wallet } from "../world/wallet";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { copied, eventually, type Journeys, notice } from "./journey";
import { storedText } from "./secrecy";
import { signIn } from "./sign-in";

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });

async function chooseRemoteSigner(page: Page): Promise<void> {
  await page.goto("/");
  await button(page, "Log in").click();
  await button(page, "Remote Signer").click();
}

/** Goes on with the Tab key until the focus is on what is called so. */
async function tabTo(page: Page, name: string): Promise<void> {
  for (let presses = 0; presses < 30; presses += 1) {
    await page.keyboard.press("Tab");
    const isThere = await page.evaluate((wanted) => {
      const focused = document.activeElement;
      const labels =
        focused instanceof HTMLButtonElement ? [...focused.labels].map((label) => label.textContent) : [];
      return [focused?.ariaLabel, focused?.textContent, ...labels].some((text) => text?.startsWith(wanted));
    }, name);
    if (isThere) return;
  }
  throw new Error(`The Tab key never leads to "${name}"`);
}

const accountMenu = (page: Page) => page.getByRole("button", { name: "Account menu" });
const isSignedIn = (page: Page) => accountMenu(page).waitFor();
/** The greeting goes after two seconds, which a slow page may be busy for, so the page itself has to watch for it. */
const isGreeted = (page: Page) =>
  page.waitForFunction(() => document.body.textContent.includes("You're all set and ready to go."));

/** In the open log-in dialog, without a mouse. */
async function logInWithKey(page: Page, name: string): Promise<void> {
  await page.getByRole("dialog", { name: "Log in" }).locator(":focus").waitFor(); // its code is fetched first
  await tabTo(page, "Secret Key");
  await page.keyboard.press("Enter");
  await page.getByLabel("Your secret key").waitFor();
  await page.keyboard.type(person(name).nsec);
  await Promise.all([isGreeted(page), page.keyboard.press("Enter")]);
  await isSignedIn(page);
}

/** In the open menu. */
async function chooseByKeyboard(page: Page, name: string): Promise<void> {
  const item = page.getByRole("menuitem", { name });
  await item.waitFor();
  for (let presses = 0; presses < 15; presses += 1) {
    if (await item.evaluate((element) => element === document.activeElement)) {
      await page.keyboard.press("Enter");
      return;
    }
    await page.keyboard.press("ArrowDown");
  }
  throw new Error(`The arrow keys never lead to "${name}"`);
}

/** For an account that signed in with its key. */
async function logOut(page: Page): Promise<void> {
  await accountMenu(page).click();
  await page.getByRole("menuitem", { name: "Log out" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Log out" }).click();
}

export const journeys: Journeys = {
  "a new account is made by keyboard alone, kept over a reload, and known to the relays": async ({
    world,
    visitor,
  }) => {
    const page = await visitor();
    await page.goto("/");
    await button(page, "Sign up").focus();
    await page.keyboard.press("Enter");
    await page.getByLabel("Display name").waitFor();
    await page.keyboard.type("Clementine");
    await page.keyboard.press("Enter");
    await page.getByText("This key is your account").waitFor();
    await expectAccessible(page);
    const create = button(page, "Create account");
    assert(await create.isDisabled());
    for (const name of ["Copy key", "Show key"]) await tabTo(page, name);
    await page.keyboard.press("Enter");
    const secretKey = await page.getByLabel("Your secret key").inputValue();
    for (const word of ["If I lose", "If anyone else"]) {
      await tabTo(page, word);
      await page.keyboard.press("Space");
    }
    assert(await create.isDisabled(), "the key was not saved yet");
    await tabTo(page, "Copy key");
    await page.keyboard.press("Enter");
    // A look at the other way in must not cost the key that was just saved.
    await tabTo(page, "Sign in");
    await page.keyboard.press("Enter");
    // Escape would close the message about the copied key first, if that is still there.
    await page.getByRole("dialog", { name: "Log in" }).getByRole("button", { name: "Close" }).press("Enter");
    assert.equal(await page.getByLabel("Your secret key").inputValue(), secretKey);
    await tabTo(page, "Create account");
    await page.keyboard.press("Enter");
    await notice(page, "Account created").waitFor();
    await isSignedIn(page);

    const { data } = decode(secretKey);
    assert(data instanceof Uint8Array);
    const pubkey = getPublicKey(data);
    const stored = await page.evaluate(() => JSON.stringify(localStorage));
    assert(!stored.includes(secretKey) && !stored.includes(Buffer.from(data).toString("hex")));
    await eventually(() => {
      for (const relay of ACCOUNT_BOOTSTRAP_RELAYS) {
        const kinds = world
          .relay(relay)
          .stored.query([{ authors: [pubkey] }])
          .map(({ kind }) => kind);
        assert.deepEqual(kinds.sort(), [0, 10002]);
      }
    });
    await page.reload();
    await isSignedIn(page);
  },

  "whoever is chosen in another window while an account is made keeps their profile": async ({
    world,
    visitor,
  }) => {
    const ada = person("ada");
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    const addAccount = async () => {
      await accountMenu(page).click();
      await page.getByRole("menuitem", { name: "Add another account" }).click();
    };
    await addAccount();
    await logInWithKey(page, "ben");
    const other = await page.context().newPage();
    await other.goto("/");
    await isSignedIn(other);

    await page.bringToFront(); // a window behind another one draws too rarely to be clicked in
    await addAccount();
    await button(page, "Create account").click();
    await page.getByLabel("Display name").fill("Clementine");
    await button(page, "Continue").click();
    for (const word of ["If I lose", "If anyone else"]) await page.getByText(word).click();
    await button(page, "Copy key").last().click();
    // The new account is saved only once no other window writes the list of accounts.
    await other.evaluate(
      () =>
        new Promise<void>((taken) => {
          void navigator.locks.request("brambleport:accounts", () => {
            taken();
            return new Promise((release) => addEventListener("release", release, { once: true }));
          });
        }),
    );
    await button(page, "Create account").click();
    await page.getByText("Publishing your profile and relay list...").waitFor();
    await other.bringToFront();
    await accountMenu(other).click();
    await other.getByRole("menuitem", { name: "Ada Quill" }).click();
    await page.locator("header").getByText("Ada Quill").waitFor();
    await other.evaluate(() => dispatchEvent(new Event("release")));
    await notice(page, "Account created").waitFor();

    const relay = world.relay(ACCOUNT_BOOTSTRAP_RELAYS[0] ?? "");
    const profileOf = (name: string) =>
      relay.stored.query([{ kinds: [0] }]).find(({ content }) => content.includes(name));
    await eventually(() => assert(profileOf("Clementine")));
    assert.equal(profileOf("Ada Quill")?.pubkey, ada.pubkey);
  },

  "an invitation answered by a remote signer signs in, and a reload needs no second one": async ({
    world,
    visitor,
  }) => {
    const signer = new RemoteSigner(person("ada"), world);
    const page = await visitor();
    await chooseRemoteSigner(page);
    await button(page, "Copy URI").click();
    const invitation = await copied(page, /^nostrconnect:/);
    await expectAccessible(page);
    signer.answerInvitation(invitation);
    await isGreeted(page);
    await isSignedIn(page);
    const asked = ["get_public_key", "nip44_decrypt"]; // the second for the list of her private git services
    // These want her signature whenever the dashboard reads them.
    const askedOnce = () => signer.asked.filter((method) => method !== "sign_event");
    await eventually(() => assert.deepEqual(askedOnce(), asked));

    await page.reload();
    await isSignedIn(page);
    await page.waitForLoadState("networkidle");
    assert.deepEqual(askedOnce(), asked);
  },

  "a signer that takes its time is asked for by name, and can be skipped": async ({ world, visitor }) => {
    const signer = new RemoteSigner(person("ada"), world);
    // The relays of her own list want to know her, so the client has something to sign at once.
    for (const relay of homesOf(world, signer.holder.pubkey)) world.relay(relay).conduct.admits = "any key";
    const page = await visitor();
    await chooseRemoteSigner(page);
    await button(page, "Copy URI").click();
    const invitation = await copied(page, /^nostrconnect:/);
    signer.isAway = true;
    signer.answerInvitation(invitation);
    await isSignedIn(page);
    await page.getByText("Approve private relay authentication", { exact: true }).waitFor();
    await expectAccessible(page);
    await button(page, "Skip").click();
    await button(page, "Skip").waitFor({ state: "detached" });
  },

  "a bunker address signs in": async ({ world, visitor }) => {
    const signer = new RemoteSigner(person("ben"), world, DEFAULT_NOSTR_CONNECT_RELAYS.slice(0, 2));
    const page = await visitor();
    await chooseRemoteSigner(page);
    await button(page, "Enter bunker URI manually").click();
    await page.getByLabel("Bunker URI").fill("bunker://nobody");
    await button(page, "Connect").click();
    await page.getByText("Failed to connect to bunker. Please check the URI.").waitFor();
    await page.getByLabel("Bunker URI").fill(signer.bunkerUri);
    await button(page, "Connect").click();
    await isSignedIn(page);
    assert.deepEqual(signer.asked.slice(0, 2), ["connect", "get_public_key"]);
  },

  "a signer that wants a confirmation on its own page offers it where the browser opens no window": async ({
    world,
    visitor,
  }) => {
    const signer = new RemoteSigner(person("ben"), world, DEFAULT_NOSTR_CONNECT_RELAYS.slice(0, 1));
    world.add("signer.example", {
      request(_, response) {
        signer.confirmationPage = undefined;
        response.end("Confirmed");
      },
    });
    const page = await visitor();
    await page.addInitScript(() => Object.assign(window, { open: () => null }));
    await chooseRemoteSigner(page);
    await button(page, "Enter bunker URI manually").click();
    await page.getByLabel("Bunker URI").fill(signer.bunkerUri);
    const confirm = async () => {
      const link = page.getByRole("link", { name: "Open signer.example" });
      await link.waitFor();
      await expectAccessible(page);
      await link.click();
      await link.waitFor({ state: "detached" });
    };
    signer.confirmationPage = "https://signer.example/confirm";
    await button(page, "Connect").click();
    await confirm();
    await isSignedIn(page);

    await page.goto(`/${person("ada").npub}/hedgerow`);
    signer.confirmationPage = "https://signer.example/confirm";
    await page.getByRole("button", { name: /^Star/ }).first().click();
    await confirm();
  },

  "a signer extension signs in": async ({ visitor }) => {
    const page = await visitor({ extension: new ExtensionSigner(person("ada")) });
    await page.goto("/");
    await button(page, "Log in").click();
    await button(page, "Log in with Extension").click();
    await isSignedIn(page);
  },

  "several accounts are switched and left by keyboard alone, on a phone": async ({ visitor }) => {
    const page = await visitor({ phone: true });
    await page.goto("/");
    await button(page, "Log in").focus();
    await page.keyboard.press("Enter");
    await logInWithKey(page, "ada");
    await accountMenu(page).focus();
    await page.keyboard.press("Enter");
    await expectAccessible(page);
    await chooseByKeyboard(page, "Add another account");
    await logInWithKey(page, "ben");

    await accountMenu(page).focus();
    await page.keyboard.press("Enter");
    await chooseByKeyboard(page, "Ada Quill");
    await accountMenu(page).focus();
    await page.keyboard.press("Enter");
    await page.getByRole("menuitem", { name: "Ben Achterberg" }).waitFor();
    await chooseByKeyboard(page, "Log out");
    const question = page.getByRole("alertdialog", { name: "Log out Ada Quill?" });
    await question.waitFor();
    await expectAccessible(page);
    await tabTo(page, "Copy key");
    await page.keyboard.press("Enter");
    assert.equal(await copied(page, /^nsec1/), person("ada").nsec);
    await button(page, "Cancel").press("Enter");
    await accountMenu(page).and(page.locator(":focus")).press("Enter");
    await chooseByKeyboard(page, "Log out");
    await question.waitFor();
    await tabTo(page, "Log out");
    await page.keyboard.press("Enter");
    await button(page, "Log in").focus();
    await page.keyboard.press("Enter");
    await chooseByKeyboard(page, "Ben Achterberg");
    await isSignedIn(page);
  },

  "who signs in after somebody else has logged out finds neither their wallet nor what they published":
    async ({ world, visitor }) => {
      const signInAs = async (name: string) => {
        await button(page, "Log in").click();
        await button(page, "Secret Key").click();
        await page.getByLabel("Your secret key").fill(person(name).nsec);
        await page.keyboard.press("Enter");
        await isSignedIn(page);
        await page.getByRole("alertdialog").waitFor({ state: "hidden" });
      };
      const page = await visitor();
      await page.goto("/");
      await signInAs("ada");
      const relay = "wss://relay.getalby.com/v1";
      await page.goto("/settings");
      await page.getByRole("radio", { name: "Paste URI" }).click();
      const { connectionString } = new Wallet("of ada", world.relay(relay), relay);
      await page.getByRole("textbox", { name: "Connection string" }).fill(connectionString);
      await button(page, "Save").click();
      await button(page, "Disconnect").waitFor();
      await page.goto(`/${person("ada").npub}/hedgerow`);
      await page.getByRole("button", { name: /^Star/ }).click();
      await page.goto("/outbox");
      await page.getByRole("listitem").filter({ hasText: "Reaction" }).waitFor();

      await logOut(page);
      await signInAs("ben");
      await page.getByText("No published events yet").waitFor();
      await page.reload();
      await page.getByText("No published events yet").waitFor();
      await page.goto("/settings");
      await page.getByRole("radio", { name: "Scan QR" }).waitFor();
      assert(!(await storedText(page)).includes("nwcConnection"));

      await page.goto("/outbox");
      await page.getByRole("button", { name: "Account menu" }).click();
      await page.getByRole("menuitem", { name: "Add another account" }).click();
      await button(page, "Secret Key").click();
      await page.getByLabel("Your secret key").fill(person("ada").nsec);
      await page.keyboard.press("Enter");
      await page.getByRole("listitem").filter({ hasText: "Reaction" }).waitFor();
    },

  "two windows share accounts, and a forgotten one stays forgotten": async ({ visitor }) => {
    const page = await visitor();
    const other = await page.context().newPage();
    await other.goto("/");
    await page.goto("/");
    await button(page, "Log in").click();
    await button(page, "Secret Key").click();
    await page.getByLabel("Your secret key").fill(person("ada").nsec);
    await page.keyboard.press("Enter");
    await isSignedIn(page);
    await isSignedIn(other);

    await logOut(page);
    await button(other, "Sign up").waitFor(); // where an account is left, there is a menu of them
    for (const window of [page, other]) {
      await window.reload();
      await button(window, "Sign up").waitFor();
    }
    await eventually(async () => {
      const stored = await page.evaluate(() => JSON.stringify(localStorage));
      assert(!stored.includes(person("ada").nsec));
    });
  },
};
