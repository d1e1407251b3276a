import type { NostrEvent } from "applesauce-core/helpers/event";
import { graspServiceWsUrl } from "@/lib/grasp-service-address";
import { normalizeRelayUrl, relayUrlFromText } from "@/lib/relay-url";
import { sortedUnique } from "@/lib/sets";
import { PRIVATE_GIT_RELAY_LIST_KIND } from "../event-kinds";
import { verifyEventCopy } from "../verify-event-copy";

// The relays on which a person keeps private repositories, in an event that only they can read: without tags,
// its content the encrypted JSON text of [["g", "wss://…"], …].

export class PrivateGitRelayListDecodeError extends Error {
  override name = "PrivateGitRelayListDecodeError";

  constructor(
    /** "invalid": the list itself is wrong; "signer": it could not be decrypted. */
    readonly failure: "invalid" | "signer",
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}

function invalid(message: string, options?: ErrorOptions): PrivateGitRelayListDecodeError {
  return new PrivateGitRelayListDecodeError("invalid", message, options);
}

function normalizePrivateRelayUrl(text: string): string {
  const message = "Private Git relay list contains an invalid relay URL";
  let url: URL;
  try {
    url = new URL(text);
  } catch (cause) {
    throw invalid(message, { cause });
  }
  if (!/^wss?:$/.test(url.protocol) || url.username || url.password || url.href.includes("#")) {
    throw invalid(message);
  }
  return normalizeRelayUrl(url.href);
}

export function normalizePrivateRelayUrls(urls: Iterable<string>): string[] {
  return sortedUnique(Array.from(urls, normalizePrivateRelayUrl));
}

/** What a person typed: a relay URL, or the address of a git service that has a relay of its own. */
export function normalizePrivateGitServiceAddress(text: string): string {
  const address = text.trim();
  if (!relayUrlFromText(address)) throw invalid("That is no address");
  return normalizePrivateRelayUrl(/^wss?:\/\//i.test(address) ? address : graspServiceWsUrl(address));
}

export function parsePrivateGitRelayListPlaintext(text: string): string[] {
  let items: unknown;
  try {
    items = JSON.parse(text);
  } catch (cause) {
    throw invalid("Private Git relay list plaintext is not valid JSON", { cause });
  }
  if (!Array.isArray(items)) throw invalid("Private Git relay list plaintext must be an array");
  const urls = items.map((item: unknown): string => {
    const [name, url]: unknown[] = Array.isArray(item) && item.length === 2 ? item : [];
    if (name !== "g" || typeof url !== "string") {
      throw invalid("Private Git relay list contains a non-g item");
    }
    return url;
  });
  return normalizePrivateRelayUrls(urls);
}

export function privateGitRelayListPlaintext(relayUrls: readonly string[]): string {
  return JSON.stringify(relayUrls.map((url) => ["g", url]));
}

/** What anybody can tell of the list: signed by its owner, and nothing said in public. */
export function isValidPrivateGitRelayListEvent(event: NostrEvent, pubkey: string): boolean {
  return (
    event.kind === PRIVATE_GIT_RELAY_LIST_KIND &&
    event.pubkey === pubkey &&
    event.tags.length === 0 &&
    verifyEventCopy(event)
  );
}

/** The time that the next version has to be later than. */
export function privateGitRelayListCreatedAt(event: NostrEvent | undefined, pubkey: string): number {
  return event && isValidPrivateGitRelayListEvent(event, pubkey) ? event.created_at : 0;
}
