import type { NostrEvent } from "applesauce-core/helpers/event";
import type { ISigner } from "applesauce-signers";
import { forgetWithAccount } from "@/device/account-data";
import { secretStorage } from "@/device/secret-storage";
import { PRIVATE_GIT_RELAY_LIST_KIND } from "@/events/event-kinds";
import {
  isValidPrivateGitRelayListEvent,
  normalizePrivateRelayUrls,
  PrivateGitRelayListDecodeError,
  parsePrivateGitRelayListPlaintext,
  privateGitRelayListPlaintext,
} from "@/events/lists/private-git-relay-list";
import { accounts } from "@/identity/accounts/accounts";
import { unixNow } from "@/lib/newest-first";
import { sameStringList } from "@/lib/sets";

/** The list as it was last decrypted on this device, so that the signer isn't asked for it at every visit. */
interface CachedPrivateGitRelayList {
  eventId: string;
  relayUrls: string[];
}

function privateGitRelayListStorageKey(pubkey: string): string {
  return `private_git_relay_list:${pubkey}`;
}

/** Nothing when there is no copy, or none that can be read: the list is decrypted again then. */
async function readCachedPrivateGitRelayList(pubkey: string): Promise<CachedPrivateGitRelayList | undefined> {
  try {
    const copy: unknown = JSON.parse((await secretStorage.read(privateGitRelayListStorageKey(pubkey))) ?? "");
    if (typeof copy !== "object" || copy === null || !("eventId" in copy) || !("relayUrls" in copy)) return;
    const { eventId, relayUrls } = copy;
    if (typeof eventId !== "string" || !Array.isArray(relayUrls)) return;
    return { eventId, relayUrls: normalizePrivateRelayUrls(relayUrls) };
  } catch {
    return undefined;
  }
}

async function writeCachedPrivateGitRelayList(
  pubkey: string,
  copy: CachedPrivateGitRelayList,
): Promise<void> {
  // A signer may answer long after its account was logged out, and nothing private may stay behind then.
  if (accounts.active?.pubkey !== pubkey) return;
  await secretStorage.write(privateGitRelayListStorageKey(pubkey), JSON.stringify(copy)).catch(() => {});
}

forgetWithAccount((pubkey) => secretStorage.remove(privateGitRelayListStorageKey(pubkey)).catch(() => {}));

/** Fails with a PrivateGitRelayListDecodeError. */
export async function decodePrivateGitRelayList(
  event: NostrEvent,
  pubkey: string,
  signer: Pick<ISigner, "nip44">,
): Promise<string[]> {
  if (!isValidPrivateGitRelayListEvent(event, pubkey)) {
    throw new PrivateGitRelayListDecodeError(
      "invalid",
      "Private Git relay list has an invalid public envelope",
    );
  }
  const copy = await readCachedPrivateGitRelayList(pubkey);
  if (copy?.eventId === event.id) return copy.relayUrls;

  if (!signer.nip44) {
    throw new PrivateGitRelayListDecodeError("signer", "This signer does not support NIP-44 decryption");
  }
  let plaintext: string;
  try {
    plaintext = await signer.nip44.decrypt(pubkey, event.content);
  } catch (cause) {
    throw new PrivateGitRelayListDecodeError("signer", "Failed to decrypt the private Git relay list", {
      cause,
    });
  }
  const relayUrls = parsePrivateGitRelayListPlaintext(plaintext);
  await writeCachedPrivateGitRelayList(pubkey, { eventId: event.id, relayUrls });
  return relayUrls;
}

/** The next version of the list, ready to be published; `previous` is the time of the current one, or 0. */
export async function signPrivateGitRelayList(
  pubkey: string,
  signer: Pick<ISigner, "nip44" | "signEvent">,
  relayUrls: readonly string[],
  previous: number,
): Promise<NostrEvent> {
  if (!signer.nip44) {
    throw new Error("Private repository discovery requires a signer that supports NIP-44");
  }
  const list = normalizePrivateRelayUrls(relayUrls);
  const template = {
    kind: PRIVATE_GIT_RELAY_LIST_KIND,
    content: await signer.nip44.encrypt(pubkey, privateGitRelayListPlaintext(list)),
    tags: [],
    created_at: Math.max(unixNow(), previous + 1),
  };
  const signed = await signer.signEvent(template);
  const isAsAsked =
    isValidPrivateGitRelayListEvent(signed, pubkey) &&
    signed.content === template.content &&
    signed.created_at === template.created_at;
  if (!isAsAsked) throw new Error("The signer changed the private Git relay list envelope");
  if (!sameStringList(await decodePrivateGitRelayList(signed, pubkey, signer), list)) {
    throw new Error("The signer returned an unreadable private Git relay list");
  }
  return signed;
}
