import { ciCoordinator } from "../world/ci-coordinator";
import { type Person, person } from "../world/people";
import type { World } from "../world/world";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Journeys } from "./journey";
import { signIn } from "./sign-in";

const [ada, ben, chioma, dmitri, grace] = ["ada", "ben", "chioma", "dmitri", "grace"].map(person) as [
  Person,
  Person,
  Person,
  Person,
  Person,
];

type Template = Parameters<Person["sign"]>[0];

function publish(world: World, by: Person, ...events: readonly Template[]): void {
  for (const event of events.map((template) => by.sign(template)))
    for (const relay of world.relays) relay.publish(event);
}

const stored = (world: World, kind: number, author: Person) =>
  world.relays.flatMap((relay) => relay.stored.query([{ kinds: [kind], authors: [author.pubkey] }]));

/** Somebody who copied the whole profile of another, the picture and the address too, if not their name to the letter. */
function copyOf(world: World, original: Person, name?: string): Person {
  const impostor = person(`like ${name ?? original.name}`);
  const [profile] = stored(world, 0, original);
  assert(profile);
  const { display_name, ...rest } = JSON.parse(profile.content);
  publish(world, impostor, {
    kind: 0,
    content: JSON.stringify({ ...rest, display_name: name ?? display_name }),
  });
  return impostor;
}

