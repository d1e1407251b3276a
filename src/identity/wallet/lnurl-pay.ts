import { bech32 } from "@scure/base";
import { type ParsedInvoice, parseBolt11 } from "applesauce-common/helpers/bolt11";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { anyAbortSignal } from "@/lib/abort-signals";
import { isHex64 } from "@/lib/identifier-patterns";
import { parseUrl } from "@/lib/url-text";

/** What the server of a lightning address says about being paid. */
export interface LnurlPayInfo {
  readonly callback: string;
  /** In thousandths of a satoshi, like the other. */
  readonly minSendable: number;
  readonly maxSendable: number;
  readonly allowsNostr: boolean;
  /** The key that it signs receipts with. */
  readonly nostrPubkey?: string;
}

const LEAST = 1000;
const MOST = 100_000_000_000;

const SERVICE_ANSWERS_MS = 30_000;

async function requestJson(url: URL, failure: string, signal: AbortSignal): Promise<Map<string, unknown>> {
  const late = AbortSignal.timeout(SERVICE_ANSWERS_MS);
  const response = await fetch(url, { signal: anyAbortSignal([signal, late]) }).catch((error: unknown) => {
    throw late.aborted ? new Error(`${failure}: the server doesn't answer`) : error;
  });
  if (!response.ok) throw new Error(`${failure}: ${response.statusText || response.status}`);
  const answer: unknown = await response.json();
  return new Map(typeof answer === "object" && answer !== null ? Object.entries(answer) : []);
}

/** The toolkit's own reads none of the encoded ones that are longer than 90 signs, as most are. */
function endpointOf(addressOrLnurl: string): URL | undefined {
  const [name, domain] = addressOrLnurl.split("@");
  if (domain !== undefined)
    return name && domain ? parseUrl(`https://${domain}/.well-known/lnurlp/${name}`) : undefined;
  try {
    const { prefix, bytes } = bech32.decodeToBytes(addressOrLnurl, false);
    return prefix === "lnurl" ? parseUrl(new TextDecoder().decode(bytes)) : undefined;
  } catch {
    return undefined;
  }
}

export async function fetchLnurlPayInfo(addressOrLnurl: string, signal: AbortSignal): Promise<LnurlPayInfo> {
  const endpoint = endpointOf(addressOrLnurl);
  if (!endpoint) throw new Error("Invalid lightning address or LNURL");
  const answer = await requestJson(endpoint, "Failed to fetch LNURL pay endpoint", signal);
  const callback = answer.get("callback");
  if (typeof callback !== "string" || !parseUrl(callback)) throw new Error("Invalid LNURL pay endpoint");
  const amount = (name: string, otherwise: number) => {
    const value = answer.get(name);
    return typeof value === "number" ? value : otherwise;
  };
  const nostrPubkey = answer.get("nostrPubkey");
  return {
    callback,
    minSendable: amount("minSendable", LEAST),
    maxSendable: amount("maxSendable", MOST),
    allowsNostr: answer.get("allowsNostr") === true,
    ...(typeof nostrPubkey === "string" &&
      isHex64(nostrPubkey) && { nostrPubkey: nostrPubkey.toLowerCase() }),
  };
}

/** An invoice for a zap. */
export interface ZapInvoice {
  readonly text: string;
  /** What the sender signed to get it. */
  readonly request: NostrEvent;
  /** The key that its receipt will be signed with. */
  readonly service?: string;
  /** When it can't be paid any more, in milliseconds by this device's clock. */
  readonly expiresAt: number;
}

/** Of invoices that don't say how long they live. */
const USUAL_LIFE_S = 3600;
const LONGEST_LIFE_S = 86_400;

/** Gets the invoice for a signed request to pay. One over another amount than was asked for is none. */
export async function fetchZapInvoice(
  { callback, nostrPubkey }: LnurlPayInfo,
  request: NostrEvent,
  millisats: number,
  signal: AbortSignal,
): Promise<ZapInvoice> {
  const url = new URL(callback);
  url.searchParams.set("amount", String(millisats));
  url.searchParams.set("nostr", JSON.stringify(request));
  const answer = await requestJson(url, "Failed to fetch invoice", signal);
  if (answer.get("status") === "ERROR") {
    const reason = answer.get("reason");
    throw new Error((typeof reason === "string" && reason) || "LNURL server returned an error");
  }
  const text = answer.get("pr");
  if (typeof text !== "string" || text === "") throw new Error("No invoice returned from LNURL server");
  const invoice = readInvoice(text);
  if (invoice?.amount !== millisats)
    throw new Error("The recipient's server returned an invoice for another amount. Nothing was paid.");
  // Its own times are by the server's clock.
  const life = invoice.expiry - invoice.timestamp;
  const seconds = Number.isNaN(life) ? USUAL_LIFE_S : Math.min(life, LONGEST_LIFE_S);
  return {
    text,
    request,
    expiresAt: Date.now() + seconds * 1000,
    ...(nostrPubkey && { service: nostrPubkey }),
  };
}

function readInvoice(text: string): ParsedInvoice | undefined {
  try {
    return parseBolt11(text);
  } catch {
    return undefined;
  }
}
