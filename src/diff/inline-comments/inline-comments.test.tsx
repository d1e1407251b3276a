// @vitest-environment jsdom
import "fake-indexeddb/auto";
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { PrivateKeyAccount } from "applesauce-accounts/accounts";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { AccountsProvider } from "applesauce-react/providers";
import { MemoryRouter } from "react-router";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { replyDraftScope } from "@/conversation/drafts/draft-scopes";
import { draftKey, EMPTY_DRAFT, writeDraft } from "@/conversation/drafts/draft-store";
import { sampleEvent } from "@/events/sample-event";
import { accounts } from "@/identity/accounts/accounts";
import { actionRunner } from "@/identity/accounts/action-runner";
import { AuthModalProvider } from "@/identity/sign-in/auth-modal-context";
import { playWorker } from "@/markdown/test-worker";
import { TooltipProvider } from "@/ui/controls/tooltip";
import { Toaster } from "@/ui/feedback/toaster";
import { DiffFileList } from "../files/diff-file-list";
import { parseUnifiedDiff } from "../text/unified-diff-parser";
import { DiffCommentsProvider } from "./diff-comments-provider";

let reader = PrivateKeyAccount.generateNew();
/**
 * Both have the 64 characters of a hex public key. They differ only in that `judge` below accepts
 * the first.
 */
const [maintainer, stranger] = ["a".repeat(64), "b".repeat(64)];
const pr = sampleEvent({ kind: 1618, pubkey: stranger });
const thread = {
  rootEvent: pr,
  repoCoords: [],
  judge: ({ pubkey }: { pubkey: string }) => pubkey === maintainer,
  /** The second line read differently before the last push. */
  getDiffSnippet: async (_path: string, _range: unknown, _side?: string, commitId?: string) => [
    { prefix: "+", content: commitId === "c0" ? "too" : "two", lineNum: 2, isInRange: true } as const,
  ],
};
/**
 * The hunk adds two lines to an empty file, which the tests then find under the keys "add:1" and
 * "add:2".
 */
const files = parseUnifiedDiff(
  ["diff --git a/a.txt b/a.txt", "--- a/a.txt", "+++ b/a.txt", "@@ -0,0 +1,2 @@", "+one", "+two", ""].join(
    "\n",
  ),
);

/**
 * It has no "c" tag and so names no commit, which keeps the notice about changed lines out of the
 * tests that don't add one.
 */
const comment = sampleEvent({
  kind: 1111,
  pubkey: stranger,
  content: "Why two?",
  tags: [
    ["E", pr.id],
    ["e", pr.id],
    ["f", "a.txt"],
    ["line", "2"],
  ],
});
/**
 * Its "e" tag points at the comment rather than the pull request, and its author is the one
 * `judge` accepts, so it settles the thread.
 */
const resolution = sampleEvent({
  kind: 1111,
  pubkey: maintainer,
  tags: [
    ["E", pr.id],
    ["e", comment.id],
    ["l", "resolved"],
  ],
});

beforeEach(() => {
  playWorker(() => undefined); // texts stay as they were written
  reader = PrivateKeyAccount.generateNew(); // whose drafts are empty
  accounts.addAccount(reader);
  accounts.setActive(reader);
  // jsdom has no `matchMedia`, `ResizeObserver` or `IntersectionObserver`. These do nothing, so no
  // size or visibility change is ever reported.
  vi.stubGlobal("matchMedia", () => ({ addEventListener: () => {}, removeEventListener: () => {} }));
  vi.stubGlobal(
    "ResizeObserver",
    class {
      observe() {}
      disconnect() {}
    },
  );
  vi.stubGlobal(
    "IntersectionObserver",
    class {
      observe() {}
      unobserve() {}
    },
  );
  // jsdom does no layout and reports zero for every box. This gives each element a size of 10 by
  // 10.
  vi.spyOn(Element.prototype, "getBoundingClientRect").mockReturnValue(new DOMRect(0, 0, 10, 10));
});
// The page is unmounted first, so that it doesn't react to the account being cleared.
afterEach(() => {
  cleanup();
  accounts.clearActive();
});

/**
 * "c1" is the commit on display by default and also the one earlier commit, so a draft begun on it
 * still belongs to the page when "c2" or "c3" is passed. The router reads its first entry only
 * when it mounts: the random key changes from test to test, but not on a rerender.
 */
function page(comments: readonly NostrEvent[], commitId = "c1", shownFiles = files) {
  return (
    <AccountsProvider manager={accounts}>
      <MemoryRouter initialEntries={[{ pathname: "/", key: crypto.randomUUID() }]}>
        <AuthModalProvider>
          <TooltipProvider>
            <DiffCommentsProvider
              thread={thread}
              comments={comments}
              commitId={commitId}
              earlierCommitIds={["c1"]}
            >
              <DiffFileList files={shownFiles} />
            </DiffCommentsProvider>
          </TooltipProvider>
        </AuthModalProvider>
      </MemoryRouter>
    </AccountsProvider>
  );
}

