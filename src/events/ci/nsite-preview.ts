import { parseSafeHttpUrl } from "@/lib/safe-url";
import type { CiRunGroup, CiRunJob } from "./ci-run-groups";

/** A job publishes what it built as a site, and tells where in an output of this name. */
const NSITE_OUTPUT_PATTERN = /^nsite(?:_|$)/;

export interface NsitePreview {
  name: string;
  url: string;
  hostname: string;
  run: CiRunGroup;
  job: CiRunJob;
}

/** The first site that a successful job published. */
export function findNsitePreview(runs: readonly CiRunGroup[]): NsitePreview | undefined {
  for (const run of runs) {
    for (const job of run.jobs) {
      if (job.result.status !== "success") continue;
      for (const { name, value } of job.result.outputs) {
        const url = NSITE_OUTPUT_PATTERN.test(name) ? parseSafeHttpUrl(value) : null;
        if (url?.protocol === "https:") return { name, url: url.href, hostname: url.hostname, run, job };
      }
    }
  }
  return undefined;
}
