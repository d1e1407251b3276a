// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import type { ReactNode } from "react";
import { MemoryRouter } from "react-router";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { displayCommitsFromSubjects } from "./commit-graph-layout";
import { CommitHistoryList } from "./commit-history-list";
import { CompactCommitGraphList } from "./compact-commit-graph-list";

/** "Begin" and "Go on" on the branch itself, and a merge that brought in "Try" and "Mend". */
const [begin, goOn, attempt, mend, merge] = displayCommitsFromSubjects(
  ["Begin", "Go on", "Try", "Mend", "Merge branch 'topic'"].map((subject, i) => ({ hash: `c${i}`, subject })),
);
if (!begin || !goOn || !attempt || !mend || !merge) throw new Error("A commit is missing");
const commits = [
  { ...merge, parents: ["c1", "c3"] },
  mend,
  { ...attempt, parents: ["c0"] },
  { ...goOn, parents: ["c0"] },
  begin,
];

const show = (list: ReactNode) => render(<MemoryRouter>{list}</MemoryRouter>);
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
    this.onChange([{ isIntersecting: true }]);
  }
  disconnect() {}
}

beforeEach(() => {
  vi.stubGlobal("matchMedia", () => ({ addEventListener: () => {}, removeEventListener: () => {} }));
  vi.stubGlobal("IntersectionObserver", AlwaysInView);
  vi.useFakeTimers();
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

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
  expect(screen.queryByText("Mend")).toBeNull();
  fireEvent.click(screen.getByRole("button", { name: /merged in/ }));
  expect(shownTexts()).toEqual(texts);
});

test("a small list leaves out commits without a row, in merged groups too", () => {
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
  fireEvent.click(screen.getByRole("button", { name: "1 commit merged in from fork" }));
  expect(shownTexts()).toEqual(["Go on", "Mend", "1 commit merged in from fork", "Merge branch 'topic'"]);
});

test("the next page is asked for at once, and one that failed only after a pause", () => {
  const loadSecond = vi.fn();
  const loadThird = vi.fn();
  const list = (loadingMore: boolean, onLoadMore: () => void) => (
    <MemoryRouter>
      <CommitHistoryList commits={commits} basePath="/x" hasMore {...{ loadingMore, onLoadMore }} />
    </MemoryRouter>
  );
  const { rerender } = render(list(false, loadSecond));
  vi.advanceTimersByTime(1);
  expect(loadSecond).toHaveBeenCalledTimes(1);
  // It may fail before anything is drawn, or later.
  vi.advanceTimersByTime(4_000);
  expect(loadSecond).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(1_000);
  expect(loadSecond).toHaveBeenCalledTimes(2);
  rerender(list(true, loadSecond));
  rerender(list(false, loadSecond));
  vi.advanceTimersByTime(4_000);
  expect(loadSecond).toHaveBeenCalledTimes(2);
  vi.advanceTimersByTime(1_000);
  expect(loadSecond).toHaveBeenCalledTimes(3);
  rerender(list(true, loadSecond));
  rerender(list(false, loadThird));
  vi.advanceTimersByTime(1);
  expect(loadThird).toHaveBeenCalledTimes(1);
});
