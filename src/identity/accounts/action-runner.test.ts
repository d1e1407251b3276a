import { PrivateKeyAccount } from "applesauce-accounts/accounts";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { beforeEach, expect, test, vi } from "vitest";
import { RELAY_LIST_KIND } from "@/events/event-kinds";
import { fixedRelayGroupId } from "@/nostr/outbox/relay-group-id";
import { accounts } from "./accounts";
import { type ActionContext, actionRunner } from "./action-runner";

const published = vi.hoisted(() => [] as { event: NostrEvent; groups: string[] | undefined }[]);
vi.mock("@/nostr/publish-event", () => ({
  publishEvent: async (event: NostrEvent, groups?: string[]) => void published.push({ event, groups }),
}));

const publishKind =
  (kind: number, tags: string[][] = [], previousOutboxes?: string[]) =>
  () =>
  async ({ self, sign, publish }: ActionContext) =>
    publish(await sign({ kind, content: `by ${self}`, tags, created_at: 1 }), previousOutboxes);

beforeEach(() => {
  published.length = 0;
  for (const account of accounts.accounts) accounts.removeAccount(account);
});

test("each run belongs to who is active as it begins, and stays theirs", async () => {
  const [ada, ben] = [PrivateKeyAccount.generateNew(), PrivateKeyAccount.generateNew()];
  await expect(actionRunner.run(publishKind(1))).rejects.toThrow("No active account");
  for (const account of [ada, ben]) {
    accounts.addAccount(account);
    accounts.setActive(account);
    const run = actionRunner.run(publishKind(1));
    accounts.clearActive();
    await run;
  }
  for (const [index, { pubkey }] of [ada, ben].entries()) {
    expect(published[index]?.event).toMatchObject({ pubkey, content: `by ${pubkey}` });
  }
});

test("a changed relay list must reach the relays it names, and is offered to those it named before", async () => {
  const account = PrivateKeyAccount.generateNew();
  accounts.addAccount(account);
  accounts.setActive(account);
  const tags = [
    ["r", "wss://new.example/"],
    ["r", "wss://inbox.example/", "read"],
  ];
  await actionRunner.run(publishKind(RELAY_LIST_KIND, tags, ["wss://old.example"]));
  await actionRunner.run(publishKind(RELAY_LIST_KIND, tags));
  const next = fixedRelayGroupId(["wss://new.example"]);
  const previous = `best-effort:${fixedRelayGroupId(["wss://old.example"])}`;
  expect(published.map(({ groups }) => groups)).toEqual([[previous, next], [next]]);
});
