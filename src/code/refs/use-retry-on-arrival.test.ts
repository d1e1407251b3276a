// @vitest-environment jsdom
import { renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import type { CloneUrlState } from "@/git/pool/clone-url-tracker";
import { sampleInfoRefs } from "@/git/wire/sample-info-refs";
import { useRetryOnArrival } from "./use-retry-on-arrival";

test("a failed read is tried again when a server gets the commit, and after that only as planned", () => {
  const retry = vi.fn();
  // Together with `isBranch`, the name has to lead to "refs/heads/next", the ref that the server
  // lists below; otherwise the commit would never count as arrived.
  const ref = { name: "next", linkName: "next", hash: "b", isBranch: true, isTag: false, isDefault: false };
  const place = { ref, linkName: "next", commitId: "b", path: "", isPending: false };
  const { rerender } = renderHook(
    ({ commit, automatic }) => {
      const server: CloneUrlState = {
        url: "",
        status: "ok",
        usesProxy: false,
        refStatus: new Map(),
        infoRefs: sampleInfoRefs({ "refs/heads/next": commit }),
      };
      const others = {
        retrying: false,
        secondsRemaining: null,
        exhausted: false,
        waiting: false,
        paused: false,
      };
      useRetryOnArrival({ urls: new Map([["", server]]) }, place, {
        ...{ ...others, pause: () => {} },
        ...{ automatic, retry },
      });
    },
    { initialProps: { commit: "a", automatic: true } },
  );
  // The server has "a" while the place wants "b", so the effect runs on mounting but does not
  // retry.
  expect(retry).not.toHaveBeenCalled();
  rerender({ commit: "b", automatic: true });
  expect(retry).toHaveBeenCalledTimes(1);
  // Switching `automatic` off and on leaves `hasArrived` true. The effect depends on that alone,
  // so it does not run again and the count stays at 1.
  rerender({ commit: "b", automatic: false });
  rerender({ commit: "b", automatic: true });
  expect(retry).toHaveBeenCalledTimes(1);
});
