// @vitest-environment jsdom
import "fake-indexeddb/auto";
import { act, cleanup, configure, fireEvent, render, screen } from "@testing-library/react";
import { PrivateKeyAccount } from "applesauce-accounts/accounts";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { AccountsProvider } from "applesauce-react/providers";
import { MemoryRouter } from "react-router";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { replyDraftScope } from "@/conversation/drafts/draft-scopes";
import { draftKey, EMPTY_DRAFT, writeDraft } from "@/conversation/drafts/draft-store";
import { sampleEvent } from "@/events/sample-event";
import { buildThreadFor } from "@/events/threads/reply-tree";
import { accounts } from "@/identity/accounts/accounts";
import { AuthModalProvider } from "@/identity/sign-in/auth-modal-context";
import { eventAnchorId } from "@/links/event-reference";
import { playWorker } from "@/markdown/test-worker";
import { TooltipProvider } from "@/ui/controls/tooltip";
import { CommentThreadContext } from "./comment-thread-context";
import { CommentTree } from "./comment-tree";

// Lists grow in portions and some content appears later, so the async finders get ten seconds
// instead of the library's default of one.
configure({ asyncUtilTimeout: 10_000 });

const reader = PrivateKeyAccount.generateNew();
/**
 * Sixty-four hex digits have the shape of a public key. The judge in `show` accepts the first of
 * these and nobody else.
 */
const [maintainer, stranger] = ["a".repeat(64), "b".repeat(64)];
const issue = sampleEvent({ kind: 1621, pubkey: stranger });

/**
 * Extra tags are added after the two that tie the comment to the issue and to its parent. Since
 * `tags` stands after the spread, a caller who passes tags of their own can't lose that tie.
 */
const answer = (parent: NostrEvent, content: string, fields: Partial<NostrEvent> = {}) =>
  sampleEvent({
    kind: 1111,
    pubkey: stranger,
    content,
    ...fields,
    tags: [["E", issue.id], ["e", parent.id], ...(fields.tags ?? [])],
  });
const resolvedBy = (pubkey: string, thread: NostrEvent) =>
  answer(thread, "marked as resolved", { pubkey, tags: [["l", "resolved"]] });

beforeEach(() => {
  playWorker(() => undefined); // texts stay as they were written
  accounts.addAccount(reader);
  accounts.setActive(reader);
  // jsdom has no `matchMedia`. The stub has no `matches` field, so a media query reads as not
  // matching.
  vi.stubGlobal("matchMedia", () => ({ addEventListener: () => {}, removeEventListener: () => {} }));
  Element.prototype.scrollIntoView = () => {};
  for (const observer of ["IntersectionObserver", "ResizeObserver"])
    vi.stubGlobal(
      observer,
      class {
        observe() {}
        unobserve() {}
        disconnect() {}
      },
    );
  // jsdom does no layout and would measure every element as an empty box. A small box at the
  // origin lies within the window, until the last test moves it far down.
  vi.spyOn(Element.prototype, "getBoundingClientRect").mockReturnValue(new DOMRect(0, 0, 10, 10));
});
afterEach(() => {
  cleanup();
  accounts.clearActive();
});

/**
 * Renders the first thread under the issue and no other, so the comments passed must include a
 * direct answer to the issue; otherwise this throws. The address sets the router's location, hash
 * included.
 */
function show(comments: readonly NostrEvent[], address = "/") {
  const [node] = buildThreadFor(issue, comments)?.children ?? [];
  if (!node) throw new Error("No thread");
  const judge = ({ pubkey }: { pubkey: string }) => pubkey === maintainer;
  render(
    <AccountsProvider manager={accounts}>
      <MemoryRouter initialEntries={[address]}>
        <AuthModalProvider>
          <TooltipProvider>
            <CommentThreadContext value={{ rootEvent: issue, repoCoords: [], judge }}>
              <CommentTree node={node} />
            </CommentThreadContext>
          </TooltipProvider>
        </AuthModalProvider>
      </MemoryRouter>
    </AccountsProvider>,
  );
}
/**
 * `getAllByRole` throws when nothing matches, so the fallback to `document` merely satisfies the
 * type checker. The async `act` lets state updates settle before the test looks again.
 */
const pressFirst = (name: string) =>
  act(async () => void fireEvent.click(screen.getAllByRole("button", { name })[0] ?? document));
/**
 * Matches the full text of an element, and throws if two elements carry the same text, so texts
 * within a test have to differ.
 */
const isShown = (text: string) => screen.queryByText(text) !== null;

it("only a maintainer's word folds a thread, and none that the reader is answering or was led to", async () => {
  const question = answer(issue, "Is the gate oiled?");
  const reply = answer(question, "It is.");

  // A stranger's marker is taken out of the replies but doesn't fold the thread: the answer stays
  // visible, and the marker appears as a proposal instead of a comment.
  show([question, reply, resolvedBy(stranger, question)]);
  expect([isShown("It is."), isShown("marked as resolved")]).toEqual([true, false]);
  expect(isShown("proposed resolving (not a maintainer)")).toBe(true);
  cleanup();

  const all = [question, reply, resolvedBy(stranger, question), resolvedBy(maintainer, question)];
  show(all);
  expect([isShown("It is."), isShown("Resolved discussion")]).toEqual([false, true]);
  await pressFirst("Show thread");
  expect([isShown("It is."), isShown("marked as resolved")]).toEqual([true, true]);
  cleanup();

  // The draft belongs to the nested answer, not to the first comment, which proves that drafts
  // anywhere in the thread keep it open.
  const key = draftKey(reader.pubkey, replyDraftScope(reply.id));
  writeDraft(key, { ...EMPTY_DRAFT, body: "But it still" });
  show(all);
  expect([isShown("It is."), isShown("But it still")]).toEqual([true, true]);
  // A composer that comes back with its draft must not pull the focus to itself.
  expect(document.activeElement).toBe(document.body);
  // Without emptying the draft, the last case would be open because of it and would prove nothing
  // about the address.
  writeDraft(key, EMPTY_DRAFT);
  cleanup();

  show(all, `/#${eventAnchorId(reply.id)}`);
  expect(isShown("It is.")).toBe(true);
});

it("folds answers away and says how many", async () => {
  const question = answer(issue, "Who oils the gate?");
  const [first, second] = [answer(question, "I do."), answer(question, "Nobody.")];
  const below = ["When?", "In May.", "Never."].map((text) => answer(second, text));
  show([question, first, second, ...below]);
  await pressFirst("Collapse replies");
  // Five are hidden: two direct answers plus three below the second. The first button in document
  // order belongs to the outermost list, so pressing it hides them all.
  expect(screen.getByRole("button", { name: "Expand replies" }).textContent).toBe("show 5 hidden replies");
  expect(isShown("I do.")).toBe(false);
});

it("a chain of answers without end nests only so far", async () => {
  const chain = [answer(issue, "Ping")];
  while (chain.length < 49) chain.push(answer(chain.at(-1) ?? issue, `Pong ${chain.length}`));
  // Out of sight, comments are bare texts: drawing them all takes seconds.
  vi.mocked(Element.prototype.getBoundingClientRect).mockReturnValue(new DOMRect(0, 100_000, 10, 10));
  show(chain);
  await screen.findByText("Pong 48");
  // Lists stand at depths 1 to 30 and have one button each. The list at depth 30 takes Pong 30 to
  // Pong 48 side by side, so no list follows below it.
  expect(document.querySelectorAll('[aria-label="Collapse replies"]')).toHaveLength(30);
});
