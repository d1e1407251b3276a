import { randomUUID } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";

import type { WebSocket } from "ws";
import { answer, answerJson, type Host } from "./host";
import { verifyEvent } from "./signatures";
import { type Filter, liveMatch, type NostrEvent, StoredEvents } from "./stored-events";

/** An OK message. What is accepted is stored, unless it is held back. */
export interface EventAnswer {
  accepted: boolean;
  message: string;
  heldBack?: boolean;
}

/** How a relay behaves. Journeys change these fields while it runs. */
export interface RelayConduct {
  /** Milliseconds from the stored events to the word that they have ended; "never" withholds that word. */
  endOfStoredAfter: number | "never";
  /** Closes each request after its stored events, with this reason. */
  closeAnswered?: string;
  /** Answers an event out of turn, or not at all ("silence"). */
  answerEvent?: (event: NostrEvent) => EventAnswer | "silence" | undefined;
  /** Closes a request with this reason, such as "blocked: not here". */
  refuseRequest?: (filters: Filter[]) => string | undefined;
  /** Changes what is answered, to leave events out or put forged ones in. */
  alterAnswer?: (events: NostrEvent[], filters: Filter[]) => NostrEvent[];
  /** More messages than this in one second from one connection are refused as "rate-limited: …". */
  messagesPerSecond: number;
  maxSubscriptions: number;
  maxFilters: number;
  /** The most events given for one filter, whatever limit it names. */
  maxPage: number;
  /** Who must sign in first (NIP-42): nobody, anyone with a key, or only these members. */
  admits: "everybody" | "any key" | ReadonlySet<string>;
  /** When given, only these kinds are kept from people who have not signed in. */
  guardedKinds?: ReadonlySet<number>;
  /** The document at the relay's own address (NIP-11). */
  information: Record<string, unknown>;
}

export interface Frame {
  from: "client" | "relay";
  connection: number;
  text: string;
}

interface Connection {
  number: number;
  isLost: boolean;
  socket: WebSocket;
  challenge: string;
  pubkeys: Set<string>;
  subscriptions: Map<string, Filter[]>;
  recent: number[];
}

export class Relay implements Host {
  readonly stored = new StoredEvents();
  readonly conduct: RelayConduct;
  /** Every message, both ways, since the start. */
  readonly frames: Frame[] = [];
  private isDown = false;
  private readonly connections = new Set<Connection>();
  private connectionCount = 0;

  constructor(readonly name: string) {
    this.conduct = {
      endOfStoredAfter: 0,
      messagesPerSecond: Number.POSITIVE_INFINITY,
      maxSubscriptions: Number.POSITIVE_INFINITY,
      maxFilters: Number.POSITIVE_INFINITY,
      maxPage: 5000,
      admits: "everybody",
      information: {
        name,
        description: "A relay of the world in small",
        software: "https://example.org/world-in-small",
        version: "1",
        supported_nips: [1, 9, 11, 42, 45, 50, 62, 77],
      },
    };
  }

  /** Whether any client ever sent this text here, in a request or in an event. */
  heard(text: string): boolean {
    return this.frames.some((frame) => frame.from === "client" && frame.text.includes(text));
  }

  /** Stores the event and shows it to everyone who subscribed, as if another client had published it. */
  publish(event: NostrEvent): void {
    if (this.stored.add(event) === undefined) this.broadcast(event);
  }

  get down(): boolean {
    return this.isDown;
  }

  set down(isDown: boolean) {
    this.isDown = isDown;
    if (isDown) this.dropConnections();
  }

  dropConnections(): void {
    for (const { socket } of this.connections) socket.terminate();
  }

  /** Lets nothing through any more, and nobody knows: so it is after the other side has slept for a while. */
  loseConnections(): void {
    for (const connection of this.connections) connection.isLost = true;
  }

  /** Closes every connection in good order, as a relay does that is being restarted. */
  endConnections(): void {
    for (const { socket } of this.connections) socket.close(1001);
  }

  request(request: IncomingMessage, response: ServerResponse): void {
    if (request.headers.accept?.includes("application/nostr+json")) {
      answerJson(response, this.conduct.information, { "content-type": "application/nostr+json" });
    } else if (request.method === "OPTIONS") {
      answer(response, 204, "", {
        "access-control-allow-origin": "*",
        "access-control-allow-headers": "*",
        "access-control-allow-methods": "GET, OPTIONS",
      });
    } else {
      answer(response, 200, `${this.name} is a relay`, { "access-control-allow-origin": "*" });
    }
  }

