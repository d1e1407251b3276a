import { bech32 } from "@scure/base";
import { parseBolt11 } from "applesauce-common/helpers/bolt11";
import type { NostrEvent } from "applesauce-core/helpers/event";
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

async function requestJson(url: URL, failure: string, signal: AbortSignal): Promise<Map<string, unknown>> {
  const response = await fetch(url, { signal });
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

/** Gets the invoice for a signed request to pay. One over another amount than was asked for is none. */
export async function fetchZapInvoice(
  callback: string,
  zapRequest: NostrEvent,
  millisats: number,
  signal: AbortSignal,
): Promise<string> {
  const url = new URL(callback);
  url.searchParams.set("amount", String(millisats));
  url.searchParams.set("nostr", JSON.stringify(zapRequest));
  const answer = await requestJson(url, "Failed to fetch invoice", signal);
  if (answer.get("status") === "ERROR") {
    const reason = answer.get("reason");
    throw new Error((typeof reason === "string" && reason) || "LNURL server returned an error");
  }
  const invoice = answer.get("pr");
  if (typeof invoice !== "string" || invoice === "") throw new Error("No invoice returned from LNURL server");
  if (invoiceAmount(invoice) !== millisats)
    throw new Error("The recipient's server returned an invoice for another amount. Nothing was paid.");
  return invoice;
}

function invoiceAmount(invoice: string): number | undefined {
  try {
    return parseBolt11(invoice).amount;
  } catch {
    return undefined;
  }
}
