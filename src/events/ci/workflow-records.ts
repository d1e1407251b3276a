/*
 * Turns CI events into objects whose getters read the tags when asked. A common base class keeps
 * the event and the references from its "q" tags; the subclasses for job results, workflow results
 * and runs add what is particular to them. Their constructors throw on an event of another kind,
 * whereas the readers at the end check the kind first and so pass over such events. A getter that
 * finds nothing usable mostly gives undefined, so callers must expect gaps.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RepoCoordinate } from "@/events/coordinates";
import { CI_JOB_RESULT_KIND, CI_RUN_KIND, CI_WORKFLOW_RESULT_KIND } from "@/events/event-kinds";
import { repositoriesOf } from "@/events/items/item-events";
import { tagValue, tagValues } from "@/events/tag-values";
import { LOWER_HEX64_PATTERN } from "@/lib/identifier-patterns";
import { type CiConclusion, normalizeCiConclusion } from "./ci-status";
import { recordReader } from "./record-reader";

export interface CiEventReference {
  eventId: string;
  relay?: string;
  pubkey?: string;
}

/**
 * The last entry of a "q" tag is either the id of a job or a fixed word for the purpose of the
 * reference, such as "manual-trigger". Both arrive in jobId.
 */
interface CiJobReference extends CiEventReference {
  jobId?: string;
}

function isCiJobResultEvent(event: NostrEvent): boolean {
  return event.kind === CI_JOB_RESULT_KIND;
}

function isCiWorkflowResultEvent(event: NostrEvent): boolean {
  return event.kind === CI_WORKFLOW_RESULT_KIND;
}

function isCiRunEvent(event: NostrEvent): boolean {
  return event.kind === CI_RUN_KIND;
}

/** CI services write times with fractions and units: what counts is the number they begin with. */
function leadingInteger(text: string | undefined): number | undefined {
  // "12.7s" gives 12. Missing text and text without a leading number become NaN, which is no safe
  // integer, and neither is a number like 1e300, so these give undefined.
  const value = Math.trunc(Number.parseFloat(text ?? ""));
  return Number.isSafeInteger(value) ? value : undefined;
}

/** What every event about the outcome of CI work tells. */
abstract class CiWorkflowEvent {
  /** The events this one rests on, each with the job it stands for. */
  readonly jobRefs: readonly CiJobReference[];

  constructor(readonly event: NostrEvent) {
    // The order within the tag is name, event id, relay, pubkey, job id. A tag without an event id
    // is dropped; the later entries may be missing and are then undefined.
    this.jobRefs = event.tags.flatMap(([name, eventId, relay, pubkey, jobId]) =>
      name === "q" && eventId ? [{ eventId, relay, pubkey, jobId }] : [],
    );
  }

  protected value(name: string): string | undefined {
    return tagValue(this.event, name);
  }
  protected time(name: string): number | undefined {
    return leadingInteger(this.value(name));
  }
  /**
   * The first reference with this purpose wins. The purpose itself is left out of the result.
   */
  private reference(purpose: string): CiEventReference | undefined {
    const found = this.jobRefs.find(({ jobId }) => jobId === purpose);
    return found && { eventId: found.eventId, relay: found.relay, pubkey: found.pubkey };
  }

  get pubkey(): string {
    return this.event.pubkey;
  }
  get createdAt(): number {
    return this.event.created_at;
  }
  get repoCoords(): readonly RepoCoordinate[] {
    return repositoriesOf(this.event);
  }
  get commitId(): string | undefined {
    return this.value("c");
  }
  get workflowPath(): string | undefined {
    return this.value("w");
  }
  /**
   * The "o" tag takes precedence, and "x" is read only when there is none.
   */
  get trigger(): string | undefined {
    return this.value("o") ?? this.value("x");
  }
  get runner(): string | undefined {
    return this.value("runner");
  }
  get platform(): string | undefined {
    return this.value("platform");
  }
  /**
   * The "r" tags hold both the branch and the run's id, and the beginning "refs/" tells them
   * apart: "refs/heads/main" is read here, anything else by workflowRunId.
   */
  get branchRef(): string | undefined {
    return tagValues(this.event, "r").find((value) => value.startsWith("refs/"));
  }
  get workflowRunId(): string | undefined {
    return tagValues(this.event, "r").find((value) => !value.startsWith("refs/"));
  }
  get prRootId(): string | undefined {
    return this.value("E");
  }
  get triggerEventId(): string | undefined {
    return this.value("e");
  }
  /** The event with which a maintainer started the run by hand. */
  get manualTriggerRef(): CiEventReference | undefined {
    return this.reference("manual-trigger");
  }
  /** The request under which the coordinator serves the repository. */
  get serviceRequestRef(): CiEventReference | undefined {
    return this.reference("service-request");
  }
  get queuedAt(): number | undefined {
    return this.time("queued_at");
  }
  get startedAt(): number | undefined {
    return this.time("started_at");
  }
}

/**
 * The list serves both as the type and as the check at run time, so a new reason has to be added
 * only here.
 */
const OMISSION_REASONS = ["missing", "oversized", "unresolved"] as const;
type CiOutputOmission = (typeof OMISSION_REASONS)[number];

/** One job of a run, signed by the provider that ran it. */
export class CiJobResult extends CiWorkflowEvent {
  constructor(event: NostrEvent) {
    if (!isCiJobResultEvent(event)) throw new Error("Invalid CI job event");
    super(event);
  }

