import { describe, expect, it } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import { unixNow } from "@/lib/newest-first";
import { RepositoryState, RepositoryStateFactory } from "./state-event";

const read = (template: { kind: number; tags: string[][]; created_at: number }) =>
  new RepositoryState(sampleEvent(template));

describe("RepositoryState", () => {
  it("reads refs, peeled tags and HEAD", () => {
    const state = read({
      kind: 30618,
      created_at: 1,
      tags: [
        ["d", "repo"],
        ["refs/tags/v1", "tagobject"],
        ["refs/tags/v1^{}", "commit1"],
        ["refs/heads/main", "commit2", "parent", ""],
        ["refs/heads/gone", ""],
        ["HEAD", "ref: refs/heads/main"],
      ],
    });
    expect(state.refs).toEqual([
      { name: "refs/tags/v1", commitId: "commit1", tagId: "tagobject", parentCommitIds: [] },
      { name: "refs/heads/main", commitId: "commit2", parentCommitIds: ["parent"] },
    ]);
    expect([state.headBranch, state.headCommitId]).toEqual(["main", "commit2"]);
  });

  it("names a head without a commit when the ref isn't listed", () => {
    const state = read({
      kind: 30618,
      created_at: 1,
      tags: [
        ["d", "r"],
        ["HEAD", "ref: refs/heads/x"],
      ],
    });
    expect([state.headRef, state.headCommitId, state.refs]).toEqual(["refs/heads/x", undefined, []]);
  });

  it("refuses other events", () => {
    expect(() => read({ kind: 30618, created_at: 1, tags: [["d", ""]] })).toThrow(
      "Invalid repository state event",
    );
    expect(() => read({ kind: 30617, created_at: 1, tags: [["d", "r"]] })).toThrow();
  });
});

describe("RepositoryStateFactory", () => {
  const previous = sampleEvent({
    kind: 30618,
    created_at: unixNow() + 1000,
    content: "kept",
    tags: [
      ["d", "repo"],
      ["refs/heads/main", "old", "parent"],
      ["refs/heads/dev", "dev"],
      ["refs/tags/v1", "tagobject"],
      ["refs/tags/v1^{}", "commit"],
      ["HEAD", "ref: refs/heads/dev"],
    ],
  });

  it("moves one branch and is newer than the state it replaces", async () => {
    const next = await RepositoryStateFactory.updateBranch("repo", previous, "new", "main", false);
    expect(next.created_at).toBe(previous.created_at + 1);
    expect(next.content).toBe("kept");
    expect(next.tags).toEqual([["d", "repo"], ...previous.tags.slice(2), ["refs/heads/main", "new"]]);
  });

  it("starts afresh without a previous state", async () => {
    const first = await RepositoryStateFactory.updateBranch("repo", sampleEvent({ kind: 1 }), "new");
    expect(first).toEqual(await RepositoryStateFactory.create("repo", "new"));
    expect(read(first).headCommitId).toBe("new");
  });

  it("switches the default branch and leaves the refs alone", async () => {
    const state = read(await RepositoryStateFactory.switchHead(previous, "main"));
    expect([state.headBranch, state.headCommitId, state.refs.length]).toEqual(["main", "old", 3]);
  });

  it("keeps the default branch that only git servers know any more", async () => {
    const elsewhere = (["drafts", "main"] as const).map(
      (branch) => ({ name: `refs/heads/${branch}`, commitId: branch }) as const,
    );
    const headOf = async (served: string) =>
      read(await RepositoryStateFactory.takeOver("repo", undefined, elsewhere, [], served)).headRef;
    expect(await headOf("refs/heads/main")).toBe("refs/heads/main");
    expect(await headOf("refs/heads/gone")).toBeUndefined();
  });
});
