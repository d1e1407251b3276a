// @vitest-environment jsdom
import { cleanup, configure, fireEvent, render, screen } from "@testing-library/react";
import { PrivateKeyAccount } from "applesauce-accounts/accounts";
import { verifiedSymbol } from "applesauce-core/helpers/event";
import { AccountsProvider } from "applesauce-react/providers";
import { afterEach, expect, test } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import { accounts } from "@/identity/accounts/accounts";
import { eventStore } from "@/nostr/event-store";
import { BlossomImage, BlossomVideo } from "./blossom-media";

// Applies to the `findBy` queries, which wait one second by default.
configure({ asyncUtilTimeout: 10_000 });

// Without this, pictures from earlier tests would stay in the document, and looking up "A hedge"
// would find several.
afterEach(cleanup);

const hash = "ab".repeat(32);
const show = (src: string) => {
  render(
    <AccountsProvider manager={accounts}>
      <BlossomImage src={src} alt="A hedge" width="40" />
    </AccountsProvider>,
  );
  // Looked up anew on each call, because a failure may replace the element.
  const image = () => screen.getByAltText<HTMLImageElement>("A hedge");
  return { src: () => image().src, fail: () => fireEvent.error(image()) };
};

test("a file named by its hash is looked for on each of the reader's servers, then given up until a retry", async () => {
  const ada = PrivateKeyAccount.generateNew();
  accounts.addAccount(ada);
  accounts.setActive(ada);
  const servers = ["https://one.example/path", "https://media.example", "no address", "https://two.example"];
  const tags = servers.map((url) => ["server", url]);
  const list = sampleEvent({ kind: 10063, pubkey: ada.pubkey, tags });
  // The mark tells applesauce that the signature has already been checked, so the sample can enter
  // the store.
  eventStore.add(Object.assign(list, { [verifiedSymbol]: true }));

  const image = show(`https://media.example/${hash}.png?size=2`);
  const tried = [image.src()];
  for (let i = 0; i < 2; i++) {
    image.fail();
    tried.push(image.src());
  }
  // The address in the text comes first and isn't tried again when the list names the same server.
  // The path of "one" is dropped, the entry that is no URL is skipped, and the query is kept.
  expect(tried).toEqual(["media", "one", "two"].map((name) => `https://${name}.example/${hash}.png?size=2`));
  // The third failure uses up the last server, so the message replaces the image.
  image.fail();
  screen.getByText("Could not load media.");
  fireEvent.click(screen.getByRole("button", { name: "Retry now" }));
  // A retry starts over at the first address, not at the server that failed last.
  expect((await screen.findByAltText<HTMLImageElement>("A hedge")).src).toBe(tried[0]);
});

test("any other picture has one address only, and leaves its words", () => {
  // Its name is no hash, so one failure is final and the alt text is shown in place of the image.
  show("https://media.example/hedge.png").fail();
  screen.getByText("A hedge");
});

test("the address of a page about a picture or video is a link again", () => {
  const { container } = render(
    <AccountsProvider manager={accounts}>
      <BlossomImage src="https://wiki.example/File:Kettle.svg" />
      <BlossomVideo src="https://code.example/blob/main/demo.mp4" />
    </AccountsProvider>,
  );
  // `querySelectorAll` returns a fixed list, so the loop still reaches the video after the image
  // has been replaced. Neither has an alt text, which would otherwise be shown instead of a link
  // for the image.
  for (const media of container.querySelectorAll("img, video")) fireEvent.error(media);
  expect(screen.getAllByRole("link").map((link) => [link.textContent, link.getAttribute("href")])).toEqual(
    ["https://wiki.example/File:Kettle.svg", "https://code.example/blob/main/demo.mp4"].map((url) => [
      url,
      url,
    ]),
  );
});
