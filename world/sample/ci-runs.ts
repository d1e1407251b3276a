/*
 * Turns a fixed list of planned runs into signed CI events for a repository and its pull requests.
 * For each plan it asks git for the commit, works out the times, and signs the job results first,
 * because the event about the run quotes their ids. A finished run ends in a workflow result,
 * while one under way gets a run event that expires. Plans with an author of their own are signed
 * by that person in both roles.
 */
import type { NostrEvent } from "nostr-tools/pure";
import {
  CI_JOB_RESULT_KIND,
  CI_RUN_KIND,
  CI_SERVICE_REQUEST_KIND,
  CI_WORKFLOW_RESULT_KIND,
  PR_KIND,
} from "../../src/events/event-kinds";
import { ciCoordinator, ciProvider } from "../ci-coordinator";
import { git } from "../git";
import { type Person, person } from "../people";
import type { Setting } from "./topic-events";

/** Runs workflows that nobody asked for. */
export const strangerCi = person("pennywort");

/**
 * One job of a run. Without a conclusion it counts as a success, so a plan only spells out other
 * endings.
 */
interface JobPlan {
  job: string;
  /**
   * When empty, the event has no name tag and shows only the job's id.
   */
  name: string;
  /**
   * From the start of the run to the job's result. Jobs of one run start together, so these are
   * not added up.
   */
  seconds: number;
  conclusion?: "failure" | "timed_out" | "skipped";
  log?: string;
  /**
   * Put after the usual tags of the job result.
   */
  tags?: string[][];
}

/**
 * One run of one workflow on one commit. What is left out is filled in by ciRunEvents: the ci.yml
 * workflow, the jobs lint and test, and a trigger that depends on whether a pull request is found.
 */
interface RunPlan {
  /** What git calls the commit. */
  commit: string;
  /** For a pull request: the branch it is of. Otherwise the commit is on main. */
  branch?: string;
  workflow?: string;
  trigger?: string;
  jobs?: JobPlan[];
  /**
   * Left out for a finished run, which is dated from its commit; otherwise the run is dated from
   * the present.
   */
  progress?: "queued" | "in_progress";
  /**
   * Signs both the job results and the run, in place of the usual provider and coordinator.
   */
  by?: Person;
}

const lint: JobPlan = { job: "lint", name: "Lint", seconds: 21, log: "Checked 9 files. No problems.\n" };
const test: JobPlan = {
  job: "test",
  name: "Test",
  seconds: 74,
  log: "✔ addresses stay when titles change (3.1ms)\n✔ front matter ends in three dots (0.8ms)\n\n42 tests passed\n",
};

export const FULL_LOG_PATH = "/hedgerow/test.log";
const steps = Array.from({ length: 400 }, (_, i) => `✔ page ${i + 1} keeps its address (0.${i % 10}ms)\n`);
const failure = `✖ drafts stay out of the feed (12.4ms)
  AssertionError: Expected 2 entries, found 3
      at test/feed.test.ts:31:10

401 tests: 400 passed, 1 failed
`;
/** What the log host has of the failed test; the event keeps only its end. */
export const FULL_LOG = steps.join("") + failure;
const savedSteps = steps.slice(-20).join("");
/**
 * Counted in bytes, not characters: the tick takes three bytes in UTF-8. The first 380 lines come
 * to 14,712 bytes, and the last 20 stay in the event.
 */
const omittedBytes = Buffer.byteLength(steps.slice(0, -20).join(""));

/** Oldest first in each group, as people would read a plan. */
function plansFor(logHost: string): RunPlan[] {
  // Its log opens with a line telling how much was cut, then has the last 20 steps and the
  // failure. The logs tag leads to the whole text.
  const failedTest: JobPlan = {
    ...test,
    conclusion: "failure",
    log: `[log-tail omitted=${omittedBytes}]\n${savedSteps}${failure}`,
    tags: [
      ["exit_code", "1"],
      ["logs", logHost + FULL_LOG_PATH],
    ],
  };
  const hash = "3fd1".repeat(16);
  const release: JobPlan = {
    job: "pack",
    name: "Pack",
    seconds: 38,
    log: "hedgerow-1.1.0.tgz  41 kB\n",
    tags: [
      ["artifact", `${logHost}/${hash}.tgz`, "hedgerow-1.1.0.tgz", "package"],
      ["artifact", `${logHost}/sizes.json`, "sizes.json"],
      ["output", "version", "1.1.0"],
      ["output", "notes", "https://hedgerow.example/notes/1.1.0"],
      ["output-omitted", "changelog", "oversized"],
    ],
  };
  const site = ["output", "nsite", "https://feeds--hedgerow.sites.example/"];
  // The place in this list goes into the run's id and its times, so inserting a plan renumbers the
  // ones after it.
  return [
    { commit: "main~5", jobs: [lint, { ...test, seconds: 1800, conclusion: "timed_out" }] },
    { commit: "main~4" },
    { commit: "main~3" },
    { commit: "main~2", jobs: [lint, failedTest] },
    { commit: "main~1" },
    {
      commit: "main~1",
      workflow: ".ci/mirror.yml",
      jobs: [{ ...test, job: "mirror", name: "" }],
      by: strangerCi,
    },
    { commit: "main" },
    { commit: "main", workflow: ".github/workflows/release.yml", trigger: "tag", jobs: [lint, release] },
    { commit: "feeds~1", branch: "feeds", jobs: [lint, failedTest] },
    { commit: "feeds", branch: "feeds", jobs: [lint, { ...test, tags: [site] }] },
    { commit: "faster-index", branch: "faster-index", jobs: [lint, test], by: strangerCi },
    { commit: "drafts~1", branch: "drafts" },
    { commit: "drafts", branch: "drafts", progress: "in_progress", jobs: [lint] },
    { commit: "drafts", branch: "drafts", workflow: ".github/workflows/links.yml", progress: "queued" },
  ];
}

