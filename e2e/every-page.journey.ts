import { person } from "../world/people";
import { expectAccessible } from "./accessibility";
import { ExtensionSigner } from "./extension-signer";
import type { Journeys } from "./journey";
import { pages } from "./pages";
import { settled } from "./settled";
import { signIn } from "./sign-in";

/** Whatever page is added to the pictures is looked at here too. */
export const journeys: Journeys = Object.fromEntries(
  Object.entries(pages).map(([name, { path, as }]) => [
    `nobody is shut out of the page "${name}"`,
    async ({ world, visitor }) => {
      const page = await visitor(as === undefined ? {} : { extension: new ExtensionSigner(person(as)) });
      if (as !== undefined) await signIn(page);
      await page.goto(typeof path === "string" ? path : await path(world));
      await settled(page);
      await expectAccessible(page);
    },
  ]),
);
