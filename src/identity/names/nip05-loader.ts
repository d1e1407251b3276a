import type { Identity } from "applesauce-loaders/helpers/dns-identity";
import { DnsIdentityLoader } from "applesauce-loaders/loaders/dns-identity-loader";
import { loadNip05IdentityCache, nip05IdentityCache } from "@/device/nip05-identity-cache";
import { unixNow } from "@/lib/newest-first";

class Nip05Loader extends DnsIdentityLoader {
  override expiration = 30 * 24 * 60 * 60;
  #requests = new Map<string, Promise<Identity>>();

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
});
