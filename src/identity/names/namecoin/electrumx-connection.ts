/*
 * Sends JSON-RPC questions over one WebSocket and matches each answer to its question by a numeric
 * id. Callers await `opened` before the first `call`, because a socket that is still connecting
 * throws on `send`. A call waits in `waiting` until an answer, its own timeout or the end of the
 * socket settles it, and is then taken out again.
 */
import type { ElectrumxServer } from "@/device/built-in-services";

const REQUEST_TIMEOUT_MS = 8000;

type SocketMaker = (url: string) => WebSocket;

let makeSocket: SocketMaker | undefined;

/** Takes the place of the platform's own WebSocket. */
export function useWebSocketImplementation(maker: SocketMaker | undefined): void {
  makeSocket = maker;
}

function openSocket(url: string): WebSocket {
  if (makeSocket) return makeSocket(url);
  if (typeof WebSocket === "undefined")
    throw new Error(
      "namecoin/transport: no WebSocket implementation available; call useWebSocketImplementation(impl).",
    );
  return new WebSocket(url);
}

interface WaitingCall {
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** Questions to one ElectrumX server (JSON-RPC 2.0 over a secure WebSocket). */
export class ElectrumxConnection {
  readonly opened: Promise<void>;
  private readonly socket: WebSocket;
  private readonly waiting = new Map<number, WaitingCall>();
  private calls = 0;

  constructor({ host, port, path = "/" }: ElectrumxServer) {
    this.socket = openSocket(`wss://${host}:${port}${path.startsWith("/") ? "" : "/"}${path}`);
    // Binary frames would otherwise arrive as a Blob in browsers, which the TextDecoder in `hear`
    // can't read.
    this.socket.binaryType = "arraybuffer";
    this.socket.addEventListener("message", ({ data }) => this.hear(data));
    this.socket.addEventListener("close", () => {
      // Without this, calls under way would hang until their timeouts. Their entries are removed
      // in a later microtask, so the map doesn't change during the loop.
      for (const { reject } of this.waiting.values()) reject(new Error("websocket closed"));
    });
    this.opened = new Promise((resolve, reject) => {
      // A machine that is off doesn't refuse: without a limit it would hold up those asked after it for minutes.
      const timer = setTimeout(() => reject(new Error("websocket open timeout")), REQUEST_TIMEOUT_MS);
      // Whichever event comes first stops the timer and decides the promise; a "close" after an
      // "error" or an "open" then changes nothing here.
      const settle = (conclude: () => void) => () => {
        clearTimeout(timer);
        conclude();
      };
      this.socket.addEventListener("open", settle(resolve));
      this.socket.addEventListener(
        "error",
        settle(() => reject(new Error("websocket error"))),
      );
      this.socket.addEventListener(
        "close",
        settle(() => reject(new Error("websocket closed before open"))),
      );
    });
  }

  call(method: string, params: readonly unknown[]): Promise<unknown> {
    // Ids start at 1 and aren't used twice on a connection, so a late answer can't reach another
    // call.
    const id = ++this.calls;
    return new Promise<unknown>((resolve, reject) => {
      const timer = setTimeout(() => reject(new Error(`rpc timeout (${method})`)), REQUEST_TIMEOUT_MS);
      const settle =
        <T>(conclude: (outcome: T) => void) =>
        (outcome: T) => {
          clearTimeout(timer);
          conclude(outcome);
        };
      this.waiting.set(id, { resolve: settle(resolve), reject: settle(reject) });
      this.socket.send(JSON.stringify({ jsonrpc: "2.0", id, method, params }));
    }).finally(() => this.waiting.delete(id));
  }

  close(): void {
    this.socket.close();
  }

  private hear(data: unknown): void {
    const answer = parseAnswer(
      typeof data === "string" ? data : new TextDecoder().decode(data as ArrayBuffer),
    );
    const call = answer && this.waiting.get(answer.id);
    // Messages without a numeric id end here, as do answers to calls that have already timed out.
    if (!call) return;
    const { error, result } = answer;
    if (error === undefined || error === null) call.resolve(result);
    else call.reject(new Error(typeof error === "string" ? error : JSON.stringify(error)));
  }
}

function parseAnswer(text: string): { id: number; error?: unknown; result?: unknown } | undefined {
  try {
    const answer = JSON.parse(text);
    // The text "null" is valid JSON, hence the `?.` before `id`.
    return typeof answer?.id === "number" ? answer : undefined;
  } catch {
    return undefined;
  }
}
