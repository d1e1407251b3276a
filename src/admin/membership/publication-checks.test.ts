import { npubEncode } from "nostr-tools/nip19";
import { expect, test, vi } from "vitest";
import { announcement, B } from "@/events/authority/test-announcements";
import { RepositoryState } from "@/events/repository/state-event";
import { sampleEvent } from "@/events/sample-event";
import type { OpenServers } from "@/git/push/read-refs-to-keep";
import { refuseToDropOwnBranches } from "./publication-checks";

const [MAIN, MINE] = ["1".repeat(40), "2".repeat(40)];
vi.mock("@/git/push/push-ref-update", () => ({
  readRefsNow: async () => [
    new Map([
      ["refs/heads/main", { commitId: "1".repeat(40) }],
      ["refs/heads/mine", { commitId: "2".repeat(40) }],
    ]),
  ],
}));

test("who accepts an invitation is stopped while their git server has a branch that is nowhere else", async () => {
  const ofOwn = `https://b.example/${npubEncode(B)}/docs.git`;
  const ofLead = "https://a.example/docs.git";
  const state = sampleEvent({
    kind: 30618,
    tags: [
      ["d", "docs"],
      ["refs/heads/main", MAIN],
    ],
  });
  const accept = (proposed: string[]) => {
    const openServers = async ([url]: readonly string[]) => ({
      probeCommitsOnNetwork: async (ids: readonly string[]) =>
        new Set(url === ofOwn ? ids : ids.filter((id) => proposed.includes(id))),
      dispose: () => {},
    });
    const joining = {
      own: announcement(B, `clone ${ofOwn}`),
      signed: undefined,
      standing: new RepositoryState(state),
      cloneUrls: [ofLead, ofOwn],
    };
    return refuseToDropOwnBranches(joining, openServers as unknown as OpenServers);
  };
  await expect(accept([MAIN])).rejects.toThrow(/would drop them: mine\./);
  await accept([MAIN, MINE]);
});
