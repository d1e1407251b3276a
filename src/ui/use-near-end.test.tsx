// @vitest-environment jsdom
import { render } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { useNearEnd } from "./use-near-end";

function End({ onNear }: { onNear: () => void }) {
  return <div ref={useNearEnd<HTMLDivElement>(onNear)} />;
}

test.each([
  { moments: [true], times: 1 },
  { moments: [false, true], times: 1 },
  { moments: [true, false], times: 0 },
])("asks for more as a list's end came into view: $moments", ({ moments, times }) => {
  let tell: (moments: { isIntersecting: boolean }[]) => void = () => {};
  vi.stubGlobal(
    "IntersectionObserver",
    class {
      constructor(told: typeof tell) {
        tell = told;
      }
      observe() {}
      disconnect() {}
    },
  );
  const onNear = vi.fn();
  render(<End onNear={onNear} />);
  tell(moments.map((isIntersecting) => ({ isIntersecting })));
  expect(onNear).toHaveBeenCalledTimes(times);
});