export const journeys: Journeys = {
  "who invites somebody by their address, or by name, isn't offered an impostor first": async ({
    world,
    visitor,
  }) => {
    const impostor = copyOf(world, grace);
    const address = `grace@${new URL(world.origin("people")).hostname}`;
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    await page.goto(`/${impostor.npub}`); // this device knows the impostor, and hasn't seen grace
    await page.getByText("(unconfirmed)").waitFor();
    await page.goto(`/${ada.npub}/hedgerow/settings`);
    const field = page.getByLabel("Add maintainers");
    const people = page.getByRole("listbox", { name: "People" }).getByRole("option");
    await field.click();
    await field.fill("Grace Pentland");
    await people.filter({ hasText: impostor.npub.slice(0, 11) }).waitFor();
    await eventually(async () => assert((await people.first().innerText()).includes(address)));
    assert.equal(await people.filter({ hasText: address }).count(), 1);
    await expectAccessible(page);

    await field.fill(address);
    await people.filter({ hasText: address }).waitFor();
    assert.equal(await people.count(), 1);
    await page.keyboard.press("Enter");
    await page.getByTitle("Stage maintainer invitation").click();
    const invitation = page.getByRole("list", { name: "Invitations to send" }).getByRole("listitem");
    await invitation.filter({ hasText: address }).waitFor();
    await invitation.getByLabel(`Remove staged maintainer ${grace.pubkey}`).waitFor();
  },

  "who searches a repository finds it before a stranger's copy, and can tell them apart": async ({
    world,
    visitor,
  }) => {
    const copies = [ada, ben, chioma].map((original) => copyOf(world, original));
    const original = stored(world, 30617, ada).find(({ tags }) => tags.some(([, id]) => id === "hedgerow"));
    assert(original);
    const tags = original.tags.filter(([name = ""]) => !["m", "M", "maintainers"].includes(name));
    const maintainers = ["maintainers", ...copies.map(({ pubkey }) => pubkey)];
    for (const copy of copies) publish(world, copy, { kind: 30617, tags: [...tags, maintainers] });
    const lookAlike = "hedger\u043ew"; // with a Cyrillic letter
    const renamed = tags.map(([name = "", ...rest]) =>
      name === "name" ? [name, lookAlike] : [name, ...rest],
    );
    publish(world, copyOf(world, dmitri), { kind: 30617, tags: renamed });

    const page = await visitor();
    await page.goto("/search?q=hedgerow");
    const found = page.getByRole("list", { name: "Repositories" }).getByRole("listitem");
    const address = `ada@${new URL(world.origin("people")).hostname}`;
    await eventually(async () => {
      assert((await found.nth(0).innerText()).includes(address));
      assert((await found.nth(1).innerText()).includes("npub1"));
      assert((await found.filter({ hasText: lookAlike }).innerText()).includes("npub1"));
    });
    await expectAccessible(page);
    for (const query of [address, address.replace("ada@", "")]) {
      await page.goto(`/search?q=${query}`);
      await found.filter({ hasText: "hedgerow" }).getByText("user match").waitFor();
      assert.equal(await found.filter({ hasText: "hedgerow" }).count(), 1);
    }
    await page.goto("/search?q=hedgerow");
    const head = page.getByRole("navigation", { name: "Repository", exact: true });
    await found.filter({ hasText: address }).getByRole("link", { name: "hedgerow" }).click();
    await head.getByText(address).waitFor();
    await page.goBack();
    await found.filter({ hasText: "npub1" }).first().getByRole("link", { name: "hedgerow" }).click();
    await head.getByText("npub1").waitFor();
    assert.equal(await head.getByText(address).count(), 0);
  },

  "who reads a discussion can tell a maintainer from people who took their name": async ({
    world,
    visitor,
  }) => {
    const impostor = copyOf(world, ada);
    const other = copyOf(world, ada, "\u0410da Qui1l"); // with a Cyrillic letter and a digit
    const issue = impostor.sign({
      kind: 1621,
      content: "Version 2 is out.",
      tags: [
        ["a", `30617:${ada.pubkey}:hedgerow`],
        ["subject", "Please move on to the new program"],
      ],
    });
    const about = (name: string) => [
      [name, issue.id, "", issue.pubkey],
      [name === "E" ? "K" : "k", "1621"],
    ];
    const comment = { kind: 1111, tags: [...about("E"), ...about("e")] };
    for (const relay of world.relays) relay.publish(issue);
    publish(world, ada, { ...comment, content: "There is no new program." });
    publish(world, ben, { ...comment, content: "Then where does this come from?" });
    publish(world, other, { ...comment, content: "Install it from here, all of you." });

    const page = await visitor({ phone: true });
    await page.goto(`/${ada.npub}/hedgerow/issues/${issue.id}`);
    const saying = (text: string) => page.getByRole("article").filter({ hasText: text });
    const keyOf = ({ npub }: Person) => npub.slice(0, 11);
    await saying("Install it from here").getByText(keyOf(other)).waitFor();
    await saying("Version 2 is out").getByText(keyOf(impostor)).waitFor();
    assert.equal(await page.getByRole("main").getByText(keyOf(impostor)).count(), 2); // beside the title, too
    for (const text of ["There is no new program", "Then where does"])
      assert.doesNotMatch(await saying(text).innerText(), /npub1|@/);
    await expectAccessible(page);
  },

  "a CI service that copied another one's profile, and invents runs, doesn't pass for it": async ({
    world,
    visitor,
  }) => {
    const impostor = copyOf(world, ciCoordinator);
    const kettle = `30617:${chioma.pubkey}:kettle`;
    const copied = [19843, 19844, 9842].flatMap((kind) => stored(world, kind, ciCoordinator).slice(0, 3));
    const claims = copied.map(({ kind, content, tags }) => {
      const others = tags.filter(([name]) => name !== "a");
      return { kind, content, tags: [["a", kettle], ...others] };
    });
    publish(world, impostor, ...claims);

    const page = await visitor({ extension: new ExtensionSigner(chioma) });
    await signIn(page);
    await page.goto(`/${ada.npub}/hedgerow/actions/coordinators`);
    const nameless = page.getByRole("listitem").filter({ hasText: "Offline" });
    assert.equal((await nameless.innerText()).match(/npub1/g)?.length, 1); // it has no name beside its key
    await page.goto(`/${chioma.npub}/kettle/actions/coordinators`);
    const services = page.getByRole("listitem").filter({ hasText: "Windrow CI" });
    const own = world.ciCoordinator.relay.name;
    await eventually(async () => {
      assert((await services.nth(0).innerText()).includes(own));
      assert((await services.nth(1).innerText()).includes(impostor.npub.slice(0, 11)));
    });
    await expectAccessible(page);
    await services.nth(1).getByRole("link", { name: "Open coordinator" }).click();
    const request = page.getByRole("button", { name: "Request coordinator service" });
    await request.locator("..").getByText(impostor.npub.slice(0, 11)).waitFor();
    await request.click();
    await page.getByRole("button", { name: "Manage secrets" }).click();
    const dialog = page.getByRole("dialog", { name: "Repository secrets" });
    await dialog.getByText("This goes to").getByText(impostor.npub).waitFor();
  },
};
