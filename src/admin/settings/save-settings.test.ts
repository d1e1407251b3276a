import type { NostrEvent } from "nostr-tools/pure";
import { expect, test, vi } from "vitest";
import { resolveRepositoryView } from "@/events/authority/resolve-repository";
import { REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import type { Action } from "@/identity/accounts/action-runner";
import { eventStore } from "@/nostr/event-store";
import { person } from "../../../world/people";
import { saveRepositorySettings } from "./save-settings";

const [ada, ben] = [person("ada"), person("ben")];
const published: NostrEvent[] = [];
let whileSigning = () => {};

vi.mock("@/identity/accounts/action-runner", () => ({
  actionRunner: {
    run: (action: (...args: unknown[]) => Action, ...args: unknown[]) =>
      action(...args)({
        self: ada.pubkey,
        sign: async (template) => {
          whileSigning();
          return ada.sign(template);
        },
        publish: async (event) => {
          published.push(event);
        },
      }),
  },
}));

test("a new default branch never takes back what somebody pushed while the maintainer approved it", async () => {
  const people = [ada.pubkey, ben.pubkey];
  const announcements = [ada, ben].map((author) =>
    author.sign({
      kind: REPO_ANNOUNCEMENT_KIND,
      tags: [
        ["d", "docs"],
        ["maintainers", ...people],
      ],
      content: "",
    }),
  );
  const repo = resolveRepositoryView(announcements, ada.pubkey, "docs");
  if (!repo) throw new Error("no repository");
  const stateAt = (created_at: number, commit: string) =>
    ben.sign({
      kind: REPO_STATE_KIND,
      created_at,
      content: "",
      tags: [
        ["d", "docs"],
        ["refs/heads/main", commit.repeat(40)],
        ["refs/heads/next", "3".repeat(40)],
        ["HEAD", "ref: refs/heads/main"],
      ],
    });
  const before = stateAt(1000, "1");
  eventStore.add(before);

  const save = (whileChanging: () => void) =>
    saveRepositorySettings(
      {
        repo,
        pubkey: ada.pubkey,
        execute: (_request, write) =>
          write({ actorEvent: undefined, winner: before, repositoryRelays: [], focusedOutboxRelays: [] }),
        membership: {
          enabled: true,
          deliveryBlocked: false,
          pendingIntent: undefined,
          failure: undefined,
          clearFailure: () => {},
          mutate: async () => {
            whileChanging();
            return before;
          },
        },
      },
      {
        fields: undefined,
        announcementId: "",
        roster: { addPubkeys: [person("elif").pubkey], removePubkeys: [] },
        branch: "next",
        stateId: before.id,
      },
    );
  await save(() => {});
  expect(published.map(({ tags }) => tags.at(-1))).toEqual([["HEAD", "ref: refs/heads/next"]]);
  published.length = 0;
  const push = () => void eventStore.add(stateAt(2000, "2"));
  await expect(save(push)).rejects.toThrow(/changed after this operation/);
  eventStore.remove(stateAt(2000, "2"));
  eventStore.add(before);
  whileSigning = push;
  await expect(save(() => {})).rejects.toThrow(/changed after this operation/);
  expect(published).toEqual([]);
});
