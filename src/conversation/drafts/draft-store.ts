import { forgetWithAccount } from "@/device/account-data";
import type { RepoCoordinate } from "@/events/coordinates";
import type { UploadTags } from "@/events/discussion/content-tags";
import { cutSecretKeys } from "@/lib/identifier-patterns";
import { isPrivateScope, isScopeAbout, scopeInCopy } from "./draft-scopes";

// What people have typed and not sent yet. It stays on this device, for the account that typed it.

export interface DraftRecord {
  readonly subject: string;
  readonly body: string;
  readonly labels: readonly string[];
  readonly uploadedTagGroups: readonly UploadTags[];
  /** Stays the same however the text goes on, in any window, until it is empty. */
  readonly textId?: string | undefined;
  /** For an answer to a comment, which may be deleted before it is sent. */
  readonly answered?: AnsweredComment | undefined;
}

interface AnsweredComment {
  readonly id: string;
  readonly author: string;
  /** The item that both are about. */
  readonly itemId: string;
}

export const EMPTY_DRAFT: DraftRecord = { subject: "", body: "", labels: [], uploadedTagGroups: [] };

interface DraftEntry {
  /** Each change makes a new one. */
  readonly draft: DraftRecord;
  /** Whether it will still be there after the page is closed. */
  readonly saved: boolean;
}

const KEY_PREFIX = "brambleport:draft:v1:";

/** The scope names the place of the composer; see `draft-scopes.ts`. */
export function draftKey(pubkey: string | undefined, scope: string): string {
  return `${KEY_PREFIX}${pubkey ?? "anonymous"}:${scope}`;
}

const scopeOf = (key: string) => key.slice(key.indexOf(":", KEY_PREFIX.length) + 1);

/** The mark of what was written in a private repository, which the device may have forgotten by the time it matters. */
const PRIVATE = "private";

/** Labels and uploads alone are nothing that anybody would miss. */
export function isBlankDraft({ subject, body }: DraftRecord): boolean {
  return subject.trim() === "" && body.trim() === "";
}

export function parseDraftRecord(raw: string | null): DraftRecord {
  try {
    const record: { [Field in keyof DraftRecord]?: unknown } = JSON.parse(raw ?? "{}");
    const { subject = "", body = "", labels = [], uploadedTagGroups = [], textId, answered } = record;
    if (typeof subject !== "string" || typeof body !== "string") return EMPTY_DRAFT;
    if (!isTextList(labels) || !isListOf(uploadedTagGroups, isUploadTags)) return EMPTY_DRAFT;
    const draft = { subject, body, labels, uploadedTagGroups };
    return {
      ...draft,
      ...(isText(textId) && { textId }),
      ...(isAnsweredComment(answered) && { answered }),
    };
  } catch {
    return EMPTY_DRAFT;
  }
}

function isAnsweredComment(value: unknown): value is AnsweredComment {
  const { id, author, itemId }: { [Field in keyof AnsweredComment]?: unknown } = value ?? {};
  return [id, author, itemId].every(isText);
}

function isListOf<Entry>(value: unknown, isEntry: (entry: unknown) => entry is Entry): value is Entry[] {
  return Array.isArray(value) && value.every(isEntry);
}

const isText = (value: unknown): value is string => typeof value === "string";
const isTextList = (value: unknown): value is string[] => isListOf(value, isText);
const isUploadTags = (value: unknown): value is UploadTags => isListOf(value, isTextList);

const entries = new Map<string, DraftEntry>();
/** The keys of all drafts that hold words; undefined when they are to be gathered again. */
let writtenKeys: ReadonlySet<string> | undefined;

const draftListeners = new Set<() => void>();
const writtenKeysListeners = new Set<() => void>();
let isListening = false;

/** Windows share their drafts: what was read here is outdated once another one writes. */
function listenToOtherWindows(): void {
  if (isListening || typeof window === "undefined") return;
  isListening = true;
  window.addEventListener("storage", ({ key, storageArea }) => {
    if (storageArea === localStorage && (key === null || key.startsWith(KEY_PREFIX))) readAgain(key);
  });
  // A page that the browser kept aside, for when its reader goes back to it, heard nothing of the others meanwhile.
  window.addEventListener("pageshow", ({ persisted }) => {
    if (persisted) readAgain(null);
  });
}

/** One draft, or all of them. What the device had no room for is nowhere else than here, and stays. */
function readAgain(changed: string | null): void {
  for (const [key, { saved }] of [...entries])
    if (saved && (changed === null || changed === key)) entries.delete(key);
  tellEverybody();
}

