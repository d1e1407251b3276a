/*
 * Answers questions about registered names from a map in memory. A client hashes a name's index
 * script, asks for the history of that hash, then fetches the transaction listed there and reads
 * the value from an output script. Hashes and scripts are built anew from the map at each
 * question, so a change to it shows in the next answer.
 */
import { createHash } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import type { WebSocket } from "ws";
import { answer, type Host } from "./host";

const bytes = (...values: number[]) => Buffer.from(values);

/** As scripts on the chain carry data. */
function pushed(data: Buffer): Buffer {
  // The length picks the form: up to 75 bytes it stands alone, up to 255 it follows 0x4c, and
  // beyond that it follows 0x4d as two bytes, low one first. So 300 bytes begin with 4d 2c 01. Two
  // bytes hold at most 65,535.
  if (data.length < 0x4c) return Buffer.concat([bytes(data.length), data]);
  if (data.length < 0x100) return Buffer.concat([bytes(0x4c, data.length), data]);
  return Buffer.concat([bytes(0x4d, data.length & 0xff, data.length >> 8), data]);
}

function nameUpdate(name: string, value: string, rest: Buffer): Buffer {
  return Buffer.concat([bytes(0x53), pushed(Buffer.from(name)), pushed(Buffer.from(value)), rest]);
}

const indexEnd = bytes(0x6d, 0x75, 0x6a);
const payToSomebody = bytes(0x6d, 0x75, 0x76, 0xa9, 0x14, ...Buffer.alloc(20), 0x88, 0xac);

interface Registration {
  value: string;
  /** The block of the latest update; 0 while it waits for one. */
  height: number;
}

/** Tells what stands on the Namecoin chain (ElectrumX, JSON-RPC over a WebSocket). */
export class ElectrumxServer implements Host {
  down = false;
  /** Takes questions and answers none. */
  silent = false;
  tip = 700_000;
  readonly names = new Map<string, Registration>();
  /** The methods called, in order. */
  readonly asked: string[] = [];

  /**
   * The default follows `tip` as it is at the call: 700,000 gives 699,900. Registering a name
   * again replaces its value and height.
   */
  register(name: string, value: unknown, height = this.tip - 100): void {
    this.names.set(name, { value: typeof value === "string" ? value : JSON.stringify(value), height });
  }

  request(_: IncomingMessage, response: ServerResponse): void {
    answer(response, 426);
  }

  connect(socket: WebSocket): void {
    socket.on("message", (data) => {
      const { id, method, params } = JSON.parse(String(data));
      this.asked.push(method);
      if (!this.silent) socket.send(JSON.stringify({ jsonrpc: "2.0", id, ...this.answer(method, params) }));
    });
  }

  private answer(method: string, [first]: string[]): { result: unknown } | { error: unknown } {
    const entries = [...this.names].map(([name, { value, height }]) => {
      // With the value left empty, the hash depends on the name alone and outlasts every update.
      // Electrum's protocol writes script hashes in reversed byte order.
      const index = createHash("sha256")
        .update(nameUpdate(name, "", indexEnd))
        .digest()
        .reverse();
      return { scripthash: index.toString("hex"), tx_hash: `transaction of ${name}`, name, value, height };
    });
    switch (method) {
      case "server.version":
        return { result: ["world", "1.4"] };
      case "blockchain.headers.subscribe":
        return { result: { height: this.tip, hex: "" } };
      case "blockchain.scripthash.get_history":
        return {
          result: entries
            .filter(({ scripthash }) => scripthash === first)
            .map(({ tx_hash, height }) => ({ tx_hash, height })),
        };
      case "blockchain.transaction.get": {
        const entry = entries.find(({ tx_hash }) => tx_hash === first);
        if (!entry) return { error: { code: 2, message: "no such transaction" } };
        // The name stands in the second output, so a client that reads only the first finds no
        // value.
        const hexes = [payToSomebody, nameUpdate(entry.name, entry.value, payToSomebody)];
        return { result: { vout: hexes.map((hex) => ({ scriptPubKey: { hex: hex.toString("hex") } })) } };
      }
      default:
        return { error: { code: -32601, message: `unknown method "${method}"` } };
    }
  }
}