/**
 * The async `act` lets effects and settled promises finish before the test looks at the page.
 */
const press = (name: string) => act(async () => void fireEvent.click(screen.getByRole("button", { name })));
const field = () => screen.getByRole<HTMLTextAreaElement>("textbox");
const write = (value: string) => act(async () => void fireEvent.change(field(), { target: { value } }));

/**
 * Lines are chosen on mouse down, so a click event alone wouldn't do.
 */
function choose(line: string) {
  const number = document.querySelector(`[data-line-key="${line}"] [data-line-number]`);
  if (!number) throw new Error(`No line ${line}`);
  return act(async () => void fireEvent.mouseDown(number));
}

// `toBe` compares the DOM node itself. A field that was mounted anew could hold the same text and
// still have lost focus and caret.
it("whoever is answering keeps their field when a maintainer settles the thread", async () => {
  const { rerender } = render(page([comment]));
  await press("a.txt");
  await press("Reply");
  const answer = field();
  await write("Two are en");
  await act(async () => rerender(page([comment, resolution])));
  screen.getByText("marked as resolved");
  expect(field()).toBe(answer);
  expect(answer.value).toBe("Two are en");
});

// The thread has a comment, so discarding drops only the answer target, and the field disappears
// with it.
it("an answer that was sent or dropped leaves no empty field behind", async () => {
  render(page([comment]));
  await press("a.txt");
  await press("Reply");
  await write("Two are en");
  await press("Discard");
  expect(screen.queryByRole("textbox")).toBeNull();
});

// The toaster is rendered because the Undo button sits in a toast. The last check wants the field
// directly below its line, not merely somewhere on the page.
it("a comment that was discarded by mistake comes back on its lines", async () => {
  render(
    <>
      {page([])}
      <Toaster />
    </>,
  );
  await press("a.txt");
  await choose("add:1");
  await press("Add inline comment");
  await write("Why");
  await press("Discard");
  await press("Undo");
  expect(field().value).toBe("Why");
  const line = document.querySelector('[data-line-key="add:1"]');
  expect(line?.nextElementSibling?.contains(field())).toBe(true);
});

// The thread goes from no comments to one while the field is open. The composer's key stays "new"
// throughout, which is what keeps the node.
it("whoever begins a thread keeps their field when somebody else comments on the same line first", async () => {
  const { rerender } = render(page([]));
  await press("a.txt");
  await choose("add:2");
  await press("Add inline comment");
  const begun = field();
  await write("Why");
  await act(async () => rerender(page([comment])));
  screen.getByText("Why two?");
  expect(field()).toBe(begun);
});

it("whoever is chosen while another account's comment is on its way writes on in the same field", async () => {
  // The promise's executor runs at once, so `arrive` already holds the real `resolve` when the
  // post begins. The test can then switch accounts before letting the post succeed.
  let arrive = () => {};
  const sending = new Promise<void>((resolve) => {
    arrive = resolve;
  });
  vi.spyOn(actionRunner, "run").mockReturnValueOnce(sending);
  render(page([]));
  await press("a.txt");
  await choose("add:2");
  await press("Add inline comment");
  await write("Why");
  await press("Comment");
  const other = PrivateKeyAccount.generateNew();
  accounts.addAccount(other);
  await act(async () => accounts.setActive(other));
  const begun = field();
  await write("Why n");
  await act(async () => arrive());
  expect(field()).toBe(begun);
});

// The first rerender changes only the commit, the second also takes a.txt out of the diff. The
// draft must then show apart from any file, with its path beside it.
it("what was begun on an earlier version is there when a later one is shown", async () => {
  const { rerender } = render(page([]));
  await press("a.txt");
  await choose("add:2");
  await press("Add inline comment");
  await write("Why");
  rerender(page([], "c2"));
  expect(field().value).toBe("Why");
  rerender(
    page([], "c3", parseUnifiedDiff("diff --git a/b.txt b/b.txt\nold mode 100644\nnew mode 100755\n")),
  );
  expect(field().value).toBe("Why");
  screen.getByText("a.txt");
});

// The draft is written before the first render and nothing is pressed, so only the draft can have
// opened the file.
it("a file opens by itself when an unfinished answer stands in it", () => {
  writeDraft(draftKey(reader.pubkey, replyDraftScope(comment.id)), { ...EMPTY_DRAFT, body: "Two are en" });
  render(page([comment]));
  expect(field().value).toBe("Two are en");
});

// Against "two" on display, the comment from "c0" was about "too" and gets the notice; the one
// from "c00" read "two" already and gets none.
it("a comment shows the lines it was written about once they read differently", async () => {
  const on = (commitId: string) => ({ ...comment, id: commitId, tags: [...comment.tags, ["c", commitId]] });
  render(page([on("c0"), on("c00")]));
  await press("a.txt");
  expect(screen.getAllByText("These lines have changed since. The comment is about:")).toHaveLength(1);
});
