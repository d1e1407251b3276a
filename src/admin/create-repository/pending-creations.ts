/*
 * Keeps unfinished public creations in `localStorage`, so that a push can go on with the same
 * signed events and packfile. Saving, finding and removing each read the whole list afresh, and
 * each record passes `parsePendingRepositoryCreation` before it is used. A record is known by
 * pubkey and identifier together. Records that fail the checks are skipped on reading and vanish
 * from storage with the next write.
 */
import { type NostrEvent, verifyEvent } from "nostr-tools/pure";
import { REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import { getRepoCloneUrls, getRepoRelays } from "@/events/repository/announcement";
import { getStateHeadCommit } from "@/events/repository/state-event";
import { tagValue } from "@/events/tag-values";
import { normalizeRelayUrlList } from "@/lib/relay-url";
import { sameStringSet } from "@/lib/sets";

/** A public repository on its way: with the signed events and the commit at hand, a reload loses nothing. */
export interface PendingRepositoryCreation {
  readonly pubkey: string;
  readonly identifier: string;
  readonly commitHash: string;
  readonly cloneUrls: readonly string[];
  readonly relayUrls: readonly string[];
  readonly packfile: Uint8Array<ArrayBuffer>;
  readonly announcement: NostrEvent;
  readonly state: NostrEvent;
  /** In milliseconds since the epoch. */
  readonly createdAt: number;
}

const STORAGE_KEY = "brambleport:public-repository-creation:v1";
const MAX_RECORDS = 10;
/**
 * Seven days, or 604,800,000 ms; a record of exactly that age is already too old.
 */
const MAX_AGE_MS = 7 * 24 * 60 * 60 * 1000;

const isText = (value: unknown): value is string => typeof value === "string";
const isTextList = (value: unknown): value is string[] => Array.isArray(value) && value.every(isText);

/**
 * Checks the types of the fields only; whether the signature holds is tested later by
 * `verifyEvent`.
 */
function isEventShaped(value: unknown): value is NostrEvent {
  if (typeof value !== "object" || value === null) return false;
  const { id, pubkey, content, sig, created_at, kind, tags } = value as Partial<NostrEvent>;
  return (
    [id, pubkey, content, sig].every(isText) &&
    typeof created_at === "number" &&
    typeof kind === "number" &&
    Array.isArray(tags) &&
    tags.every(isTextList)
  );
}

/**
 * Invalid base64 makes `atob` throw, which gives undefined just as an empty packfile does.
 */
function decodePackfile(text: string): Uint8Array<ArrayBuffer> | undefined {
  try {
    const bytes = Uint8Array.from(atob(text), (letter) => letter.charCodeAt(0));
    return bytes.length > 0 ? bytes : undefined;
  } catch {
    return undefined;
  }
}

/**
 * JSON has no type for bytes. Each byte becomes one character from 0 to 255, the range that `btoa`
 * accepts.
 */
function encodePackfile(bytes: Uint8Array): string {
  return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(""));
}

