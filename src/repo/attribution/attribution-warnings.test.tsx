// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import type { NostrEvent } from "nostr-tools/pure";
import type { ReactNode } from "react";
import { MemoryRouter } from "react-router";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { resolveRepositoryView } from "@/events/authority/resolve-repository";
import { A, announcement, B, C, D } from "@/events/authority/test-announcements";
import { repoCoordinate } from "@/events/coordinates";
import { addressedMaintainerGroups } from "./addressed-maintainers";
import { AttributionCheckPopover, SentOnlyToNotice } from "./attribution-warnings";
import { JoinRequestsBanner } from "./join-requests-banner";

/**
 * Names are the first letter of each key, so the expected sentences stay short.
 */
const NAMES = new Map([A, B, C, D].map((pubkey) => [pubkey, pubkey.charAt(0).toUpperCase()]));
// Vitest hoists this call above NAMES, so the factory itself mustn't read the map. The components
// read it later, when they render.
vi.mock("@/identity/people/user-link", () => ({
  UserName: ({ pubkey }: { pubkey: string }) => NAMES.get(pubkey),
  UserLink: ({ pubkey }: { pubkey: string }) => NAMES.get(pubkey),
}));
vi.mock("@/identity/people/user-avatar", () => ({ UserAvatar: () => null }));

function viewOf(announcements: NostrEvent[]) {
  const view = resolveRepositoryView(announcements, A, "docs");
  if (!view) throw new Error("no repository");
  return view;
}
/**
 * Runs of whitespace become one space, so that expectations don't depend on how the markup is
 * spaced.
 */
const text = (shown: ReactNode) =>
  render(<MemoryRouter>{shown}</MemoryRouter>).container.textContent?.replace(/\s+/g, " ");

/**
 * This announcement names B and C, but only B has also published one, which doesn't name A back.
 */
const inviting = announcement(A, "M A | m B | m C");
const repo = viewOf([inviting, announcement(B, "M B")]);

beforeEach(() => {
  // The closing delay of the popover is stepped through by hand.
  vi.useFakeTimers();
});
// Unmounting comes first, so that the component clears its timer while the fake clock is still in
// place.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

it("names the repository that an item was sent to, and only counts several copies", () => {
  const notice = (addressed: string[]) => {
    const repoCoords = addressed.map((pubkey) => repoCoordinate(pubkey, "docs"));
    const groups = addressedMaintainerGroups(repo, repoCoords);
    return text(
      <SentOnlyToNotice
        repo={repo}
        itemLabel="patch"
        repoCoords={repoCoords}
        groups={groups}
        pageSuffix="/prs"
      />,
    );
  };
  // The three cases reach the three branches of the notice: one group, two groups, and no group,
  // because D was never invited.
  expect(notice([B])).toBe("patch sent only to B/docs. A sent B a request to join repositories with A/docs");
  expect(notice([B, C])).toBe("patch sent only to docs repositories with pending repository join requests");
  expect(notice([D])).toBe("This patch belongs to D/docs");
});

it("tells others of join requests once somebody asked has a copy of their own", () => {
  const banner = (view: typeof repo, visitor?: string) =>
    text(<JoinRequestsBanner repo={view} pageSuffix="" visitor={visitor} />);
  expect(banner(repo)).toBe(
    "A sent B a request to join this repository with B/docs.The request is awaiting a response. The latest state across both repositories is shown.",
  );
  // B is the one asked, so B sees no banner. In the next case B has no announcement, so no group
  // is left to tell of.
  expect(banner(repo, B)).toBe("");
  expect(banner(viewOf([inviting]))).toBe("");
});

it("explains a list row while it is pointed at, and for longer after a click", () => {
  text(
    <AttributionCheckPopover repo={repo} repoCoords={[`30617:${B}:docs`]} itemLabel="issue" pageSuffix="" />,
  );
  const mark = screen.getByRole("button", { name: "issue needs an attribution check" });
  const isOpen = () => screen.queryByRole("dialog") !== null;
  const wait = (ms: number) => act(() => vi.advanceTimersByTime(ms));

  // The mark opens on entering only for a mouse, so the pointer type has to be given.
  fireEvent.pointerEnter(mark, { pointerType: "mouse" });
  expect(isOpen()).toBe(true);
  fireEvent.pointerLeave(mark);
  // 100 ms is less than the delay of 150 ms, so entering the dialog still cancels the closing. The
  // 500 ms after it show that no timer was left running.
  wait(100);
  fireEvent.pointerEnter(screen.getByRole("dialog"));
  wait(500);
  expect(isOpen()).toBe(true);
  fireEvent.pointerLeave(screen.getByRole("dialog"));
  wait(150);
  expect(isOpen()).toBe(false);

  // The click pins the popover, so leaving the mark starts no timer. A second click closes it at
  // once, without the delay.
  fireEvent.click(mark);
  fireEvent.pointerLeave(mark);
  wait(500);
  expect(isOpen()).toBe(true);
  fireEvent.click(mark);
  expect(isOpen()).toBe(false);
});
