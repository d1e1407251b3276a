// @vitest-environment jsdom
import { renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { useFileAddress } from "./use-file-address";

test("a drawing never gets an address of this page's own origin, where its scripts could read everything", () => {
  const create = vi.fn(() => "blob:https://page.example/1");
  const revoke = vi.fn();
  Object.assign(URL, { createObjectURL: create, revokeObjectURL: revoke });
  const bytes = new TextEncoder().encode("<svg/>");
  const { result, rerender } = renderHook(({ mime }) => useFileAddress(bytes, mime), {
    initialProps: { mime: "image/png" },
  });
  expect(result.current).toBe("blob:https://page.example/1");
  rerender({ mime: "image/svg+xml" });
  expect(result.current).toMatch(/^data:image\/svg\+xml;base64,/);
  expect([create.mock.calls.length, revoke.mock.calls]).toEqual([1, [["blob:https://page.example/1"]]]);
});
