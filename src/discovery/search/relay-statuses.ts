/** How a search fares on a relay; "success" once the relay has told all that it holds for it. */
export type RelaySearchStatus = "searching" | "success" | "error";

export type RelayStatuses = ReadonlyMap<string, RelaySearchStatus>;

/** Whoever has answered has done its part, whatever happens to the connection later. */
export class StatusesWhileSearching {
  readonly #statuses: Map<string, RelaySearchStatus>;

  constructor(relays: readonly string[]) {
    this.#statuses = new Map(relays.map((relay) => [relay, "searching"]));
  }

  conclude(relay: string, status: "success" | "error"): void {
    if (this.#statuses.get(relay) !== "success") this.#statuses.set(relay, status);
  }

  giveUpOnTheRest(): void {
    for (const [relay, status] of this.#statuses) if (status === "searching") this.conclude(relay, "error");
  }

  get areAllConcluded(): boolean {
    return [...this.#statuses.values()].every((status) => status !== "searching");
  }

  snapshot(): RelayStatuses {
    return new Map(this.#statuses);
  }
}
