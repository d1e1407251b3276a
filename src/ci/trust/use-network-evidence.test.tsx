// @vitest-environment jsdom
import "fake-indexeddb/auto";
import "@/nostr/test-bytes";
import { cleanup, renderHook } from "@testing-library/react";
import { PrivateKeyAccount } from "applesauce-accounts/accounts";
import { afterEach, beforeAll, expect, it } from "vitest";
import { gitIndexRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { accounts } from "@/identity/accounts/accounts";
import { unixNow } from "@/lib/newest-first";
import { loadCompiledSignatureCheck } from "@/nostr/compiled-signature-check";
import { startRelay } from "@/nostr/test-relays";
import { person } from "../../../world/people";
import { useNetworkCiEvidence } from "./use-network-evidence";

beforeAll(loadCompiledSignatureCheck); // portable code takes seconds for all these events
afterEach(cleanup);

it("finds in a large network who asked for a CI service, with a handful of questions", async () => {
  // The viewer follows only ada. Loom is named by ada herself, mill only by ada's fellow
  // maintainer, and the flooder by nobody, so the three identities stand for a direct link, one
  // through a shared repository, and none.
  const [me, ada, loom, mill] = [person("me"), person("ada"), person("loom"), person("mill")];
  const flooder = person("flooder");
  const fellow = person("ada's fellow maintainer");
  // The coordinate is under the fellow's key, whom the viewer doesn't follow. It belongs to the
  // network only because both announce "shared" and each names the other as maintainer.
  const shared = ["a", `30617:${fellow.pubkey}:shared`];
  // The contact list also holds a "p" tag that is no key, which must not spoil the search. Ada's
  // 510 repositories name 50 guests in turn (i % 50), and her request concerns number 505, so a
  // search that stopped after the first 500 could miss it.
  const relay = await startRelay(
    me.sign({
      kind: 3,
      tags: [
        ["p", ada.pubkey],
        ["p", "no key"],
      ],
    }),
    ...Array.from({ length: 510 }, (_, i) =>
      ada.sign({
        kind: 30617,
        tags: [
          ["d", `tool-${i}`],
          ["maintainers", person(`guest ${i % 50}`).pubkey],
        ],
      }),
    ),
    ada.sign({
      kind: 9843,
      tags: [
        ["a", `30617:${ada.pubkey}:tool-505`],
        ["p", loom.pubkey],
      ],
    }),
    ...[ada, fellow].map((by) =>
      by.sign({
        kind: 30617,
        tags: [
          ["d", "shared"],
          ["maintainers", ada.pubkey, fellow.pubkey],
        ],
      }),
    ),
    fellow.sign({ kind: 9843, tags: [shared, ["p", mill.pubkey]] }),
    mill.sign({ kind: 9841, tags: [shared] }),
  );
  // Answers for the flooder are always one second older than the "until" that was asked for, so
  // paging back through them would never reach an end. Only the first filter of a request is
  // looked at.
  relay.relay.conduct.alterAnswer = (events, filters) => {
    const [{ authors = [], kinds = [], until = unixNow() } = {}] = filters;
    // There is always another result by somebody whom nobody asked for any.
    if (authors.includes(flooder.pubkey) && kinds.includes(9841))
      return [flooder.sign({ kind: 9841, tags: [shared], created_at: until - 1 })];
    // Strangers' repositories of the same names are all that it gives for a name.
    return authors.length > 0 ? events : events.filter(({ kind }) => kind !== 30617);
  };
  for (const setting of [gitIndexRelaysSetting, lookupRelaysSetting]) setting.next([relay.url]);
  const account = PrivateKeyAccount.fromKey(me.secretKey);
  accounts.addAccount(account);
  // The hook takes its viewer from the active account, and without one it would find nothing.
  accounts.setActive(account);

  const identities = [loom.pubkey, mill.pubkey, flooder.pubkey];
  const { result } = renderHook(() => useNetworkCiEvidence(identities));
  await expect.poll(() => result.current.reading).toBe("read");
  const found = identities.map((pubkey) =>
    result.current.evidence.get(pubkey)?.map(({ summary }) => summary),
  );
  expect(found).toEqual([["Requested on another repository"], ["CI activity in your network"], []]);
  // Asking separately about each of the 510 repositories, or each of the 50 guests, would go far
  // beyond this.
  expect(relay.requests().length).toBeLessThan(20);
});
