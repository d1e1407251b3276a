const BECH32_SIGNS = "023456789acdefghjklmnpqrstuvwxyz";
const BECH32 = `[${BECH32_SIGNS}]+`;
const PUBLIC_PREFIX = "(?:npub|nprofile|note|nevent|naddr)1";

/** Pubkeys and event ids as they stand in tags. */
export const LOWER_HEX64_PATTERN = /^[0-9a-f]{64}$/;

/** Tags may hold any text where an event's id belongs: no link can be made of that, and relays refuse to look for it. */
export function isEventId(text: string | undefined): text is string {
  return text !== undefined && LOWER_HEX64_PATTERN.test(text);
}

/** Searches globally: use it with `matchAll` or `replace`, which begin at the start of the text. */
export const NOSTR_MENTION_PATTERN = new RegExp(`nostr:${PUBLIC_PREFIX}${BECH32}`, "g");

/** An identifier pasted without "nostr:", at the start of a line or after a blank. */
export const BARE_NOSTR_ENTITY_PATTERN = new RegExp(`(?<=^|\\s)${PUBLIC_PREFIX}${BECH32}`, "gm");

/** Codes hold keys in capitals, and mails break them across lines. */
const wholeKey = (prefix: string, length: number) =>
  `(?:${prefix}|${prefix.toUpperCase()})1(?:\\s*[${BECH32_SIGNS}${BECH32_SIGNS.toUpperCase()}]){${length}}`;
/** As it is, and protected by a password, which may be guessed for ever once the key is public. */
const WHOLE_SECRET_KEY = `${wholeKey("nsec", 58)}|${wholeKey("ncryptsec", 152)}`;
/** Whoever has the address by which a wallet is connected can spend its money. */
const WALLET_SECRET = "nostr\\+?walletconnect:\\S{0,2000}?\\bsecret=[0-9a-fA-F]+";
const SECRET_KEY = `(?:${WHOLE_SECRET_KEY}|n(?:crypt)?sec1${BECH32}|${WALLET_SECRET})`;
const SECRET_KEY_PATTERN = new RegExp(SECRET_KEY);
/** With what follows in the same word: one wrong letter must not spare the rest of a key. */
const SECRET_KEYS_TO_CUT = new RegExp(`${SECRET_KEY}\\w*`, "g");

export function isHex64(text: string): boolean {
  return /^[0-9a-f]{64}$/i.test(text);
}

export const SECRET_KEY_WARNING = "Secret key detected — remove it before publishing";

/** Whether a text about to be published holds the secret key of a person or a wallet. */
export function containsSecretKey(text: string): boolean {
  return SECRET_KEY_PATTERN.test(text);
}

/** Whether any text of a form does. */
export function holdsSecretKey(value: unknown): boolean {
  if (typeof value === "string") return containsSecretKey(value);
  return typeof value === "object" && value !== null && Object.values(value).some(holdsSecretKey);
}

export function cutSecretKeys(text: string): string {
  return text.replace(SECRET_KEYS_TO_CUT, "");
}

/** An identifier as it is, though it was copied out of a link or from another client. */
export function withoutNostrScheme(pasted: string): string {
  return pasted.replace(/^nostr:/i, "");
}
