import { npubEncode } from "nostr-tools/nip19";
import { expect, test, vi } from "vitest";
import { A, announcement, B, repositoryOf } from "@/events/authority/test-announcements";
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

test.each([
  ["accepts an invitation", B, /^Your git server has .* would drop them: mine\./],
  ["is back as soon as the lead invites them", A, /^The git server of b+ has .* would drop them: mine\./],
])("nobody %s while their git server has a branch that is nowhere else", async (_, actor, reason) => {
  const ofOwn = `https://b.example/${npubEncode(B)}/docs.git`;
  const ofLead = "clone https://a.example/docs.git";
  const state = sampleEvent({
    kind: 30618,
    tags: [
      ["d", "docs"],
      ["refs/heads/main", MAIN],
    ],
  });
  const own = announcement(B, `M A | m B | clone ${ofOwn}`);
  const join = (proposed: string[]) => {
    const openServers = async ([url]: readonly string[]) => ({
      probeOnNetwork: async (ids: readonly string[]) =>
        new Set(url === ofOwn ? ids : ids.filter((id) => proposed.includes(id))),
      dispose: () => {},
    });
    const change = {
      actor,
      view: repositoryOf(A, announcement(A, `M A | ${ofLead}`), own),
      after: repositoryOf(A, announcement(A, `M A | m B | ${ofLead}`), own),
      announcements: [own],
      states: [],
      standing: new RepositoryState(state),
    };
    return refuseToDropOwnBranches(change, openServers as unknown as OpenServers);
  };
  await expect(join([MAIN])).rejects.toThrow(reason);
  await join([MAIN, MINE]);
});
