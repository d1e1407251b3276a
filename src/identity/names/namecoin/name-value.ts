import { isRecord } from "@/lib/is-record";
import type { NamecoinIdentifier } from "./namecoin-identifier";

/** How deep references to other names are followed. */
const DEFAULT_IMPORT_DEPTH = 4;

type JsonObject = Record<string, unknown>;

/** Gives the value text of another name. */
type ImportResolver = (name: string) => Promise<string | undefined>;

function asObject(value: unknown): JsonObject | undefined {
  return isRecord(value) ? value : undefined;
}

function parseObject(text: string): JsonObject | undefined {
  try {
    return asObject(JSON.parse(text));
  } catch {
    return undefined;
  }
}

/** Only what the object itself says: strangers choose the keys. */
function member(object: JsonObject | undefined, key: string): unknown {
  return object && Object.hasOwn(object, key) ? object[key] : undefined;
}

// Imports

/** Lists of references that lead to further lists would keep the page busy for ever. */
const MOST_IMPORTS = 50;

/** What the references of one value have led to so far. */
class ImportsOfValue {
  #followed = 0;
  #values = new Map<string, Promise<JsonObject | undefined>>();

  constructor(private readonly readName: ImportResolver) {}

  /** Each name is read once, however often it is referred to. */
  async follow({ name, selector }: Import): Promise<JsonObject | undefined> {
    if (++this.#followed > MOST_IMPORTS) return undefined;
    const value =
      this.#values.get(name) ??
      this.readName(name).then(
        (text) => (text === undefined ? undefined : parseObject(text)),
        () => undefined,
      );
    this.#values.set(name, value);
    return select(await value, selector);
  }
}

interface Import {
  name: string;
  selector: string;
}

/** The value of a name together with what it takes over from other names; its own fields win. */
export async function resolveValueWithImports(
  text: string,
  readName: ImportResolver,
  depth = DEFAULT_IMPORT_DEPTH,
): Promise<JsonObject | undefined> {
  const value = parseObject(text);
  return value && withImports(value, new ImportsOfValue(readName), depth, new Set());
}

async function withImports(
  value: JsonObject,
  imports: ImportsOfValue,
  depth: number,
  underWay: ReadonlySet<string>,
): Promise<JsonObject> {
  const { import: references, ...own } = value;
  if (depth <= 0) return own;
  let imported: JsonObject = {};
  for (const reference of readImports(references).slice(0, MOST_IMPORTS)) {
    const key = `${reference.name}|${reference.selector}`;
    if (underWay.has(key)) continue;
    const selected = await imports.follow(reference);
    if (!selected) continue;
    const resolved = await withImports(selected, imports, depth - 1, new Set(underWay).add(key));
    imported = { ...imported, ...resolved };
  }
  return { ...imported, ...own };
}

/** A name, a name with a selector, or a list of such pairs. */
function readImports(references: unknown): Import[] {
  if (typeof references === "string") return readImport([references]);
  if (!Array.isArray(references)) return [];
  return Array.isArray(references[0]) ? references.flatMap(readImport) : readImport(references);
}

function readImport(pair: unknown): Import[] {
  if (!Array.isArray(pair)) return [];
  const [name, selector = ""] = pair;
  if (typeof name !== "string" || typeof selector !== "string") return [];
  const reference = { name: name.trim(), selector: selector.trim() };
  return reference.name === "" || reference.selector.endsWith(".") ? [] : [reference];
}

/** The part of a value that stands for a subdomain: "a.b" is "a" within "b". */
function select(value: JsonObject | undefined, selector: string): JsonObject | undefined {
  const labels = selector.split(".").filter(Boolean).reverse();
  return labels.reduce<JsonObject | undefined>((current, label) => {
    const map = asObject(member(current, "map"));
    return asObject(member(map, label)) ?? asObject(member(map, "*")) ?? asObject(member(map, ""));
  }, value);
}

// The Nostr key in a value

interface NamecoinNostrRecord {
  pubkey: string;
  relays?: string[];
}

function readKey(value: unknown): string | undefined {
  return typeof value === "string" && /^[0-9a-f]{64}$/i.test(value) ? value : undefined;
}

function recordOf(key: string, relays: unknown): NamecoinNostrRecord {
  const texts = Array.isArray(relays) ? relays.filter((relay) => typeof relay === "string") : [];
  return { pubkey: key.toLowerCase(), ...(texts.length > 0 && { relays: texts }) };
}

function withListedRelays(key: string, nostr: JsonObject): NamecoinNostrRecord {
  const relays = member(nostr, "relays");
  const byKey = asObject(relays);
  return recordOf(key, byKey ? (member(byKey, key.toLowerCase()) ?? member(byKey, key)) : relays);
}

/** Whom the value of a name names, and where they can be found. */
export function extractNostrFromValue(
  value: JsonObject | string,
  { localPart, isDomain }: NamecoinIdentifier,
): NamecoinNostrRecord | undefined {
  const field = member(typeof value === "string" ? parseObject(value) : value, "nostr");
  if (typeof field === "string") {
    const key = isDomain && localPart !== "_" ? undefined : readKey(field);
    return key ? recordOf(key, undefined) : undefined;
  }
  const nostr = asObject(field);
  if (!nostr) return undefined;
  return isDomain ? findAtDomain(nostr, localPart) : findIdentity(nostr);
}

function findAtDomain(nostr: JsonObject, localPart: string): NamecoinNostrRecord | undefined {
  const names = asObject(member(nostr, "names"));
  if (!names) return localPart === "_" ? findIdentity(nostr) : undefined;
  const first = localPart === "_" ? Object.values(names).find(readKey) : undefined;
  const key = readKey(member(names, localPart)) ?? readKey(member(names, "_")) ?? readKey(first);
  return key ? withListedRelays(key, nostr) : undefined;
}

function findIdentity(nostr: JsonObject): NamecoinNostrRecord | undefined {
  const key = readKey(member(nostr, "pubkey"));
  if (key) return recordOf(key, member(nostr, "relays"));
  const root = readKey(member(asObject(member(nostr, "names")), "_"));
  return root ? withListedRelays(root, nostr) : undefined;
}