function tellEverybody(): void {
  writtenKeys = undefined;
  for (const listener of [...draftListeners, ...writtenKeysListeners]) listener();
}

export function readDraftEntry(key: string): DraftEntry {
  const known = entries.get(key);
  if (known) return known;
  listenToOtherWindows();
  const entry = readStored(key);
  entries.set(key, entry);
  return entry;
}

function readStored(key: string): DraftEntry {
  try {
    return { draft: withTextId(parseDraftRecord(localStorage.getItem(key))), saved: true };
  } catch {
    return { draft: EMPTY_DRAFT, saved: false };
  }
}

export function writeDraft(key: string, written: DraftRecord): void {
  const wasBlank = isBlankDraft(readDraftEntry(key).draft);
  const draft = withTextId(written);
  entries.set(key, { draft, saved: store(key, draft) });
  for (const listener of [...draftListeners]) listener();
  if (wasBlank === isBlankDraft(draft)) return;
  writtenKeys = undefined;
  for (const listener of [...writtenKeysListeners]) listener();
}

function withTextId(draft: DraftRecord): DraftRecord {
  const isBlank = isBlankDraft(draft);
  if (isBlank === (draft.textId === undefined)) return draft;
  return { ...draft, textId: isBlank ? undefined : crypto.randomUUID() };
}

function store(key: string, draft: DraftRecord): boolean {
  return keepOnDevice(key, isBlankDraft(draft) ? undefined : draft);
}

/** Keeps what stands in a form under the key of its draft, or removes it. Tells whether that worked. */
export function keepOnDevice(key: string, form: object | undefined): boolean {
  try {
    if (!form) localStorage.removeItem(key);
    else {
      const record = isPrivateScope(scopeOf(key)) ? { ...form, [PRIVATE]: true } : form;
      // A key pasted by mistake must never lie open on the device.
      const text = JSON.stringify(record, (_, value: unknown) =>
        typeof value === "string" ? cutSecretKeys(value) : value,
      );
      // Other windows hear of changes only, and one of them may be about to forget the same text.
      if (localStorage.getItem(key) === text) localStorage.removeItem(key);
      localStorage.setItem(key, text);
    }
    return true;
  } catch {
    return false;
  }
}

/** Removes what was sent, wherever it went meanwhile. A draft that has changed since, in any window, stays. */
export function clearDraft(sent: DraftRecord): void {
  if (sent === EMPTY_DRAFT) return;
  const { textId, subject, body } = sent;
  // Where another window has stored the same once more, it is another record here.
  const isSent = (draft: DraftRecord) =>
    draft === sent ||
    (textId !== undefined && draft.textId === textId && draft.subject === subject && draft.body === body);
  for (const key of new Set([...entries.keys(), ...storedKeys()]))
    if (isSent(readDraftEntry(key).draft)) writeDraft(key, EMPTY_DRAFT);
}

interface DiscardedDraft {
  /** Puts it back, before what was written there since. */
  readonly restore: () => void;
  /** Does so on the device alone: the field goes on with what it says. */
  readonly restoreOnDevice: () => void;
  /** Whether any window has changed what stands there. */
  readonly isReplaced: () => boolean;
  /** Whether another text stands there by now, and not this one, which other windows may still show. */
  readonly isOtherText: () => boolean;
  /** Takes it off the device, unless something else is written there by now. */
  readonly forget: () => void;
}

/** Empties the place. The text stays on the device until it is forgotten: a page that closes meanwhile loses nothing. */
export function discardDraft(key: string): DiscardedDraft {
  const { draft } = readDraftEntry(key);
  const emptied: DraftEntry = { draft: EMPTY_DRAFT, saved: true };
  entries.set(key, emptied);
  tellEverybody();
  const restored = () => joinDrafts(draft, readDraftEntry(key).draft);
  const isReplaced = () => entries.get(key) !== emptied;
  return {
    restore: () => writeDraft(key, restored()),
    restoreOnDevice: () => void store(key, restored()),
    isReplaced,
    isOtherText: () => isReplaced() && readDraftEntry(key).draft.textId !== draft.textId,
    forget() {
      if (entries.get(key) === emptied) writeDraft(key, EMPTY_DRAFT);
    },
  };
}

