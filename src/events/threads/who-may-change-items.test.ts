import { expect, it } from "vitest";
import { buildMaintainerGraph } from "@/events/authority/maintainer-graph";
import { buildRepositoryView } from "@/events/authority/repository-view";
import { A, announcement, B } from "@/events/authority/test-announcements";
import { coordinatesBelongToRepo, repoQueryCoordinates } from "./who-may-change-items";

const at = (pubkey: string) => `30617:${pubkey}:docs`;
function viewOf(tags: string, deletedAt?: number) {
  const announcements = new Map([[A, announcement(A, tags)]]);
  const graph = buildMaintainerGraph(announcements, A, "docs", new Map(deletedAt ? [[A, deletedAt]] : []));
  if (!graph) throw new Error("no announcement");
  return buildRepositoryView(graph);
}

it.each([
  ["of its members", viewOf("M A"), [at(A)], true],
  ["of its own after it ended", viewOf("m A 100 200"), [at(A)], true],
  ["of its own after it was deleted", viewOf("M A", 2000), [at(A)], true],
  ["of its own while its lead can't be found", viewOf("M B"), [at(A)], true],
])("looks for items under the coordinates %s", (_, view, coordinates, belongs) => {
  expect(repoQueryCoordinates(view)).toEqual(coordinates);
  expect(coordinatesBelongToRepo([at(B), at(A)], view)).toBe(belongs);
});
