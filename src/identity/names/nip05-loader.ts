import {
  getIdentityFromJson,
  type Identity,
  IdentityStatus,
  normalizeIdentityJson,
} from "applesauce-loaders/helpers/dns-identity";
import { DnsIdentityLoader } from "applesauce-loaders/loaders/dns-identity-loader";
import { Subject } from "rxjs";
import { loadNip05IdentityCache, nip05IdentityCache } from "@/device/nip05-identity-cache";
import { readByteStream } from "@/lib/byte-streams";
import { messageOf } from "@/lib/error-message";
import { isRecord } from "@/lib/is-record";
import { unixNow } from "@/lib/newest-first";

/** Some domains list all their names. Whatever is longer is none of these lists. */
const MOST_BYTES = 4 * 1024 ** 2;
const ANSWERED_WITHIN_MS = 30_000;

async function readDocument(name: string, domain: string): Promise<unknown> {
  const url = `https://${domain}/.well-known/nostr.json?name=${encodeURIComponent(name)}`;
  const signal = AbortSignal.timeout(ANSWERED_WITHIN_MS);
  const response = await fetch(url, { redirect: "manual", signal });
  if (response.status !== 200 || !response.body) throw new Error("Wrong response code");
  const { bytes, isTooLong } = await readByteStream(response.body, MOST_BYTES);
  if (isTooLong) throw new Error("The answer is too long");
  return JSON.parse(new TextDecoder().decode(bytes));
}

class Nip05Loader extends DnsIdentityLoader {
  override expiration = 30 * 24 * 60 * 60;
  /** Tells when more names are known. */
  readonly answered$ = new Subject<void>();
  #requests = new Map<string, Promise<Identity>>();

  /**
   * Any stranger's profile has this called for a domain of their choice. Unlike the toolkit's, it reads only so much,
   * and keeps only the name that was asked for.
   */
  override async fetchIdentity(name: string, domain: string): Promise<Identity> {
    const checked = unixNow();
    try {
      const document = await readDocument(name, domain);
      if (!isRecord(document)) throw new Error("The answer is no list of names");
      const identity = getIdentityFromJson(name, domain, normalizeIdentityJson(document), checked);
      const address = `${name}@${domain}`;
      this.identities.set(address, identity);
      this.answered$.next();
      if (identity.status === IdentityStatus.Found)
        this.cache?.save({ [address]: identity })?.catch(() => {}); // it serves this visit
      return identity;
    } catch (error) {
      return { name, domain, checked, status: IdentityStatus.Error, error: messageOf(error, "Unknown") };
    }
  }

  /** One request for all who ask at the same time. Unlike the toolkit's it is over when it's over, also in failure. */
  override requestIdentity(name: string, domain: string): Promise<Identity> {
    const address = `${name}@${domain}`;
    const known = this.identities.get(address);
    if (known) return Promise.resolve(known);
    const running = this.#requests.get(address);
    if (running) return running;
    const request = this.loadIdentity(name, domain).finally(() => this.#requests.delete(address));
    this.#requests.set(address, request);
    return request;
  }
}

/** Whom the names of web domains stand for, as their servers say or said within the last 30 days. */
export const dnsIdentityLoader = new Nip05Loader(nip05IdentityCache);

/** Done when the identities kept on the device are in the loader's memory. */
export const dnsIdentitiesPreloaded: Promise<void> = loadNip05IdentityCache().then((identities) => {
  for (const [address, identity] of identities) {
    // A name may have passed to somebody else since.
    const isOutdated = unixNow() - identity.checked > dnsIdentityLoader.expiration;
    if (!isOutdated && !dnsIdentityLoader.identities.has(address))
      dnsIdentityLoader.identities.set(address, identity);
  }
  dnsIdentityLoader.answered$.next();
});
