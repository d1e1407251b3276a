/*
 * Checks the tags and text that CommentFactory.create gives a comment: root scope in capitals
 * first, then the parent in small letters, then mentions, hashtags and extra tags. Lists of tags
 * are compared in order, so moving a step in the factory fails here. The tests share one issue.
 * The last test records a relay on it, while earlier ones expect an empty relay for it, so that
 * test has to stay at the end.
 */
import { addSeenRelay } from "applesauce-core/helpers/relays";
import { npubEncode } from "nostr-tools/nip19";
import { expect, it } from "vitest";
import { setRelayHintEventStore } from "@/events/relay-hints";
import { sampleEvent } from "@/events/sample-event";
import { CommentFactory } from "./comment-event";
import { referenceTagsFromContent } from "./content-tags";

const issue = sampleEvent({ kind: 1621, pubkey: "a".repeat(64) });
const scope = [
  ["E", issue.id, "", issue.pubkey],
  ["K", "1621"],
  ["P", issue.pubkey],
];

it("answers an item, names whom it mentions and links bare references", async () => {
  const reader = "b".repeat(64);
  const text = `Ask ${npubEncode(reader)} about #Docs \`#code\``;
  const comment = await CommentFactory.create(issue, text, { extraTags: [["imeta", "x"]] });
  expect(comment.content).toBe(`Ask nostr:${npubEncode(reader)} about #Docs \`#code\``);
  // The reader's "p" tag is found in the text and so follows the parent author's. The hashtag is
  // lowercased from #Docs to docs, and #code gives no tag because it stands in backticks.
  expect(comment.tags).toEqual([
    ...scope,
    ["e", issue.id, "", issue.pubkey],
    ["k", "1621"],
    ["p", issue.pubkey],
    ["p", reader],
    ["t", "docs"],
    ["imeta", "x"],
  ]);
});

it("leaves keys in code as they are, and names nobody for them", async () => {
  const [reader, other] = [npubEncode("b".repeat(64)), npubEncode("c".repeat(64))];
  // Holds the key bare and with its prefix in a fence, and once more in inline code. A pasted
  // reference is only rewritten where the text with code crossed out still equals the original at
  // that place.
  const code = `\`\`\`\nseen ${other}\nnostr:${other}\n\`\`\`\nand \`ask ${other}\``;
  const comment = await CommentFactory.create(issue, `@${reader}:\n${code}`);
  expect(comment.content).toBe(`nostr:${reader}:\n${code}`);
  expect(comment.tags.filter(([name]) => name === "p").map(([, pubkey]) => pubkey)).toEqual([
    issue.pubkey,
    "b".repeat(64),
  ]);
  // Needs a check of its own: this function crosses out code itself and takes nothing from the
  // factory.
  expect(referenceTagsFromContent(code)).toEqual([]);
});

it("answers a comment within the same item, with the relay it names", async () => {
  // The "E" tag already names a relay, so no other is looked up. The reply copies it less its
  // final slash, and the hint doesn't spill over to the "e" tag, which is about another event.
  const hinted = [["E", issue.id, "wss://relay.example/", issue.pubkey], ...scope.slice(1)];
  const comment = sampleEvent({ kind: 1111, pubkey: "b".repeat(64), tags: hinted });
  const reply = await CommentFactory.create(comment, "Yes");
  expect(reply.tags).toEqual([
    ["E", issue.id, "wss://relay.example", issue.pubkey],
    ...scope.slice(1),
    ["e", comment.id, "", comment.pubkey],
    ["k", "1111"],
    ["p", comment.pubkey],
  ]);
});

it("answers a reply of an earlier kind within the item, where others look for it", async () => {
  const note = sampleEvent({ kind: 1622, pubkey: "b".repeat(64), tags: [["e", issue.id, "", "root"]] });
  // Without the root option the note would count as its own root, since a scope is read from the
  // parent's tags only if the parent is a comment.
  const reply = await CommentFactory.create(note, "Yes", { root: issue });
  expect(reply.tags).toEqual([...scope, ["e", note.id, "", note.pubkey], ["k", "1622"], ["p", note.pubkey]]);
});

it("refuses to answer a comment that belongs to nothing", async () => {
  // Calling inside then turns a direct throw into a rejection too, so the test holds whichever way
  // the error comes.
  await expect(
    Promise.resolve().then(() => CommentFactory.create(sampleEvent({ kind: 1111 }), "x")),
  ).rejects.toThrow("Comment missing root pointer");
});

it("tells whoever hears of it where the item and the comment that it answers are", async () => {
  const comment = sampleEvent({ kind: 1111, pubkey: "b".repeat(64), tags: scope });
  const held = new Map([issue, comment].map((event) => [event.id, event]));
  // The comment names the issue only by id, so its relay can't be found without a store that
  // returns the event. The parent is at hand as an event and needs no lookup.
  setRelayHintEventStore({ getEvent: (id) => held.get(id), getReplaceable: () => undefined });
  addSeenRelay(issue, "wss://garden.example/");
  addSeenRelay(comment, "wss://cleo.example/");
  const reply = await CommentFactory.create(comment, "Yes");
  expect(reply.tags.filter(([name]) => name === "E" || name === "e")).toEqual([
    ["E", issue.id, "wss://garden.example", issue.pubkey],
    ["e", comment.id, "wss://cleo.example", comment.pubkey],
  ]);
});
