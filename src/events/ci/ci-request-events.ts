import type { EventFactory } from "applesauce-core/factories";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { isRepoCoordinate, type RepoCoordinate } from "@/events/coordinates";
import { CI_REQUEST_KIND, type CI_SERVICE_CONTROL_KIND, CI_SERVICE_REQUEST_KIND } from "@/events/event-kinds";
import { newTemplate } from "@/events/event-template";
import { tagValues } from "@/events/tag-values";
import { LOWER_HEX64_PATTERN } from "@/lib/identifier-patterns";
import { isCiServiceControl } from "./coordinator-records";

/** Whether somebody asks a coordinator to run a workflow of a repository now. */
function isCiWorkflowTrigger(event: NostrEvent): boolean {
  return (
    event.kind === CI_REQUEST_KIND &&
    event.content === "" &&
    tagValues(event, "p").some((pubkey) => LOWER_HEX64_PATTERN.test(pubkey)) &&
    tagValues(event, "a").some(isRepoCoordinate)
  );
}

/** Whether somebody asks a CI service to run something for a repository, now or from now on. */
export function isCiRequest(event: NostrEvent): boolean {
  return event.kind === CI_SERVICE_REQUEST_KIND ? isCiServiceControl(event) : isCiWorkflowTrigger(event);
}

/** Tags of a result that say what was run, so that the same can be run again. */
const RUN_TAGS: ReadonlySet<string> = new Set("c w r E K P e k".split(" "));

export const CiWorkflowTriggerFactory = {
  /**
   * Asks the coordinator to run the workflow of this result once more, for these repositories: a result may name others
   * besides, for which whoever asks would speak as well.
   */
  create(
    workflowResult: NostrEvent,
    coordinatorPubkey: string,
    repositories: readonly RepoCoordinate[],
  ): EventFactory<typeof CI_REQUEST_KIND> {
    const copied = workflowResult.tags.filter(
      ([name = "", value = ""]) => RUN_TAGS.has(name) && (name !== "r" || value.startsWith("refs/")),
    );
    const tags = [
      ["p", coordinatorPubkey],
      ...repositories.map((coordinate) => ["a", coordinate]),
      ...copied.map((tag) => [...tag]),
      ["alt", "Manual CI workflow trigger"],
    ];
    return newTemplate(CI_REQUEST_KIND, tags);
  },
};

export const CiServiceControlFactory = {
  /** Asks a coordinator to serve the repository, or to stop. */
  create(
    kind: typeof CI_SERVICE_REQUEST_KIND | typeof CI_SERVICE_CONTROL_KIND,
    repoCoordinate: RepoCoordinate,
    coordinatorPubkey: string,
    relay?: string,
  ): EventFactory {
    return newTemplate<number>(kind, [
      relay ? ["a", repoCoordinate, relay] : ["a", repoCoordinate],
      ["p", coordinatorPubkey],
      ["alt", kind === CI_SERVICE_REQUEST_KIND ? "CI service request" : "CI service stop"],
    ]);
  },
};
