import { expect, it } from "vitest";
import { buildCiRuns } from "@/events/ci/ci-run-groups";
import { sampleEvent } from "@/events/sample-event";
import { checksOf, firstCommitWithRuns } from "./ci-checks";

it("shows how a pull request's own commits did, whatever a stranger publishes later", () => {
  const result = (created_at: number, commit: string, conclusion: string) =>
    sampleEvent({
      kind: 9842,
      created_at,
      tags: [
        ["c", commit],
        ["conclusion", conclusion],
      ],
    });
  const runs = buildCiRuns(
    [result(2, "second", "failure"), result(3, "first", "success"), result(4, "invented", "success")],
    [],
    [],
  );
  const statusOf = (...commits: string[]) => checksOf(runs, firstCommitWithRuns(commits, runs)).status;
  expect(statusOf("third", "second", "first")).toBe("failure");
  expect(statusOf("third")).toBeUndefined();
  expect(statusOf()).toBe("success"); // patches name no commits
});