const tagsOf = (event: NostrEvent, name: string) => event.tags.filter((tag) => tag[0] === name);

/** What CI services have said about the commits and pull requests of a repository. */
export async function ciRunEvents(
  { folder, coordinates, relay }: Setting,
  items: readonly NostrEvent[],
  logHost: string,
): Promise<NostrEvent[]> {
  // Quoted by the runs of the usual coordinator, if the repository has such a request.
  const serviceRequest = items.find(({ kind }) => kind === CI_SERVICE_REQUEST_KIND);
  const events: NostrEvent[] = [];
  for (const [position, plan] of plansFor(logHost).entries()) {
    const { branch, workflow = ".github/workflows/ci.yml", jobs = [lint, test], progress } = plan;
    // Gives the full hash and the commit time in Unix seconds, since plans name commits loosely,
    // as in main~2.
    const [commit = "", time] = (await git(folder, ["log", "-1", "--format=%H %ct", plan.commit])).split(" ");
    const coordinator = plan.by ?? ciCoordinator;
    const provider = plan.by ?? ciProvider;
    const pullRequest = items.find(
      (item) => item.kind === PR_KIND && tagsOf(item, "branch-name")[0]?.[1] === branch,
    );
    const now = Math.floor(Date.now() / 1000);
    // The position keeps runs of one commit apart: positions 4 and 5 are both on main~1 and queue
    // 68 and 75 seconds after it. A run under way was queued shortly before now, so position 12
    // starts 80 seconds ago and its lint result, 21 seconds later, is still in the past.
    const queuedAt = progress ? now - 80 - position : Number(time) + 40 + position * 7;
    const startedAt = queuedAt + 12;
    const runId = `hedgerow-${position}`;
    // Tags that job results and run events have in common, so that either can be matched to the
    // repository, commit and workflow by itself.
    const about = [
      ["a", coordinates[0] ?? "", relay],
      ["c", commit],
      ["w", workflow],
      ["o", plan.trigger ?? (pullRequest ? "pull_request" : "push")],
      ["queued_at", String(queuedAt)],
      ...(pullRequest
        ? [
            ["E", pullRequest.id],
            ["K", String(PR_KIND)],
            ["P", pullRequest.pubkey],
          ]
        : [["r", plan.trigger === "tag" ? "refs/tags/v1.1" : "refs/heads/main"]]),
    ];
    // Signed even for a queued run, but then neither quoted nor returned.
    const results = jobs.map(({ job, name, seconds, conclusion = "success", log = "", tags = [] }) =>
      provider.sign({
        kind: CI_JOB_RESULT_KIND,
        created_at: startedAt + seconds,
        content: log,
        tags: [
          ...about,
          ["job", job],
          ...(name ? [["name", name]] : []),
          ["runs_on", "linux", "x64"],
          ["started_at", String(startedAt)],
          ["conclusion", conclusion],
          ...tags,
        ],
      }),
    );
    // Results are in the order of the jobs, so the same index finds the job that a quoted event
    // belongs to.
    const common = [
      ...about,
      ...results.map(({ id, pubkey }, i) => ["q", id, relay, pubkey, jobs[i]?.job ?? ""]),
      ...(serviceRequest && !plan.by
        ? [["q", serviceRequest.id, relay, serviceRequest.pubkey, "service-request"]]
        : []),
    ];
    if (progress) {
      // A queued run has no results yet, so it takes the plain tags and a place in the queue
      // instead of quotes and a start time.
      const isQueued = progress === "queued";
      const underWay = coordinator.sign({
        kind: CI_RUN_KIND,
        created_at: now - 10,
        tags: [
          ["d", runId],
          ["status", progress],
          ...(isQueued
            ? [...about, ["queue", "2"]]
            : [...common, ["started_at", String(startedAt)], ["in-progress", "test"]]),
          ["expiration", String(now + 86_400)],
        ],
      });
      events.push(...(isQueued ? [] : results), underWay);
      continue;
    }
    // The first job with a conclusion decides for the run. On main~5 lint has none and test has
    // timed_out, so the run timed out.
    const failed = jobs.find(({ conclusion }) => conclusion)?.conclusion;
    // Dated two seconds after the slowest job, so it never precedes a result that it quotes. This
    // needs at least one job, as the maximum of nothing is minus infinity.
    const result = coordinator.sign({
      kind: CI_WORKFLOW_RESULT_KIND,
      created_at: Math.max(...results.map(({ created_at }) => created_at)) + 2,
      tags: [...common, ["r", runId], ["started_at", String(startedAt)], ["conclusion", failed ?? "success"]],
    });
    events.push(...results, result);
  }
  return events;
}
