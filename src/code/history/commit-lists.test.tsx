// @vitest-environment jsdom
import { cleanup, configure, fireEvent, render, screen } from "@testing-library/react";
import type { ReactNode } from "react";
import { MemoryRouter } from "react-router";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { RecoveryState } from "@/ui/feedback/use-auto-retry";
import { displayCommitsFromSubjects } from "./commit-graph-layout";
import { CommitHistoryList } from "./commit-history-list";
import { CompactCommitGraphList } from "./compact-commit-graph-list";
import { OlderCommits } from "./older-commits";
import type { PagedCommitHistory } from "./use-commit-history";

// Lets `findBy` queries wait up to ten seconds, which the test with 3,000 commits may need, as its
// rows arrive bit by bit.
configure({ asyncUtilTimeout: 10_000 });

/** "Begin" and "Go on" on the branch itself, and a merge that brought in "Try" and "Mend". */
const [begin, goOn, attempt, mend, merge] = displayCommitsFromSubjects(
  ["Begin", "Go on", "Try", "Mend", "Merge branch 'topic'"].map((subject, i) => ({ hash: `c${i}`, subject })),
);
// Narrows the five destructured values, which TypeScript may regard as possibly undefined.
if (!begin || !goOn || !attempt || !mend || !merge) throw new Error("A commit is missing");
/**
 * Newest first. "Go on" and "Try" both get "Begin" (c0) as parent, which makes the fork, and the
 * merge joins c1 as its first parent with c3. The other two keep the parents they were given by
 * `displayCommitsFromSubjects`.
 */
const commits = [
  { ...merge, parents: ["c1", "c3"] },
  mend,
  { ...attempt, parents: ["c0"] },
  { ...goOn, parents: ["c0"] },
  begin,
];

const show = (list: ReactNode) => render(<MemoryRouter>{list}</MemoryRouter>);
/**
 * Reads the texts in document order. The pattern keeps subjects and group buttons but drops hashes
 * such as "c0", and a repeated text counts once.
 */
const shownTexts = () =>
  [...document.querySelectorAll("button[aria-expanded], a, span.truncate")]
    .map((element) => element.textContent ?? "")
    .filter(
      (text, i, all) => /^(Begin|Go on|Try|Mend|Merge|\d commit)/.test(text) && all.indexOf(text) === i,
    );

/** Every watched element is in view at once. */
class AlwaysInView {
  constructor(private readonly onChange: (entries: { isIntersecting: boolean }[]) => void) {}
  observe() {
    // Reports from within `observe`, so a test can check the effect right after rendering.
    this.onChange([{ isIntersecting: true }]);
  }
  disconnect() {}
}

beforeEach(() => {
  // jsdom has no `matchMedia` of its own. The stub has no `matches`, which therefore reads as
  // undefined.
  vi.stubGlobal("matchMedia", () => ({ addEventListener: () => {}, removeEventListener: () => {} }));
  vi.stubGlobal("IntersectionObserver", AlwaysInView);
  vi.useFakeTimers();
});
// Components are unmounted first, while the fake timers and stubs they started with are still in
// place.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

// In both directions the group's button lies between the merge and its members, so the second list
// is not a plain reversal of the commits around a fixed button.
test.each([
  [
    "newest-first",
    ["Merge branch 'topic'", "2 commits merged in from topic", "Mend", "Try", "Go on", "Begin"],
  ],
  [
    "oldest-first",
    ["Begin", "Go on", "Try", "Mend", "2 commits merged in from topic", "Merge branch 'topic'"],
  ],
] as const)("merged commits unfold beside their merge, %s", (direction, texts) => {
  show(<CommitHistoryList commits={commits} basePath="/x" direction={direction} collapseMergedCommits />);
  // Groups start folded, so the member must be absent before the click.
  expect(screen.queryByText("Mend")).toBeNull();
  fireEvent.click(screen.getByRole("button", { name: /merged in/ }));
  expect(shownTexts()).toEqual(texts);
});

test("a small list leaves out commits without a row, in merged groups too", () => {
  // "Try" and "Begin" get no row. The merge brought in two commits, but its group must count only
  // "Mend".
  const rows = [goOn, mend, merge].map(({ hash, message }) => ({
    key: hash,
    hash,
    shortHash: hash,
    subject: message,
    superseded: false,
  }));
  show(
    <CompactCommitGraphList
      rows={rows}
      graphCommits={commits}
      collapseMergedCommits
      mergeSourceNames={new Map([["c4", "fork"]])}
    />,
  );
  // The name "fork" comes from the map entry for c4, the merge's hash, and takes precedence over
  // the "topic" in its subject.
  fireEvent.click(screen.getByRole("button", { name: "1 commit merged in from fork" }));
  expect(shownTexts()).toEqual(["Go on", "Mend", "1 commit merged in from fork", "Merge branch 'topic'"]);
});

test("a small list stays small, whatever somebody proposes", async () => {
  vi.useRealTimers(); // it draws its rows a few at a time
  const many = displayCommitsFromSubjects(
    Array.from({ length: 3_000 }, (_, i) => ({ hash: `m${i}`, subject: `Step ${i}` })),
  );
  const rows = many.map(({ hash, message }) => ({
    ...{ key: hash, hash, shortHash: hash, superseded: false },
    subject: message,
  }));
  show(<CompactCommitGraphList rows={rows} graphCommits={many} />);
  // The last subject marks the end of the gradual drawing; counting earlier could catch a partial
  // list.
  await screen.findByText("Step 2999");
  const texts = screen.getAllByRole("listitem").map(({ textContent }) => textContent);
  // 100 commits remain, plus one item for the other 3,000 - 100 = 2,900, which makes 101. The
  // first commit shown is thus number 2900, its subject and hash running together in the text.
  expect([texts.length, texts[0], texts[1]]).toEqual([101, "2,900 earlier commits", "Step 2900m2900"]);
});

test("the next page is asked for once the end is near, and after a failure only by those who read it", () => {
  const loadMore = vi.fn();
  const recovery: RecoveryState = {
    ...{ retrying: false, automatic: false, exhausted: false, waiting: false, paused: false },
    secondsRemaining: null,
    retry: vi.fn(),
    pause: vi.fn(),
  };
  // Rendering again with another `older` value keeps the same component mounted, so the calls to
  // `loadMore` add up over all three states.
  const end = (older: PagedCommitHistory["older"]) => <OlderCommits {...{ older, loadMore, recovery }} />;
  const { rerender } = render(end("more"));
  expect(loadMore).toHaveBeenCalledTimes(1);
  rerender(end("reading"));
  rerender(end("failed"));
  expect(screen.getByRole("alert").textContent).toBe("Older commits could not be loaded.");
  fireEvent.click(screen.getByRole("button", { name: "Retry now" }));
  expect(recovery.retry).toHaveBeenCalledTimes(1);
  // Still the single call from the "more" state: neither reading nor failing asked again, and the
  // button went through `recovery.retry`.
  expect(loadMore).toHaveBeenCalledTimes(1);
});