  connect(socket: WebSocket): void {
    const connection: Connection = {
      number: ++this.connectionCount,
      isLost: false,
      socket,
      challenge: randomUUID(),
      pubkeys: new Set(),
      subscriptions: new Map(),
      recent: [],
    };
    this.connections.add(connection);
    socket.on("close", () => this.connections.delete(connection));
    socket.on("error", () => socket.terminate());
    socket.on("message", (data) => {
      if (connection.isLost) return;
      const text = data.toString();
      this.frames.push({ from: "client", connection: connection.number, text });
      this.receive(connection, text);
    });
    if (this.conduct.admits !== "everybody") this.send(connection, ["AUTH", connection.challenge]);
  }

  private send(connection: Connection, message: unknown[]): void {
    if (connection.isLost) return;
    const text = JSON.stringify(message);
    this.frames.push({ from: "relay", connection: connection.number, text });
    connection.socket.send(text);
  }

  private receive(connection: Connection, text: string): void {
    let message: unknown;
    try {
      message = JSON.parse(text);
    } catch {
      message = undefined;
    }
    if (!Array.isArray(message)) {
      this.send(connection, ["NOTICE", "invalid: not a JSON list"]);
      return;
    }
    const [verb, first, ...rest] = message;
    if (verb === "EVENT") this.receiveEvent(connection, first);
    else if (verb === "REQ") this.receiveRequest(connection, first, rest);
    else if (verb === "COUNT") this.receiveCount(connection, first, rest);
    else if (verb === "NEG-OPEN") this.receiveComparison(connection, first, rest[0], rest[1]);
    else if (verb === "NEG-CLOSE") return;
    else if (verb === "CLOSE") connection.subscriptions.delete(first);
    else if (verb === "AUTH") this.receiveSignIn(connection, first);
    else this.send(connection, ["NOTICE", `unsupported: ${String(verb)}`]);
  }

  private isTooFast(connection: Connection): boolean {
    const now = Date.now();
    connection.recent = connection.recent.filter((time) => time > now - 1000);
    connection.recent.push(now);
    return connection.recent.length > this.conduct.messagesPerSecond;
  }

  private isAdmitted(connection: Connection): boolean {
    const { admits } = this.conduct;
    if (admits === "everybody") return true;
    if (admits === "any key") return connection.pubkeys.size > 0;
    return [...connection.pubkeys].some((pubkey) => admits.has(pubkey));
  }

  /** Why this connection may not have what needs signing in, in the words of NIP-42. */
  private refusalOf(connection: Connection): string | undefined {
    if (this.isAdmitted(connection)) return undefined;
    return connection.pubkeys.size > 0
      ? "restricted: you are not a member of this relay"
      : "auth-required: sign in to use this relay";
  }

  private maySee(connection: Connection, event: NostrEvent): boolean {
    const { guardedKinds } = this.conduct;
    return (guardedKinds !== undefined && !guardedKinds.has(event.kind)) || this.isAdmitted(connection);
  }

  private async receiveEvent(connection: Connection, event: NostrEvent): Promise<void> {
    let refusal: string | undefined;
    if (!verifyEvent(event)) refusal = "invalid: bad signature";
    else if (this.isTooFast(connection)) refusal = "rate-limited: slow down";
    else if (!this.maySee(connection, event)) refusal = this.refusalOf(connection);
    const reply = refusal ? { accepted: false, message: refusal } : await this.take(event);
    if (reply !== "silence") this.send(connection, ["OK", event.id, reply.accepted, reply.message]);
  }

  /** Handles a valid event as one that a client has just published. */
  async take(event: NostrEvent): Promise<EventAnswer | "silence"> {
    const scripted = this.conduct.answerEvent?.(event) ?? (this.houseRule && (await this.houseRule(event)));
    if (scripted === "silence" || scripted?.accepted === false || scripted?.heldBack) return scripted;
    const problem = this.stored.add(event);
    if (problem === undefined) this.broadcast(event);
    const accepted = problem === undefined || problem.startsWith("duplicate:");
    return accepted && scripted ? scripted : { accepted, message: problem ?? "" };
  }

  /** What this kind of relay asks of events beyond the common rules. */
  houseRule?: (event: NostrEvent) => Promise<EventAnswer | undefined>;

  /** Peers of the same world that hear every event without a connection. */
  readonly listeners = new Set<(event: NostrEvent) => void>();

