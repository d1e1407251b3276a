import { bech32 } from "@scure/base";
import { isHex64 } from "@/lib/identifier-patterns";
import { isWebSocketUrl } from "@/lib/relay-url";
import { unique } from "@/lib/sets";

/** The name under which a coordinator keeps the connection to the remote signer that seals its secrets. */
export const WORKFLOW_SECRETS_DECRYPTION_BUNKER = "WORKFLOW_SECRETS_DECRYPTION_BUNKER";

export const SECRET_NAME_PATTERN = /^[A-Z_][A-Z0-9_]*$/;
const SECRET_VALUE_MAX_BYTES = 16_384;
const SECRET_UPDATE_MAX_NAMES = 100;
const NBUNKSEC_MAX_LENGTH = 1000;

/** Workflows rely on these: a secret of the same name would change how jobs run. */
const RESERVED_SECRET_NAMES: ReadonlySet<string> = new Set([
  "PATH",
  "HOME",
  "CI",
  "DOCKER_HOST",
  "XDG_CONFIG_HOME",
  "XDG_CACHE_HOME",
  WORKFLOW_SECRETS_DECRYPTION_BUNKER,
]);
const RESERVED_SECRET_PREFIXES = ["GITHUB_", "TAVREL_CI_", "RUNNER_", "ACTIONS_"];

export function utf8ByteLength(text: string): number {
  return new TextEncoder().encode(text).length;
}

/** The name of the bunker connection is reserved too: whoever may set it asks for it by itself. */
export function isReservedSecretName(name: string): boolean {
  const upper = name.toUpperCase();
  return (
    RESERVED_SECRET_NAMES.has(upper) || RESERVED_SECRET_PREFIXES.some((prefix) => upper.startsWith(prefix))
  );
}

/** Whether the text connects to a remote signer over at least one relay. */
export function isValidBunkerSecretValue(text: string): boolean {
  const relays = bunkerRelays(text.trim());
  return relays !== undefined && relays.length > 0 && relays.every(isWebSocketUrl);
}

function bunkerRelays(text: string): string[] | undefined {
  if (text.startsWith("bunker://")) return pairingUrlRelays(text);
  if (text.startsWith("nbunksec1") && text.length <= NBUNKSEC_MAX_LENGTH) return connectionRelays(text);
  return undefined;
}

function pairingUrlRelays(text: string): string[] | undefined {
  if (!URL.canParse(text)) return undefined;
  const { host, pathname, searchParams } = new URL(text);
  // Some browsers read no host from addresses whose scheme they don't know.
  const signer = host || pathname.replace(/^\/\//, "");
  return isHex64(signer) ? searchParams.getAll("relay") : undefined;
}

/** An established connection: records of a type, a length and so many bytes. */
function connectionRelays(text: string): string[] | undefined {
  const decoded = bech32.decodeUnsafe(text, false);
  const bytes = decoded?.prefix === "nbunksec" && bech32.fromWordsUnsafe(decoded.words);
  if (!bytes) return undefined;
  const keys = new Map<number, Uint8Array>();
  const relays: string[] = [];
  for (let at = 0; at < bytes.length; ) {
    const [type = 0, length] = bytes.subarray(at, at + 2);
    if (length === undefined || at + 2 + length > bytes.length) return undefined;
    const value = bytes.subarray(at + 2, at + 2 + length);
    if (type === 0 || type === 1) keys.set(type, value);
    else if (type === 2) relays.push(new TextDecoder().decode(value));
    else if (type !== 3) return undefined;
    at += 2 + length;
  }
  return keys.get(0)?.length === 32 && keys.get(1)?.length === 32 ? relays : undefined;
}

/** Throws what is wrong with the update, for its author to read. No message ever holds a value. */
export function validateCiSecretUpdate(set: ReadonlyMap<string, string>, remove: readonly string[]): void {
  const names = [...set.keys(), ...unique(remove)];
  if (names.length === 0) throw new Error("Add or remove at least one secret.");
  if (names.length > SECRET_UPDATE_MAX_NAMES)
    throw new Error(`A secret update can contain at most ${SECRET_UPDATE_MAX_NAMES} names.`);
  const seen = new Set<string>();
  for (const name of names) {
    if (!SECRET_NAME_PATTERN.test(name))
      throw new Error(`${name || "Secret name"} must use uppercase letters, numbers, and underscores.`);
    if (isReservedSecretName(name) && name !== WORKFLOW_SECRETS_DECRYPTION_BUNKER)
      throw new Error(`${name} is reserved by the CI runtime.`);
    if (seen.has(name)) throw new Error(`${name} cannot be set and removed in the same update.`);
    seen.add(name);
  }
  for (const [name, value] of set) {
    if (value === "") throw new Error(`${name} cannot have an empty value.`);
    if (utf8ByteLength(value) > SECRET_VALUE_MAX_BYTES)
      throw new Error(`${name} exceeds the 16 KiB value limit.`);
    if (name === WORKFLOW_SECRETS_DECRYPTION_BUNKER && !isValidBunkerSecretValue(value))
      throw new Error(
        "The secrets decryption bunker must be a valid fresh bunker:// pairing URL or established nbunksec connection with at least one relay.",
      );
  }
}
