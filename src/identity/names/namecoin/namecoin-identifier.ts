import { withoutNostrScheme } from "@/lib/identifier-patterns";
/** A name on the Namecoin chain: "alice@shop.bit", "shop.bit", "d/shop" or "id/alice". */
export interface NamecoinIdentifier {
  /** The record to read: "d/<label>" or "id/<name>". */
  namecoinName: string;
  /** "_" stands for the domain itself. */
  localPart: string;
  isDomain: boolean;
}

export type NamecoinLookupResult =
  | { status: "resolved"; result: { pubkey: string; relays?: string[] } }
  | { status: "not-found" | "unavailable" };

const withoutScheme = (text: string) => withoutNostrScheme(text.trim());

/** Looser than `parseIdentifier`: it tells what somebody meant while they type. */
export function isNamecoinIdentifier(text: unknown): boolean {
  return typeof text === "string" && /^(d\/.+|id\/.+|.+\.bit)$/is.test(withoutScheme(text));
}

export function parseIdentifier(text: unknown): NamecoinIdentifier | undefined {
  if (typeof text !== "string") return undefined;
  const name = withoutScheme(text).toLowerCase();
  const [, space, rest] = /^(d|id)\/(.*)$/s.exec(name) ?? [];
  if (space !== undefined) {
    return rest ? { namecoinName: name, localPart: "_", isDomain: space === "d" } : undefined;
  }
  if (!name.endsWith(".bit")) return undefined;
  const at = name.indexOf("@");
  const label = name.slice(at + 1, -".bit".length);
  return label
    ? { namecoinName: `d/${label}`, localPart: name.slice(0, Math.max(at, 0)) || "_", isDomain: true }
    : undefined;
}
