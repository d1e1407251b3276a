// @vitest-environment jsdom
import { configure, render, screen } from "@testing-library/react";
import { useLayoutEffect } from "react";
import { expect, it, vi } from "vitest";
import { LazyPart, useLazyPart } from "./lazy-part";

configure({ asyncUtilTimeout: 10_000 });

const part = new LazyPart<object>(async () => () => "here");

function Page() {
  const Part = useLazyPart(part);
  useLayoutEffect(() => {
    part.component ??= () => "here";
  }, []);
  return Part ? <Part /> : "not yet";
}

it("shows a part whose code arrives just after the first picture", async () => {
  render(<Page />);
  expect(await screen.findByText("here")).toBeTruthy();
});

it("fetches a part again that couldn't be fetched ahead of time", async () => {
  let tries = 0;
  const flaky = new LazyPart<object>(async () => {
    if (++tries === 1) throw new Error("no network");
    return () => "after all";
  });
  await expect(flaky.load()).rejects.toThrow();
  await flaky.load();
  expect(flaky.component).toBeDefined();
});

function Card({ from }: { from: LazyPart<object> }) {
  const Part = useLazyPart(from);
  return Part && <Part />;
}

it("asks whoever is writing to reload the page for a part of a new version; nobody else is asked", async () => {
  vi.stubGlobal("fetch", async () => new Response());
  const gone = new LazyPart<object>(async () => {
    throw new Error("Failed to fetch dynamically imported module");
  });
  const { unmount } = render(
    <>
      <textarea defaultValue="Half a sentence" />
      <Card from={gone} />
    </>,
  );
  expect(await screen.findByRole("button", { name: "Reload page" })).toBeTruthy();
  expect(screen.getByRole("textbox")).toHaveProperty("value", "Half a sentence");
  unmount();
  render(<input type="search" defaultValue="hedge" />);
  await expect(gone.loadIfInReach()).rejects.toThrow();
});
