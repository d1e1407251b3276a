/*
 * Checks what is read from issues, patches and pull requests: title, body, repositories, relay
 * hints and target branch. A table reads title and body from one event together, since for a patch
 * each falls back from the description tag to the mail separately. The second group shares one
 * pull request whose tags mix usable coordinates with ones that must be dropped.
 */
import { describe, expect, it } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import { repositoriesOf } from "./item-events";
import {
  addressRelayHints,
  getItemBody,
  getItemSubject,
  getPrTargetBranch,
  repositoryAnnouncementFilters,
} from "./item-readers";

describe("subject and body", () => {
  // Without a diff the "---" isn't searched for: diffstat and separator are peeled off from the
  // end, which leaves "It reads.".
  const mail = "Subject: [PATCH 2/5] Add parser\n\nIt reads.\n---\n x | 1 +";
  it.each([
    ["subject tag", { kind: 1621, tags: [["subject", "Title"]], content: "Text" }, "Title", "Text"],
    ["empty subject tag", { kind: 1621, tags: [["subject", ""]], content: "Text" }, "(untitled)", "Text"],
    ["subject that nobody sees", { kind: 1621, tags: [["subject", "\u200b\u202e"]] }, "(untitled)", ""],
    ["blank subject tag", { kind: 1621, tags: [["subject", " \t"]], content: "Text" }, "(untitled)", "Text"],
    ["no subject tag", { kind: 1621, content: "  First \nsecond" }, "First", "  First \nsecond"],
    ["patch mail", { kind: 1617, content: mail }, "Add parser", "It reads."],
    [
      "description tag",
      { kind: 1617, content: mail, tags: [["description", "[PATCH 1/2] Other\n\nWhy"]] },
      "Other",
      "Why",
    ],
    [
      "one-line description tag",
      { kind: 1617, content: mail, tags: [["description", "Other"]] },
      "Other",
      "It reads.",
    ],
    ["patch without mail", { kind: 1617, content: "diff --git a/x b/x" }, "(untitled)", ""],
  ])("come from the %s", (_, fields, subject, body) => {
    const event = sampleEvent(fields);
    expect([getItemSubject(event), getItemBody(event)]).toEqual([subject, body]);
  });
});

describe("the repositories an event names", () => {
  // One key is in capitals because coordinates must come back in lower case.
  const [a, b] = ["a".repeat(64), "B".repeat(64)];
  const event = sampleEvent({
    kind: 1618,
    tags: [
      ["a", `30617:${a}:x`, "wss://Relay.example/"],
      ["a", `30617:${a}:quoted`, "wss://other.example", "mention"],
      ["a", `30618:${a}:x`, "wss://relay.example"],
      ["a", "30617:me:x"],
      ["a", `30617:${b}:x:y`],
      ["a", `30617:${a}:x`],
      ["b", "develop"],
    ],
  });

  it("leaves out mentions and what is no repository", () => {
    // The repeated coordinate counts once, and an identifier may itself hold a colon, as "x:y"
    // does.
    expect(repositoriesOf(event)).toEqual([`30617:${a}:x`, `30617:${b.toLowerCase()}:x:y`]);
    // Hints come from "a" tags of other kinds too: the 30618 tag's relay merely equals the first
    // once that is normalised.
    expect(addressRelayHints(event)).toEqual(["wss://relay.example"]);
    expect(repositoryAnnouncementFilters([`30617:${a}:x:y`, "30617:me:x"])).toEqual([
      { kinds: [30617], authors: [a], "#d": ["x:y"], limit: 1 },
    ]);
  });

  it("reads the target branch of pull requests only", () => {
    expect(getPrTargetBranch(event)).toBe("develop");
    expect(getPrTargetBranch({ ...event, kind: 1621 })).toBeUndefined();
  });
});