/** Reads a stored record. What doesn't fit together, or isn't signed, is none. */
function parsePendingRepositoryCreation(
  value: unknown,
  now = Date.now(),
): PendingRepositoryCreation | undefined {
  if (typeof value !== "object" || value === null) return undefined;
  const fields = new Map<string, unknown>(Object.entries(value));
  const [pubkey, identifier, commitHash, packfileBase64] = [
    "pubkey",
    "identifier",
    "commitHash",
    "packfileBase64",
  ].map((name) => fields.get(name));
  const [cloneUrls, relayUrls] = [fields.get("cloneUrls"), fields.get("relayUrls")];
  const [announcement, state, createdAt] = ["announcement", "state", "createdAt"].map((name) =>
    fields.get(name),
  );
  if (!isText(pubkey) || !isText(identifier) || !isText(commitHash) || !isText(packfileBase64))
    return undefined;
  if (!isTextList(cloneUrls) || !isTextList(relayUrls)) return undefined;
  if (!isEventShaped(announcement) || !isEventShaped(state)) return undefined;
  if (typeof createdAt !== "number" || now - createdAt >= MAX_AGE_MS) return undefined;
  const packfile = decodePackfile(packfileBase64);
  const relays = normalizeRelayUrlList(relayUrls);
  // The loose fields must agree with what the events say: same author, identifier, head commit,
  // clone URLs and relays. The signatures come last, so they are computed only for a record that
  // passes the rest.
  const fits =
    packfile !== undefined &&
    announcement.kind === REPO_ANNOUNCEMENT_KIND &&
    state.kind === REPO_STATE_KIND &&
    [announcement, state].every((event) => event.pubkey === pubkey && tagValue(event, "d") === identifier) &&
    getStateHeadCommit(state) === commitHash &&
    sameStringSet(getRepoCloneUrls(announcement), cloneUrls) &&
    sameStringSet(getRepoRelays(announcement), relays) &&
    verifyEvent(announcement) &&
    verifyEvent(state);
  if (!fits) return undefined;
  return {
    pubkey,
    identifier,
    commitHash,
    cloneUrls,
    relayUrls: relays,
    packfile,
    announcement,
    state,
    createdAt,
  };
}

function loadPendingRepositoryCreations(): PendingRepositoryCreation[] {
  let text: string | null;
  try {
    text = localStorage.getItem(STORAGE_KEY);
  } catch {
    return []; // storage is blocked
  }
  if (text === null) return [];
  let stored: unknown;
  try {
    stored = JSON.parse(text);
  } catch {
    // Text that isn't JSON can't be recovered, so it is deleted. `stored` stays undefined and the
    // result is an empty list.
    localStorage.removeItem(STORAGE_KEY);
  }
  return Array.isArray(stored) ? stored.flatMap((value) => parsePendingRepositoryCreation(value) ?? []) : [];
}

function storePendingRepositoryCreations(creations: readonly PendingRepositoryCreation[]): void {
  // Saving puts the newest creation first, so an eleventh record pushes out the one at the end.
  const records = creations
    .slice(0, MAX_RECORDS)
    .map(({ packfile, ...rest }) => ({ ...rest, packfileBase64: encodePackfile(packfile) }));
  try {
    if (records.length === 0) localStorage.removeItem(STORAGE_KEY);
    else localStorage.setItem(STORAGE_KEY, JSON.stringify(records));
  } catch {
    // The creation goes on for as long as the page is open.
  }
}

const isOf = (pubkey: string, identifier: string) => (creation: PendingRepositoryCreation) =>
  creation.pubkey === pubkey && creation.identifier === identifier;

export function findPendingRepositoryCreation(
  pubkey: string,
  identifier: string,
): PendingRepositoryCreation | undefined {
  return loadPendingRepositoryCreations().find(isOf(pubkey, identifier));
}

export function savePendingRepositoryCreation(creation: PendingRepositoryCreation): void {
  const isSame = isOf(creation.pubkey, creation.identifier);
  // An earlier record of the same repository is replaced, not kept beside the new one.
  const others = loadPendingRepositoryCreations().filter((other) => !isSame(other));
  storePendingRepositoryCreations([creation, ...others]);
}

/** Forgets a creation that is done; a newer one of the same repository stays. */
export function removePendingRepositoryCreation({
  pubkey,
  identifier,
  state,
}: PendingRepositoryCreation): void {
  const isSame = isOf(pubkey, identifier);
  const stored = loadPendingRepositoryCreations();
  // The state event's id tells two attempts at one repository apart: if the stored record has been
  // replaced by one with another state event, it is kept.
  const kept = stored.filter((other) => !isSame(other) || other.state.id !== state.id);
  // Nothing is written when nothing was dropped.
  if (kept.length < stored.length) storePendingRepositoryCreations(kept);
}