  /**
   * There is a text to show in every case: the job's own id, else the workflow's path, else a
   * fixed placeholder.
   */
  get jobId(): string {
    return this.value("job") ?? this.workflowPath ?? "(job)";
  }
  get name(): string | undefined {
    return this.value("name");
  }
  get status(): CiConclusion {
    return normalizeCiConclusion(this.value("conclusion"));
  }
  /**
   * The event's creation counts as the end of the job: created at 1000 and started at 940 makes 60
   * seconds.
   */
  get duration(): number | undefined {
    return this.startedAt === undefined ? undefined : this.createdAt - this.startedAt;
  }
  /**
   * Read like a time, since both are leading integers. Success is 0, so compare with undefined
   * instead of testing for truth.
   */
  get exitCode(): number | undefined {
    return this.time("exit_code");
  }
  get logUrl(): string | undefined {
    return this.value("logs") ?? this.value("log_url");
  }
  /**
   * Labels come from the first "runs_on" tag alone, all in one tag, with empty ones removed.
   * Without such a tag the list is empty.
   */
  get runsOn(): string[] {
    return (
      this.event.tags
        .find(([name]) => name === "runs_on")
        ?.slice(1)
        .filter(Boolean) ?? []
    );
  }
  get artifacts(): { url: string; filename?: string; name?: string }[] {
    return this.event.tags.flatMap(([tag, url, filename, name]) =>
      tag === "artifact" && url ? [{ url, filename, name }] : [],
    );
  }
  /**
   * An output with an empty value is kept, as that differs from one without a value, which is
   * dropped like one without a name.
   */
  get outputs(): { name: string; value: string }[] {
    return this.event.tags.flatMap(([tag, name, value]) =>
      tag === "output" && name && value !== undefined ? [{ name, value }] : [],
    );
  }
  get omittedOutputs(): { name: string; reason: CiOutputOmission }[] {
    return this.event.tags.flatMap(([tag, name, text]) => {
      // An unknown reason finds nothing here, and the entry is then left out.
      const reason = OMISSION_REASONS.find((known) => known === text);
      return tag === "output-omitted" && name && reason ? [{ name, reason }] : [];
    });
  }
  /** The order under which the provider took the job. */
  get allocationRef(): { eventId: string; relay?: string; coordinatorPubkey?: string } | undefined {
    const found = this.jobRefs.find(({ jobId }) => jobId === "job-allocation");
    if (!found) return undefined;
    // A missing key becomes an empty text so that the pattern can test it. A key that fails the
    // test is dropped, but the reference itself remains.
    const { eventId, relay, pubkey = "" } = found;
    return { eventId, relay, coordinatorPubkey: LOWER_HEX64_PATTERN.test(pubkey) ? pubkey : undefined };
  }
  /** Possibly shortened by the provider. */
  get log(): string {
    return this.event.content;
  }
}

/** The coordinator's final word on a run. */
export class CiWorkflowResult extends CiWorkflowEvent {
  constructor(event: NostrEvent) {
    if (!isCiWorkflowResultEvent(event)) throw new Error("Invalid CI result event");
    super(event);
  }

  get status(): CiConclusion {
    return normalizeCiConclusion(this.value("conclusion"));
  }
  get summary(): string {
    return this.event.content;
  }
}

const PROGRESS = ["queued", "in_progress", "concluded"] as const;

/** How far a run has come; its coordinator replaces the event as it goes on. */
export class CiRun extends CiWorkflowEvent {
  constructor(event: NostrEvent) {
    if (!isCiRunEvent(event)) throw new Error("Invalid CI run event");
    super(event);
  }

  /**
   * A run carries its id in the "d" tag, while the results have it among their "r" tags. The
   * override lets callers ask for it by the same name on either.
   */
  override get workflowRunId(): string | undefined {
    return this.value("d");
  }
  get runId(): string | undefined {
    return this.workflowRunId;
  }
  get expiration(): number | undefined {
    return this.time("expiration");
  }
  get progressStatus(): (typeof PROGRESS)[number] | undefined {
    return PROGRESS.find((status) => status === this.value("status"));
  }
  /**
   * False also covers a missing or unknown status, so it doesn't prove that the run has concluded.
   */
  get isPending(): boolean {
    return this.progressStatus === "queued" || this.progressStatus === "in_progress";
  }
  /** How many rounds of the queue are still before it. */
  get queueRounds(): number | undefined {
    return this.time("queue");
  }
  /**
   * One tag can name several jobs, and there can be several tags: "in-progress" followed by
   * "build" and "test" adds both.
   */
  get inProgressJobs(): string[] {
    return this.event.tags.flatMap(([name, ...jobs]) =>
      name === "in-progress" && jobs[0] ? jobs.filter(Boolean) : [],
    );
  }
  /**
   * Stays undefined while the event states no conclusion. The results differ: they normalize even
   * a missing one.
   */
  get conclusion(): CiConclusion | undefined {
    const conclusion = this.value("conclusion");
    return conclusion ? normalizeCiConclusion(conclusion) : undefined;
  }
}

/**
 * Each reader keeps its own memory, keyed by the event object, so repeated reads return the same
 * record objects. The order of the events is kept, and nothing is sorted or merged.
 */
export const readJobResults = recordReader(isCiJobResultEvent, CiJobResult);
export const readWorkflowResults = recordReader(isCiWorkflowResultEvent, CiWorkflowResult);
export const readRuns = recordReader(isCiRunEvent, CiRun);
