// @vitest-environment jsdom
import { renderHook } from "@testing-library/react";
import "fake-indexeddb/auto";
import { expect, it } from "vitest";
import { eventStore } from "@/nostr/event-store";
import { person } from "../../../world/people";
import { storedItemEvents } from "./item-event-index";
import { useItemMentions } from "./use-item-mentions";

// The same events are read in two ways, which must divide them without overlap: the hook finds the
// three mentions, the stored item events the two answers.
it("tells those who mention an item, in today's way or that of old notes, from those who answer it", () => {
  const [ada, ben] = [person("ada"), person("ben")];
  const issue = ada.sign({ kind: 1621, created_at: 100 });
  const say = (kind: number, created_at: number, ...tags: string[][]) => {
    const event = ben.sign({ kind, created_at, tags });
    eventStore.add(event);
    return event.id;
  };
  eventStore.add(issue);
  // The last one is a patch that starts a discussion of its own, so its "e" tag only mentions the
  // issue.
  const mentions = [
    say(1, 200, ["e", issue.id, "", "mention"]),
    say(1, 300, ["q", issue.id]),
    say(1617, 400, ["t", "root"], ["e", issue.id]),
  ];
  // The comment both answers and quotes the issue; the answer wins.
  const answers = [say(1, 500, ["e", issue.id]), say(1111, 600, ["E", issue.id], ["q", issue.id])];

  const page = renderHook(() => useItemMentions(issue.id));
  expect(page.result.current?.map(({ id }) => id)).toEqual(mentions);
  const { comments, patches } = storedItemEvents(eventStore, [issue.id]);
  // Comments come newest first, hence the reversal. The patch that mentions the issue must not
  // appear among its patches.
  expect([comments.map(({ id }) => id).reverse(), patches]).toEqual([answers, []]);
});
