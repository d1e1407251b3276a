import type { NostrEvent } from "nostr-tools/pure";
import { describe, expect, it } from "vitest";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveRepositoryView } from "@/events/authority/resolve-repository";
import { A, announcement, B } from "@/events/authority/test-announcements";
import { invitationFor, repairChoice } from "./announcement-repair";

function viewOf(announcements: NostrEvent[]): RepositoryView {
  const view = resolveRepositoryView(announcements, A, "docs");
  if (!view) throw new Error("no repository");
  return view;
}

/** The properties that are set, in words. */
function flags(choice: object | undefined): string {
  if (!choice) return "nothing";
  return Object.entries(choice)
    .flatMap(([name, value]) => (value === true || (value && !Array.isArray(value)) ? name : []))
    .join(" ");
}

const NOW = 1000;

describe("what B is offered as somebody invited to A's repository", () => {
  const inviting = announcement(A, "M A | m B 500 | maintainers A B");
  it.each<[string, NostrEvent[], { invitation: string; repair: string }]>([
    ["no announcement yet", [], { invitation: "isInvited", repair: "" }],
    [
      "a role that only ends in defer",
      [announcement(B, "m B 100 defer | maintainers")],
      { invitation: "isInvited mendedSelfDefer", repair: "hasSelfDefers repaired byAcceptance" },
    ],
    [
      "an earlier interval before the one that ends in defer",
      [announcement(B, "m B 100 200 300 defer | maintainers")],
      { invitation: "isInvited isBlocked", repair: "hasSelfDefers repaired" },
    ],
    [
      "two records that end in defer",
      [announcement(B, "m B 100 defer | m B 300 defer | maintainers")],
      {
        invitation: "isInvited isBlocked",
        repair: "hasSelfDefers repaired isAmbiguous isBlockedByDuplicates hasOtherFaults needsAdvancedRepair",
      },
    ],
  ])("%s", (_, own, expected) => {
    const view = viewOf([inviting, ...own]);
    expect({
      invitation: flags(invitationFor(view, B, NOW)),
      repair: flags(repairChoice(view, B, NOW)),
    }).toEqual(expected);
  });
});

it("offers a moderator to leave, and strangers nothing", () => {
  const view = viewOf([announcement(A, "M A | o B"), announcement(B, "M A | o B")]);
  expect(invitationFor(view, B, NOW)).toMatchObject({ isInvited: false, inviters: [A], isBlocked: false });
  expect(invitationFor(view, "e".repeat(64), NOW)).toBeUndefined();
});
