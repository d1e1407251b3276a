// @vitest-environment jsdom
import { cleanup, render } from "@testing-library/react";
import { verifiedSymbol } from "applesauce-core/helpers/event";
import { AccountsProvider } from "applesauce-react/providers";
import type { NostrEvent } from "nostr-tools/pure";
import { MemoryRouter } from "react-router";
import { afterEach, expect, test } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import { accounts } from "@/identity/accounts/accounts";
import { eventPath, toNevent } from "@/links/event-reference";
import { buildRepositoryPath } from "@/links/repository-path";
import { eventStore } from "@/nostr/event-store";
import { EmbeddedEventCard } from "./event-cards";

afterEach(cleanup);

const ada = "a".repeat(64);
const hedge = buildRepositoryPath(ada, "hedge");
const inHedge = ["a", `30617:${ada}:hedge`];
/**
 * The patch has no subject tag: its title must come from the "Subject:" line, with "[PATCH]"
 * removed, which leaves "Trim it".
 */
const patch = sampleEvent({ kind: 1617, tags: [inHedge], content: "Subject: [PATCH] Trim it\n" });
const issue = sampleEvent({ kind: 1621, tags: [["subject", "It rains in"]] });
// The comment case names this patch by id alone, so the card has to find it in the store. The mark
// stands for a signature check already done, as a sample event would not pass a real one. The
// issue needs no place there, because its card gets the event directly.
eventStore.add(Object.assign(patch, { [verifiedSymbol]: true }));

// Text content joins neighbouring elements without spaces, hence "inby". Each expected text stops
// at "by", since the author's name and the time follow. An undefined path means that links are not
// checked.
test.each<[string, NostrEvent, string, string | undefined]>([
  ["an issue without a repository", issue, "Git IssueIt rains inby", eventPath(issue)],
  ["a patch", patch, "Git Patch for hedge:Trim itby", `${hedge}/prs/${toNevent(patch.id)}`],
  ["a repository without a name", sampleEvent({ kind: 30617 }), "Git Repository:(unnamed)by", undefined],
  [
    "a comment on a patch",
    sampleEvent({ kind: 1111, tags: [["E", patch.id]], content: " Why? \nBecause" }),
    "hedgepull requestTrim itWhy?by",
    `${hedge}/prs/${toNevent(patch.id)}`,
  ],
  [
    "a comment on something unknown",
    sampleEvent({ kind: 1111, tags: [["E", "f".repeat(64)]], content: `Hm, nostr:npub1${"q".repeat(58)}` }),
    "kind:1111Hm, npub1qqqqq…by",
    undefined,
  ],
  ["a blank note", sampleEvent({ kind: 1, content: "   " }), "kind:1by", undefined],
  [
    "a long note",
    sampleEvent({ kind: 1, content: "x".repeat(200) }),
    `kind:1${"x".repeat(120)}…by`,
    undefined,
  ],
])("%s", (_, event, text, path) => {
  const { container } = render(
    <AccountsProvider manager={accounts}>
      <MemoryRouter>
        <EmbeddedEventCard event={event} />
      </MemoryRouter>
    </AccountsProvider>,
  );
  // The card holds several links, to the author and the repository among others, so the path only
  // has to be one of them.
  expect(container.textContent).toContain(text);
  if (path !== undefined)
    expect([...container.querySelectorAll("a")].map((link) => link.pathname)).toContain(path);
});
