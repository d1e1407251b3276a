import type { NostrEvent } from "applesauce-core/helpers/event";
import { type Filter, matchFilters } from "applesauce-core/helpers/filter";
import { validateEvent } from "nostr-tools/pure";
import { isPrivateEvent } from "@/device/private-repository-registry";
import { without } from "@/lib/sets";
import { slicesOf } from "@/lib/slices";
import { deletionTombstones, isValidEvent } from "../event-store";
import { classifyPublishFailure } from "../outbox/publish-failure";
import { publishToEachRelay } from "../outbox/publish-to-each-relay";
import { askRelays, type RelayAnswers } from "../read-before-write/ask-relays";
import { ClientRelayPool, relayPool } from "../relay-pool";

/** Nobody signs in on these connections: what a relay tells only its members isn't for the next one. */
const asStranger = new ClientRelayPool();

const LONGEST_READING_MS = 30_000;
const SENT_AT_ONCE = 8;
/** Relays ask for patience when somebody sends them thousands. */
const PAUSES_MS = [0, 5_000, 30_000];

/** Goes from relays of before to those of today, and takes along what only the former have. */
export class Courier {
  /** The former relays that haven't told all they have. */
  silent: readonly string[] = [];
  /** Whether the others have all that was found. */
  hasDelivered = true;
  /** What none of the others wants. */
  readonly refused: NostrEvent[] = [];
  #from: readonly string[];
  #to: readonly string[];

  constructor(from: readonly string[], to: readonly string[]) {
    this.#from = from;
    this.#to = to;
  }

  /** Gives what the former relays have for the filters. */
  async bring(
    filters: Filter[],
    isWanted: (event: NostrEvent) => boolean = () => true,
  ): Promise<readonly NostrEvent[]> {
    const there = await readAll(asStranger, this.#from, filters);
    this.silent = [...this.silent, ...without(this.#from, [...there.toldBy])];
    this.#from = without(this.#from, this.silent);
    if (there.events.length === 0) return [];
    const here = await readAll(relayPool, this.#to, filters);
    this.#to = [...here.toldBy];

    const known = new Set(here.events.map(({ id }) => id));
    const missing = there.events
      .filter(({ id }) => !known.has(id))
      .sort((a, b) => a.created_at - b.created_at);
    const mayGoOn = (event: NostrEvent) =>
      isWanted(event) && isValidEvent(event) && !isPrivateEvent(event) && !deletionTombstones.check(event);
    await this.deliver(missing.filter(mayGoOn));
    return there.events;
  }

  /** A few at a time: people go on with their work. */
  async deliver(events: readonly NostrEvent[]): Promise<void> {
    for (const part of slicesOf(events, SENT_AT_ONCE)) {
      if (this.hasDelivered) this.hasDelivered = await this.#deliverSome(part);
    }
  }

  /** Whether each event has arrived at one of the relays, or no relay wants it. */
  async #deliverSome(events: readonly NostrEvent[]): Promise<boolean> {
    if (this.#to.length === 0) return false;
    let waiting = events;
    for (const pause of PAUSES_MS) {
      if (waiting.length === 0) break;
      if (pause > 0) await new Promise((resolve) => setTimeout(resolve, pause));
      const arrived = await Promise.all(waiting.map((event) => this.#isSettled(event)));
      waiting = waiting.filter((_, i) => !arrived[i]);
    }
    return waiting.length === 0;
  }

  async #isSettled(event: NostrEvent): Promise<boolean> {
    const answers = await publishToEachRelay(event, this.#to);
    if (answers.some(({ ok }) => ok)) return true;
    if (answers.some(({ message = "" }) => classifyPublishFailure(message).kind === "transient"))
      return false;
    this.refused.push(event);
    return true;
  }
}

/** Pages back to the first event, unless the filters say how many are enough. */
async function readAll(
  pool: ClientRelayPool,
  relays: readonly string[],
  filters: Filter[],
): Promise<Pick<RelayAnswers, "events" | "toldBy">> {
  const { events, toldBy } = await askRelays(relays, filters, {
    deadline: Date.now() + LONGEST_READING_MS,
    retryCount: 1,
    allPages: filters.every(({ limit }) => limit === undefined),
    isEnough: (told) => told.size === relays.length,
    pool,
  });
  // The relay that somebody leaves may say anything, and it would go on to others in their name.
  return { events: events.filter((event) => validateEvent(event) && matchFilters(filters, event)), toldBy };
}