  private broadcast(event: NostrEvent): void {
    for (const listener of this.listeners) listener(event);
    for (const connection of this.connections) {
      if (!this.maySee(connection, event)) continue;
      for (const [id, filters] of connection.subscriptions) {
        if (liveMatch(filters, event)) this.send(connection, ["EVENT", id, event]);
      }
    }
  }

  private refuseRequest(connection: Connection, id: string, filters: Filter[]): string | undefined {
    const { guardedKinds, maxFilters, maxSubscriptions } = this.conduct;
    if (this.isTooFast(connection)) return "rate-limited: slow down";
    if (filters.length > maxFilters) return `invalid: at most ${maxFilters} filters`;
    if (!connection.subscriptions.has(id) && connection.subscriptions.size >= maxSubscriptions) {
      return `blocked: at most ${maxSubscriptions} subscriptions`;
    }
    const asksForGuarded =
      !guardedKinds || filters.some((filter) => filter.kinds?.some((kind) => guardedKinds.has(kind)));
    return (asksForGuarded ? this.refusalOf(connection) : undefined) ?? this.conduct.refuseRequest?.(filters);
  }

  private receiveRequest(connection: Connection, id: string, filters: Filter[]): void {
    const refusal = this.refuseRequest(connection, id, filters);
    if (refusal) {
      connection.subscriptions.delete(id);
      this.send(connection, ["CLOSED", id, refusal]);
      return;
    }
    connection.subscriptions.set(id, filters);
    const found = this.stored
      .query(filters, this.conduct.maxPage)
      .filter((event) => this.maySee(connection, event));
    for (const event of this.conduct.alterAnswer?.(found, filters) ?? found) {
      this.send(connection, ["EVENT", id, event]);
    }
    const { endOfStoredAfter, closeAnswered } = this.conduct;
    const tellEnd = () => {
      if (connection.subscriptions.has(id)) this.send(connection, ["EOSE", id]);
      if (closeAnswered === undefined) return;
      connection.subscriptions.delete(id);
      this.send(connection, ["CLOSED", id, closeAnswered]);
    };
    if (endOfStoredAfter === 0) tellEnd();
    else if (endOfStoredAfter !== "never") setTimeout(tellEnd, endOfStoredAfter).unref();
  }

  private receiveCount(connection: Connection, id: string, filters: Filter[]): void {
    const refusal = this.refuseRequest(connection, id, filters);
    if (refusal) this.send(connection, ["CLOSED", id, refusal]);
    else {
      const found = this.stored.query(filters).filter((event) => this.maySee(connection, event));
      this.send(connection, ["COUNT", id, { count: found.length }]);
    }
  }

  /** Whoever compares ids (NIP-77) and names none is told all at once. Others would have to answer, as nobody here does. */
  private receiveComparison(connection: Connection, id: string, filter: Filter, message: string): void {
    const [version, untilTheEnd, listOfIds] = ["61", "0000", "02"];
    const namesNone = message === [version, untilTheEnd, listOfIds, varint(0)].join("");
    const refusal = namesNone ? this.refuseRequest(connection, id, [filter]) : "error: too many messages";
    if (refusal) {
      this.send(connection, ["NEG-ERR", id, refusal]);
      return;
    }
    const ids = this.stored
      .query([filter])
      .flatMap((event) => (this.maySee(connection, event) ? event.id : []));
    this.send(connection, [
      "NEG-MSG",
      id,
      [version, untilTheEnd, listOfIds, varint(ids.length), ...ids].join(""),
    ]);
  }

  private receiveSignIn(connection: Connection, event: NostrEvent): void {
    const tagValue = (name: string) => event.tags.find((tag) => tag[0] === name)?.[1];
    const relay = tagValue("relay");
    const isFor = relay !== undefined && URL.canParse(relay) && new URL(relay).hostname === this.name;
    const isFresh = Math.abs(event.created_at - Date.now() / 1000) < 600;
    const isValid =
      event.kind === 22242 &&
      tagValue("challenge") === connection.challenge &&
      isFor &&
      isFresh &&
      verifyEvent(event);
    if (isValid) connection.pubkeys.add(event.pubkey);
    const refusal = isValid ? this.refusalOf(connection) : "invalid: this does not answer the challenge";
    this.send(connection, ["OK", event.id, refusal === undefined, refusal ?? ""]);
  }
}

/** In hexadecimal: seven bits to the byte, the highest first, and a mark on all but the last. */
function varint(value: number): string {
  const digits = [value % 128];
  for (let rest = value >> 7; rest > 0; rest >>= 7) digits.unshift((rest % 128) + 128);
  return Buffer.from(digits).toString("hex");
}
