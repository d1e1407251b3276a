import { DEFAULT_ELECTRUMX_SERVERS, type ElectrumxServer } from "@/device/built-in-services";
import { ElectrumxConnection } from "./electrumx-connection";
import { findNameValue, nameScripthash } from "./name-script";
import { extractNostrFromValue, resolveValueWithImports } from "./name-value";
import { type NamecoinLookupResult, parseIdentifier } from "./namecoin-identifier";

/** A name that wasn't renewed for this many blocks is free again. */
const NAMECOIN_NAME_EXPIRY_BLOCKS = 36_000;
/** Servers may take their time for each of the names that a name refers to. */
const IMPORTS_WITHIN_MS = 30_000;
const CLIENT = ["brambleport/namecoin-nip05", "1.4"];

type NameLookupOutcome = { kind: "found"; value: string } | { kind: "not-found" | "unavailable" };

/** A server that lags behind may not know a new name, so the others are asked as well. */
class NameNotRegisteredError extends Error {}

async function lookupNameOnServer(name: string, server: ElectrumxServer): Promise<string | undefined> {
  const connection = new ElectrumxConnection(server);
  try {
    await connection.opened;
    await connection.call("server.version", CLIENT);
    const history = await connection.call("blockchain.scripthash.get_history", [nameScripthash(name)]);
    const latest = Array.isArray(history) ? history.at(-1) : undefined;
    if (!latest) throw new NameNotRegisteredError(name);
    const transaction = await connection.call("blockchain.transaction.get", [latest.tx_hash, true]);
    const height = heightOf(await connection.call("blockchain.headers.subscribe", []).catch(() => undefined));
    const updatedAt = heightOf(latest);
    if (height > 0 && updatedAt > 0 && height - updatedAt >= NAMECOIN_NAME_EXPIRY_BLOCKS) return undefined;
    return findNameValue((transaction as { vout?: unknown } | null)?.vout, name);
  } finally {
    connection.close();
  }
}

/** 0 for what isn't in a block yet, and when the server doesn't say. */
function heightOf(record: unknown): number {
  const height = (record as { height?: unknown } | null | undefined)?.height;
  return typeof height === "number" ? height : 0;
}

async function lookupNameOnServers(
  name: string,
  servers: readonly ElectrumxServer[],
): Promise<NameLookupOutcome> {
  let isUnregistered = false;
  for (const server of servers) {
    try {
      const value = await lookupNameOnServer(name, server);
      return value === undefined ? { kind: "not-found" } : { kind: "found", value };
    } catch (error) {
      isUnregistered ||= error instanceof NameNotRegisteredError;
    }
  }
  return { kind: isUnregistered ? "not-found" : "unavailable" };
}

async function lookup(text: string, servers: readonly ElectrumxServer[]): Promise<NamecoinLookupResult> {
  const identifier = parseIdentifier(text);
  if (!identifier) return { status: "not-found" };
  const outcome = await lookupNameOnServers(identifier.namecoinName, servers);
  if (outcome.kind !== "found") return { status: outcome.kind };
  const importsEnd = Date.now() + IMPORTS_WITHIN_MS;
  let isComplete = true;
  const value = await resolveValueWithImports(outcome.value, async (name) => {
    const imported: NameLookupOutcome =
      Date.now() < importsEnd ? await lookupNameOnServers(name, servers) : { kind: "unavailable" };
    if (imported.kind === "unavailable") isComplete = false;
    return imported.kind === "found" ? imported.value : undefined;
  });
  // What couldn't be read may name somebody else, unless the name says it itself.
  if (!isComplete && !extractNostrFromValue(outcome.value, identifier)) return { status: "unavailable" };
  const result = value && extractNostrFromValue(value, identifier);
  return result ? { status: "resolved", result } : { status: "not-found" };
}

/** What was answered stands as long as the page; a look-up under way serves all who ask meanwhile. */
const lookups = new Map<string, Promise<NamecoinLookupResult>>();

function keyOf(text: string, servers: readonly ElectrumxServer[] | undefined): string {
  const places = servers?.map(({ host, port, path = "/" }) => `${host}:${port}${path}`);
  return `${text.trim().toLowerCase()}|${places?.join(",") ?? "default"}`;
}

/** Whom a name on the Namecoin chain stands for. */
export async function resolveNamecoinLookup(
  text: string,
  servers?: readonly ElectrumxServer[],
): Promise<NamecoinLookupResult> {
  const key = keyOf(text, servers);
  const lookedUp = lookups.get(key) ?? lookup(text, servers ?? DEFAULT_ELECTRUMX_SERVERS);
  lookups.set(key, lookedUp);
  const answer = await lookedUp;
  if (answer.status === "unavailable" && lookups.get(key) === lookedUp) lookups.delete(key);
  return answer;
}
