import "fake-indexeddb/auto";
import { expect, test, vi } from "vitest";
import { resolveRepositoryView } from "@/events/authority/resolve-repository";
import { REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import type { Action } from "@/identity/accounts/action-runner";
import { eventStore } from "@/nostr/event-store";
import { person } from "../../../world/people";
import { publishRepair } from "./publish-repair";

const [ada, ben] = [person("ada"), person("ben")];
const published = vi.hoisted((): number[] => []);
vi.mock("@/identity/accounts/action-runner", () => ({
  actionRunner: {
    run: (action: () => Action) =>
      action()({
        self: ben.pubkey,
        sign: async (template) => ben.sign(template),
        publish: async ({ kind }) => {
          published.push(kind);
        },
      }),
  },
}));

// Git servers follow what a maintainer signs: within a team nothing may come between, and a team that is left keeps its own.
test.each([
  ["stays in their team", false, [REPO_STATE_KIND, REPO_ANNOUNCEMENT_KIND]],
  ["goes over to another team", true, [REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND]],
])("whoever %s signs its branches only while they belong to it", async (_, areRecordsFirst, order) => {
  const announcement = ben.sign({ kind: REPO_ANNOUNCEMENT_KIND, created_at: 1000, tags: [["d", "docs"]] });
  eventStore.add(announcement);
  const repo = resolveRepositoryView([announcement], ben.pubkey, "docs");
  if (!repo) throw new Error("no repository");
  const state = ada.sign({
    kind: REPO_STATE_KIND,
    tags: [
      ["d", "docs"],
      ["refs/heads/main", "1".repeat(40)],
    ],
  });
  const names = { dropped: [], onlyThere: [], leftBehind: [], toPush: [], problem: undefined };
  const nothing = { ...names, fallBack: undefined, ownAgain: undefined, isUnread: false };
  await publishRepair({
    repo,
    announcement,
    roleTags: [
      ["M", ada.pubkey],
      ["m", ben.pubkey],
    ],
    branches: { ...nothing, areRecordsFirst, takeOver: { state, elsewhere: [], rival: undefined } },
    servedHeadRef: undefined,
    needs: "nothing",
    execute: (_request, write) =>
      write({
        actorEvent: announcement,
        winner: announcement,
        repositoryRelays: [],
        focusedOutboxRelays: [],
      }),
    onPublished: () => {},
  });
  expect(published.splice(0)).toEqual(order);
});
