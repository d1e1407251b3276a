import { expect, it } from "vitest";
import { eventStore } from "@/nostr/event-store";
import { person } from "../../../world/people";
import { deleteEventsAction } from "./react-and-delete-actions";

it("takes back a title where it was sent: to the author of the issue as well", async () => {
  const [ada, grace] = [person("ada"), person("grace")];
  const issue = grace.sign({ kind: 1621 });
  eventStore.add(issue);
  const title = ada.sign({ kind: 1985, tags: [["e", issue.id]] });
  let groups: readonly string[] | undefined;
  await deleteEventsAction([title])({
    self: ada.pubkey,
    sign: async (template: { kind: number }) => ada.sign(template),
    publish: async (_, sentTo) => {
      groups = sentTo;
    },
  });
  expect(groups).toEqual([`outbox:${ada.pubkey}`, `inbox:${grace.pubkey}`]);
});
