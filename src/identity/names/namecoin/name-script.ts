import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex, concatBytes, hexToBytes, utf8ToBytes } from "@noble/hashes/utils.js";

const NAME_FIRST_UPDATE = 0x52;
const NAME_UPDATE = 0x53;
const [DROP_TWO, DROP, RETURN] = [0x6d, 0x75, 0x6a];
/** Lengths up to this are written as they are; longer ones take 1, 2 or 4 bytes after a code of their own. */
const LONGEST_SHORT_PUSH = 75;
const LENGTH_BYTES: ReadonlyMap<number, number> = new Map([
  [0x4c, 1],
  [0x4d, 2],
  [0x4e, 4],
]);
const FIRST_UPDATE_SALT_LENGTH = 20;

function push(data: Uint8Array): Uint8Array {
  const { length } = data;
  if (length <= LONGEST_SHORT_PUSH) return concatBytes(Uint8Array.of(length), data);
  const [code, size] = [...LENGTH_BYTES].find(([, size]) => length < 256 ** size) ?? [0x4e, 4];
  const lengthBytes = Uint8Array.from({ length: size }, (_, place) => (length / 256 ** place) & 0xff);
  return concatBytes(Uint8Array.of(code), lengthBytes, data);
}

/** Servers index every transaction of a name under this hash. */
export function nameScripthash(name: string): string {
  const script = concatBytes(
    Uint8Array.of(NAME_UPDATE),
    push(utf8ToBytes(name)),
    push(new Uint8Array()),
    Uint8Array.of(DROP_TWO, DROP, RETURN),
  );
  return bytesToHex(sha256(script).reverse());
}

interface NameRecord {
  name: string;
  value: string;
}

/** The name that an output sets, and to what. */
function readNameScript(script: Uint8Array): NameRecord | undefined {
  const [operation] = script;
  if (operation !== NAME_UPDATE && operation !== NAME_FIRST_UPDATE) return undefined;
  const name = readPush(script, 1);
  const salt = operation === NAME_FIRST_UPDATE ? name && readPush(script, name.end) : undefined;
  if (operation === NAME_FIRST_UPDATE && salt?.data.length !== FIRST_UPDATE_SALT_LENGTH) return undefined;
  const value = name && readPush(script, (salt ?? name).end);
  if (!name || !value) return undefined;
  const text = new TextDecoder();
  return { name: text.decode(name.data), value: text.decode(value.data) };
}

function readPush(script: Uint8Array, start: number): { data: Uint8Array; end: number } | undefined {
  const code = script[start];
  if (code === undefined) return undefined;
  const size = code <= LONGEST_SHORT_PUSH ? 0 : LENGTH_BYTES.get(code);
  if (size === undefined) return undefined;
  const dataStart = start + 1 + size;
  const length =
    size === 0
      ? code
      : script.subarray(start + 1, dataStart).reduce((sum, byte, place) => sum + byte * 256 ** place, 0);
  const end = dataStart + length;
  return end <= script.length ? { data: script.subarray(dataStart, end), end } : undefined;
}

/** What a transaction sets a name to. Its outputs come from a server, so anything may be in them. */
export function findNameValue(outputs: unknown, name: string): string | undefined {
  if (!Array.isArray(outputs)) return undefined;
  for (const output of outputs) {
    const hex: unknown = output?.scriptPubKey?.hex;
    if (typeof hex !== "string" || !/^5[23]([0-9a-f]{2})*$/i.test(hex)) continue;
    const record = readNameScript(hexToBytes(hex));
    if (record?.name === name) return record.value;
  }
  return undefined;
}
