import type { NostrEvent } from "applesauce-core/helpers/event";
import { BehaviorSubject, from } from "rxjs";
import { expect, it } from "vitest";
import { person } from "../../../world/people";
import { expandReplyTree } from "./expand-reply-tree";

it("finds replies to replies, and asks each relay once for each", async () => {
  const reply = (to: string, content: string) => person("ada").sign({ kind: 1, tags: [["e", to]], content });
  const one = reply("root", "one");
  const two = reply(one.id, "two");
  const replies: Record<string, NostrEvent[]> = { root: [one, one], [one.id]: [two] };
  const names = new Map([
    ["root", "root"],
    [one.id, "one"],
    [two.id, "two"],
  ]);
  const asked: string[] = [];
  const relays = new BehaviorSubject(["wss://a.example"]);
  const heard = new Set<string>();
  expandReplyTree("root", relays, (id, urls) => {
    for (const url of urls) asked.push(`${names.get(id)} on ${url}`);
    return from(replies[id] ?? []);
  }).subscribe((event) => heard.add(event.content));
  await expect.poll(() => [...heard]).toEqual(["one", "two"]);

  const onRelay = (url: string) => ["root", "one", "two"].map((name) => `${name} on ${url}`);
  expect(asked).toEqual(onRelay("wss://a.example"));
  relays.next(["wss://a.example/", "wss://b.example"]);
  await expect.poll(() => asked).toEqual([...onRelay("wss://a.example"), ...onRelay("wss://b.example")]);
});