/** Nothing comes twice that both hold: two windows may have gone on with the same words. */
function joinDrafts(first: DraftRecord, second: DraftRecord): DraftRecord {
  const isSameText = first.textId === second.textId;
  const holds = (text: string, part: string) =>
    holdsWords(text, part) || (isSameText && text.startsWith(part)); // the last word was only half there
  const join = (before: string, after: string, gap: string) => {
    if (holds(after, before)) return after;
    return holds(before, after) ? before : before + gap + after;
  };
  return {
    subject: join(first.subject, second.subject, " "),
    body: join(first.body, second.body, "\n\n"),
    labels: [...new Set([...first.labels, ...second.labels])],
    uploadedTagGroups: [...first.uploadedTagGroups, ...second.uploadedTagGroups],
    textId: first.textId,
    answered: first.answered,
  };
}

function holdsWords(text: string, part: string): boolean {
  const words = (of: string) => ` ${of.trim().replace(/\s+/g, " ")} `;
  return part.trim() === "" || words(text).includes(words(part));
}

/** The text goes on in another place, after what stands there. */
export function moveDraft(from: string, to: string): void {
  const { draft, saved } = readDraftEntry(from);
  if (isBlankDraft(draft)) return;
  const { draft: before } = readDraftEntry(to);
  writeDraft(to, isBlankDraft(before) ? draft : joinDrafts(before, draft));
  // On a full device there may be no room for it in both places: then the only copy stays where it is.
  if (!saved || readDraftEntry(to).saved) writeDraft(from, EMPTY_DRAFT);
}

/**
 * What anybody on this device has begun for a repository goes on in another copy of it. The new copy is undefined where it
 * stays.
 */
export function moveDraftsOfCopies(newCopyOf: (copy: RepoCoordinate) => RepoCoordinate | undefined): void {
  for (const key of new Set([...writtenDraftKeys(), ...storedKeys()])) {
    const scope = scopeOf(key);
    const moved = scopeInCopy(scope, newCopyOf);
    if (moved === undefined || moved === scope) continue;
    const to = key.slice(0, -scope.length) + moved;
    if (writtenDraftKeys().has(key)) moveDraft(key, to);
    else moveForm(key, to);
  }
}

/** Fields of their own can't be joined: where something is begun in both places, each stays. */
function moveForm(from: string, to: string): void {
  try {
    const form = localStorage.getItem(from);
    if (form === null || localStorage.getItem(to) !== null) return;
    localStorage.setItem(to, form);
    localStorage.removeItem(from);
  } catch {
    // The device has no room for both: it stays where it is.
  }
}

/** The listener is called at every change of any draft. */
export function subscribeDrafts(listener: () => void): () => void {
  draftListeners.add(listener);
  return () => draftListeners.delete(listener);
}

/** The same set until a draft is begun or emptied. */
export function writtenDraftKeys(): ReadonlySet<string> {
  if (writtenKeys) return writtenKeys;
  listenToOtherWindows();
  const keys = [...entries.keys(), ...storedKeys()];
  writtenKeys = new Set(keys.filter((key) => !isBlankDraft(readDraftEntry(key).draft)));
  return writtenKeys;
}

/**
 * The places where somebody has begun to write about an item, its lines and its comments, or for a repository: the subject
 * is the item's id, or the coordinate.
 */
export function draftScopesAbout(pubkey: string | undefined, subject: string): string[] {
  return [...writtenDraftKeys()]
    .filter((key) => key.startsWith(draftKey(pubkey, "")))
    .filter(
      (key) => isScopeAbout(scopeOf(key), subject) || readDraftEntry(key).draft.answered?.itemId === subject,
    )
    .map(scopeOf);
}

function storedKeys(): string[] {
  try {
    return Object.keys(localStorage).filter((key) => key.startsWith(KEY_PREFIX));
  } catch {
    return [];
  }
}

/** The listener is called only when a draft is begun or emptied, so that whole threads may listen. */
export function subscribeWrittenDraftKeys(listener: () => void): () => void {
  writtenKeysListeners.add(listener);
  return () => writtenKeysListeners.delete(listener);
}

function privateDraftKeys(pubkey: string): string[] {
  return storedKeys().filter(
    (key) => key.startsWith(draftKey(pubkey, "")) && localStorage.getItem(key)?.includes(`"${PRIVATE}":true`),
  );
}

/** How each text begins that goes when this person logs out; empty for forms without one. */
export function privateDraftTitles(pubkey: string): string[] {
  return privateDraftKeys(pubkey).map((key) => {
    const { subject, body } = parseDraftRecord(localStorage.getItem(key));
    return (subject.trim() || body.trim()).split("\n", 1).join();
  });
}

// Nothing of a private repository stays behind on the device of somebody who has logged out.
forgetWithAccount((pubkey) => {
  for (const key of privateDraftKeys(pubkey)) {
    localStorage.removeItem(key);
    entries.delete(key);
  }
  tellEverybody();
});
