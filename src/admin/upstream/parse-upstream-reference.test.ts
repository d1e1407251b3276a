import { naddrEncode, npubEncode } from "nostr-tools/nip19";
import { expect, test } from "vitest";
import { PRODUCT_WEB_URL } from "@/device/built-in-services";
import { formatUpstreamInput, parseUpstreamReference } from "./parse-upstream-reference";

const pubkey = "a".repeat(64);
const npub = npubEncode(pubkey);
const docs = `30617:${pubkey}:docs`;
const relay = "wss://relay.example";

test("the upstream is read from whatever people paste", () => {
  const naddr = (kind: number) => naddrEncode({ kind, pubkey, identifier: "docs", relays: [relay] });
  const cases: Record<string, string> = {
    [`see ${naddr(30617).toUpperCase()}!`]: `${docs} ${relay}`,
    [naddr(30618)]: "",
    [`nostr://${npub}/docs`]: docs,
    [`nostr://${npub}/relay.example/docs`]: `${docs} ${relay}`,
    "nostr://ada@people.example/docs": "ada@people.example docs?",
    [`${docs} | the original`]: docs,
    [`https://forge.example/n/${npub}/docs/issues`]: docs,
    [`https://forge.example/${npub}/docs/wiki`]: docs,
    "https://gitlab.com/ada.quill/docs": "https://gitlab.com/ada.quill/docs",
    [`${PRODUCT_WEB_URL}/r/${npub}/docs/issues`]: docs,
    [`${npub}/docs`]: docs,
    [`https://grasp.example/${npub}/docs.git`]: `https://grasp.example/${npub}/docs.git`,
    "(https://git.example/docs.git).": "https://git.example/docs.git",
    [`${npub}/docs https://git.example/docs.git`]: `${docs} https://git.example/docs.git`,
    [`nostr://${npub}/docs https://forge.example/docs`]: docs,
    "git@git.example:ada/docs": "git@git.example:ada/docs",
    "git@git.example": "",
    "https://[git.example/docs.git": "",
    "no repository": "",
  };
  for (const [text, expected] of Object.entries(cases)) {
    const { upstream, pendingNip05 } = parseUpstreamReference(text);
    const read = pendingNip05
      ? `${pendingNip05.nip05} ${pendingNip05.identifier}?`
      : [upstream.repository, upstream.relayHint, upstream.gitUrl].filter(Boolean).join(" ");
    expect.soft(read, text).toBe(expected);
    if (!pendingNip05)
      expect.soft(parseUpstreamReference(formatUpstreamInput(upstream)).upstream, text).toEqual(upstream);
  }
});
