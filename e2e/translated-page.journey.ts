import type { Page } from "playwright-core";
import { person } from "../world/people";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Fixture, type Journeys } from "./journey";
import { signIn } from "./sign-in";

/** How browsers put a translation on the page: with elements of their own, or as Safari does, with other texts. */
const ways = [
  "elements in the place of texts",
  "elements around texts",
  "texts in the place of texts",
] as const;
type Way = (typeof ways)[number];

/** Has the page translated as it comes: each of its texts begins with "~" then. */
function translate(page: Page, way: Way): Promise<unknown> {
  return page.addInitScript((chosen: Way) => {
    const wrapped = () => document.createElement("font");
    const wrapText = (text: Text) => {
      const [outer, inner] = [wrapped(), wrapped()];
      outer.append(inner);
      text.replaceWith(outer);
      if (chosen === "elements in the place of texts") inner.append(`~${text.data}`);
      else {
        inner.append(text);
        text.data = `~${text.data}`;
      }
    };
    /** First all is taken out, in no order that could be relied on. */
    const exchangeTexts = (parent: Element, texts: Text[]) => {
      const children = [...parent.childNodes];
      for (const child of children.toReversed()) child.remove();
      parent.append(
        ...children.map((child) =>
          child instanceof Text && texts.includes(child) ? `~${child.data}` : child,
        ),
      );
    };
    const isNew = ({ data, parentElement }: Text) =>
      data.trim() &&
      !data.startsWith("~") &&
      parentElement?.translate &&
      !parentElement.closest("font, script, style, textarea");
    const translateAll = () => {
      const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
      const found = new Map<Element, Text[]>();
      while (texts.nextNode()) {
        const { currentNode: text } = texts;
        const { parentElement: parent } = text;
        if (parent && text instanceof Text && isNew(text))
          found.set(parent, [...(found.get(parent) ?? []), text]);
      }
      for (const [parent, texts] of found) {
        if (chosen === "texts in the place of texts") exchangeTexts(parent, texts);
        else texts.forEach(wrapText);
      }
    };
    // It comes some time after the page has changed.
    const start = () =>
      new MutationObserver(() => setTimeout(translateAll, 20)).observe(document.body, {
        childList: true,
        characterData: true,
        subtree: true,
      });
    addEventListener("DOMContentLoaded", start);
  }, way);
}

async function workInTranslated({ world, visitor }: Fixture, way: Way): Promise<void> {
  const noor = person("noor");
  const page = await visitor({ extension: new ExtensionSigner(noor) });
  await signIn(page);
  await translate(page, way);
  const [issue] = world.relays.flatMap((relay) => relay.stored.query([{ kinds: [1621] }]));
  assert(issue);
  await page.goto(`/${person("ada").npub}/hedgerow/issues`);
  await page.getByRole("link", { name: "Pages with a colon" }).first().click();
  const field = page.getByRole("textbox", { name: "Comment", exact: true }).last();
  const comments = page.getByText(/^~?\d+~? comments?$/).first();
  const before = Number.parseInt((await comments.innerText()).replaceAll("~", ""), 10);
  await field.fill("The colon is `not` the only one");
  await page
    .getByRole("button", { name: /^~?Comment$/ })
    .last()
    .click();
  await page.getByText("~ the only one").waitFor();
  assert.equal(await page.locator("code", { hasText: "not" }).last().innerText(), "not");
  await eventually(async () => assert.match(await comments.innerText(), new RegExp(`^~?${before + 1}`)));

  await page.goto(`/${person("ada").npub}/hedgerow/prs`);
  await page.getByRole("link", { name: "Write an Atom feed" }).first().click();
  await page.getByRole("link", { name: "Files Changed" }).click();
  await page.getByRole("button", { name: "src/feed.ts" }).click();
  await page.getByText(/^~A page without a date/).waitFor();
  assert.equal(await page.getByText("~import").count(), 0);
  assert.doesNotMatch(
    await page.getByRole("navigation", { name: "Repository", exact: true }).innerText(),
    /~/,
  );

  await page.goto("/notifications");
  for (const name of [/^~?Unread/, /^~?All/, /^~?Unread/])
    await page.getByRole("main").getByText(name).first().click();

  await page.goto("/settings");
  const fallback = page.getByRole("region", { name: "Fallback Relays" });
  for (const name of ["one", "two"]) {
    await fallback.getByRole("textbox").fill(`${name}.new.example`);
    await fallback.getByRole("button", { name: "Add" }).click();
    await fallback.getByText(`wss://${name}.new.example`, { exact: true }).waitFor();
  }
  await fallback.getByRole("button", { name: "Remove wss://one.new.example" }).click();
  await fallback.getByText("wss://one.new.example", { exact: true }).waitFor({ state: "detached" });
}

async function signUpTranslated({ visitor }: Fixture, way: Way): Promise<void> {
  const page = await visitor();
  await translate(page, way);
  await page.goto("/");
  await page.getByRole("button", { name: "Sign up" }).click();
  await page.getByLabel("Display name").fill("Clementine");
  await page.keyboard.press("Enter");
  await page.getByLabel("Copy key").click();
  for (const word of ["If I lose", "If anyone else"]) await page.getByLabel(word).click();
  await page.getByRole("button", { name: "Create account" }).click();
  await page.getByRole("button", { name: "Account menu" }).waitFor();
}

export const journeys: Journeys = Object.fromEntries(
  ways.map((way) => [
    `who has the page translated, with ${way}, can use all of it, and code stays as it is`,
    async (fixture) => {
      await workInTranslated(fixture, way);
      await signUpTranslated(fixture, way);
    },
  ]),
);
