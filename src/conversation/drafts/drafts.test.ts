// @vitest-environment jsdom
import { act, renderHook } from "@testing-library/react";
import { PrivateKeyAccount } from "applesauce-accounts/accounts";
import { nsecEncode } from "nostr-tools/nip19";
import { encrypt } from "nostr-tools/nip49";
import { isValidElement } from "react";
import { firstValueFrom, Subject } from "rxjs";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import { accounts } from "@/identity/accounts/accounts";
import { containsSecretKey } from "@/lib/identifier-patterns";
import { useToast } from "@/ui/feedback/toast-store";
import { sendOnce } from "../composer/texts-on-their-way";
import { inlineDraftKey, inlineDraftPrefix, parseInlineDraftKey } from "./draft-scopes";
import {
  discardDraft,
  draftKey,
  EMPTY_DRAFT,
  moveDraft,
  parseDraftRecord,
  readDraftEntry,
  writeDraft,
} from "./draft-store";
import { useDraft, useDraftScopes, useHasAnyDraft, useTextsTakenAlong } from "./use-draft";

// The hook in use-draft.ts listens to the active account only after accountsRestored resolves.
// With this promise already settled that takes a few microtasks, and no saved accounts are loaded.
vi.mock("@/identity/accounts/saved-accounts", () => ({ accountsRestored: Promise.resolve() }));

const scope = "comment:1";
const [ada, ben] = [PrivateKeyAccount.generateNew(), PrivateKeyAccount.generateNew()];
/**
 * Spelled out instead of built with draftKey, so a change to the form of the stored keys makes
 * these tests fail. Texts already on a device lie under this form and would no longer be found.
 */
const keyOf = (account: typeof ada) => `brambleport:draft:v1:${account.pubkey}:${scope}`;
/**
 * A missing entry also gives "", so this can't tell a removed entry from a blank one. Where that
 * matters, the tests ask getItem for null.
 */
const storedBody = (key: string) => parseDraftRecord(localStorage.getItem(key)).body;
/**
 * Returns the holder, not its content: `current` is the latest picture, while a function taken out
 * of it stays the one of the picture it came from. The tests on sending rely on both.
 */
const open = (place = scope) => renderHook(() => useDraft(place)).result;
const write = (composer: ReturnType<typeof open>, text: string) =>
  act(() => composer.current.update("body", text));

/** As the browser tells a window of what another one did. */
function inAnotherWindow(key: string | null, value?: string) {
  // A browser reports clear() with a null key. A window gets no storage event for its own changes,
  // so the event has to be sent by hand below.
  if (key === null) localStorage.clear();
  else if (value === undefined) localStorage.removeItem(key);
  else localStorage.setItem(key, value);
  act(() => {
    window.dispatchEvent(new StorageEvent("storage", { key, storageArea: localStorage }));
  });
}

beforeEach(() => {
  accounts.addAccount(ada);
  accounts.addAccount(ben);
  accounts.setActive(ada);
  // Clearing localStorage alone would not do: the store also holds texts in memory and outlives a
  // single test. The event with the null key makes it drop those as well.
  inAnotherWindow(null);
});
afterEach(() => accounts.clearActive());

it("each word lies on the device at once, for the account that wrote it", () => {
  const composer = open();
  write(composer, "Half a sen");
  expect(storedBody(keyOf(ada))).toBe("Half a sen");
  act(() => accounts.setActive(ben));
  expect(composer.current.draft).toEqual(EMPTY_DRAFT);
  act(() => accounts.clearActive());
  expect(composer.current.draft).toEqual(EMPTY_DRAFT);
  act(() => accounts.setActive(ada));
  expect(composer.current.draft.body).toBe("Half a sen");

  // A body of spaces counts as blank even with a label beside it: the stored entry goes and
  // hasDraft turns false, but the label stays in memory for the open field.
  write(composer, " ");
  act(() => composer.current.update("labels", ["garden"]));
  expect(localStorage.getItem(keyOf(ada))).toBeNull();
  expect(composer.current).toMatchObject({ hasDraft: false, draft: { labels: ["garden"] } });
});

it("an answer names its comment from the first letter on, and no other window writes into it for that", () => {
  const comment = sampleEvent({ kind: 1111 });
  const composer = renderHook(() => useDraft(scope, comment, "item")).result;
  write(composer, "w");
  const answered = { id: comment.id, author: comment.pubkey, itemId: "item" };
  expect(parseDraftRecord(localStorage.getItem(keyOf(ada))).answered).toEqual(answered);

  // A record that names no comment, while this field has one to name. The field must show the text
  // and leave the stored string as it is, since `answered` is only filled in by update, not on
  // reading.
  const unnamed = JSON.stringify({ body: "wo" });
  inAnotherWindow(keyOf(ada), unnamed);
  expect(composer.current.draft.body).toBe("wo");
  expect(localStorage.getItem(keyOf(ada))).toBe(unnamed);
});

it("sending removes the text that was sent and nothing else", () => {
  const composer = open();
  write(composer, "First");
  // `clear` is bound to the record of this picture, so after the other window has added to the
  // text it still means "First" and must leave the longer one alone.
  const { clear: clearFirst } = composer.current;
  inAnotherWindow(keyOf(ada), JSON.stringify({ body: "First, and more" }));
  expect(composer.current.draft.body).toBe("First, and more");
  act(clearFirst);
  expect(storedBody(keyOf(ada))).toBe("First, and more");

  // Taken while Ada is active and called while Ben is. It carries Ada's record rather than the
  // current key, so her text goes and Ben's stays.
  const { clear } = composer.current;
  act(() => accounts.setActive(ben));
  write(composer, "Ben's");
  act(clear);
  expect([storedBody(keyOf(ada)), storedBody(keyOf(ben))]).toEqual(["", "Ben's"]);

  const { clear: clearBens } = composer.current;
  // The event brings the same text again. A `clear` taken before it must still work, or a text
  // that was sent would stay behind as a draft.
  inAnotherWindow(keyOf(ben), localStorage.getItem(keyOf(ben)) ?? ""); // where somebody signed in at the same time
  act(clearBens);
  expect(storedBody(keyOf(ben))).toBe("");
});

const nsec = nsecEncode(ada.signer.key);
// The first sample is too short and too mixed in case to decode as a key, and is still cut out.
// The others are a whole key, in capitals, broken over three lines, encrypted and wrapped after
// every 76 characters, and a wallet link with its secret. The 1 given to encrypt keeps the key
// derivation cheap.
it.each([
  "nsec1qqqqBqqqq",
  nsec,
  nsec.toUpperCase(),
  `${nsec.slice(0, 5)}\n${nsec.slice(5, 40)}\n${nsec.slice(40)}`,
  encrypt(ada.signer.key, "a password", 1).replace(/.{76}/g, "$&\n"),
  `nostr+walletconnect://${ada.pubkey}?relay=wss%3A%2F%2Fr.example&secret=${ben.pubkey}`,
])(
  "a secret key is never written to the device, however it stands there (%s); the words around it are",
  (key) => {
    const composer = open();
    const text = `My key is\n${key}, is it not?`;
    write(composer, text);
    // The field keeps the whole text in memory, and `saved` is true although the stored copy lacks
    // the key.
    expect(composer.current).toMatchObject({ draft: { body: text }, saved: true });
    expect(storedBody(keyOf(ada))).toBe("My key is\n, is it not?");
    expect(containsSecretKey(text)).toBe(true);
  },
);

it("a discarded text lies on the device until nobody can want it back", () => {
  const composer = open();
  const answered = { id: "deleted meanwhile", author: ben.pubkey, itemId: "item" };
  act(() => composer.current.update("answered", answered));
  write(composer, "One");
  act(() => {
    const { restore, forget } = discardDraft(keyOf(ada));
    // Between discarding and forgetting, the draft reads as empty while its text is still stored,
    // so a page closed in that time loses nothing.
    expect([readDraftEntry(keyOf(ada)).draft.body, storedBody(keyOf(ada))]).toEqual(["", "One"]);
    restore();
    // Once restored, the text is a draft again, and a late `forget` must not remove it.
    forget();
  });
  expect([composer.current.draft.body, storedBody(keyOf(ada))]).toEqual(["One", "One"]);
  expect(composer.current.draft.answered).toEqual(answered);
  const { restore, forget } = discardDraft(keyOf(ada));
  write(composer, "Two");
  // Only "One" is given up here; "Two", written since under the same key, stays. `restore` still
  // works after that and puts the older text first, with an empty line between them.
  act(forget);
  expect(storedBody(keyOf(ada))).toBe("Two");
  act(restore);
  expect(composer.current.draft.body).toBe("One\n\nTwo");
  act(() => discardDraft(keyOf(ada)).forget());
  expect(localStorage.getItem(keyOf(ada))).toBeNull();
});

it("a discarded text comes back with what another window added to it, once, also where no field shows it", () => {
  const closed = draftKey(ada.pubkey, "comment:closed");
  writeDraft(closed, { ...EMPTY_DRAFT, body: "Half a sen" });
  const stored = localStorage.getItem(closed) ?? "";
  const { restore } = discardDraft(closed);
  inAnotherWindow(closed, stored.replace("Half a sen", "Half a sentence"));
  // The longer text already contains the discarded one, so the result is "Half a sentence" and not
  // both, one below the other.
  restore();
  expect(storedBody(closed)).toBe("Half a sentence");
});

it("no window forgets a text that it discarded once another one has brought the same back there", async () => {
  // Resetting the modules makes the import below run the store a second time, with a memory of its
  // own. Both copies share localStorage and the window's events, much as two windows do.
  vi.resetModules();
  const otherWindow = await import("./draft-store");
  const { setItem } = Storage.prototype;
  // A plain function, because the real setItem needs the Storage object as `this`.
  vi.spyOn(Storage.prototype, "setItem").mockImplementation(function (this: Storage, key, value) {
    const isChange = this.getItem(key) !== value;
    setItem.call(this, key, value);
    // Browsers tell of nothing else.
    if (isChange) window.dispatchEvent(new StorageEvent("storage", { key, storageArea: localStorage }));
  });
  const signedOut = draftKey(undefined, scope);
  writeDraft(signedOut, { ...EMPTY_DRAFT, body: "One" });
  const { restore } = discardDraft(signedOut);
  otherWindow.moveDraft(signedOut, keyOf(ada));
  discardDraft(keyOf(ada));
  const { forget } = otherWindow.discardDraft(keyOf(ada));
  restore();
  moveDraft(signedOut, keyOf(ada));
  // What lies there now reads the same as what the other window discarded, so equal words alone
  // must not be reason enough to remove it.
  forget();
  expect(storedBody(keyOf(ada))).toBe("One");
});

// A text is dropped only if the other contains it as whole words, with differences in spacing
// ignored. "No" is not found in "Not sure", nor "ok" in "look", so those pairs are joined, the
// text already there first. "Oil it" is found in "Oil  it", and the fuller text stays as it was
// typed.
it.each([
  ["Oil it", "Or not", "Oil it\n\nOr not"],
  ["No", "Not sure", "No\n\nNot sure"],
  ["Oil it", "First:\nOil  it", "First:\nOil  it"],
  ["We look", "ok", "We look\n\nok"],
])("%o and %o become one text, in which nothing comes twice", (before, moved, joined) => {
  const elsewhere = draftKey(ada.pubkey, "comment:2");
  writeDraft(keyOf(ada), { ...EMPTY_DRAFT, body: before });
  writeDraft(elsewhere, { ...EMPTY_DRAFT, body: moved });
  moveDraft(elsewhere, keyOf(ada));
  expect([storedBody(keyOf(ada)), storedBody(elsewhere)]).toEqual([joined, ""]);
});

it("whoever signs in takes along what they began on the open page, also where no field shows it now", async () => {
  const place = inlineDraftKey("item", "item", { filePath: "closed.ts", line: "3" });
  const answered = { id: "comment", author: ben.pubkey, itemId: "item" };
  accounts.clearActive();
  writeDraft(draftKey(undefined, place), { ...EMPTY_DRAFT, body: "On a line" });
  // Its scope doesn't name the item; `answered.itemId` does, and that is how it is found.
  // "comment:other" below has no such link and stays behind.
  writeDraft(draftKey(undefined, scope), { ...EMPTY_DRAFT, body: "An answer", answered });
  writeDraft(draftKey(undefined, "comment:other"), { ...EMPTY_DRAFT, body: "Elsewhere" });
  // Waiting here lets the hook subscribe before the sign-in. It compares each account with the one
  // before, so if Ada were the first it saw, there would be no pair and nothing would be moved.
  await act(async () => void renderHook(() => useTextsTakenAlong("item")));
  act(() => accounts.setActive(ada));
  const bodies = [place, scope, "comment:other"].map((each) => storedBody(draftKey(ada.pubkey, each)));
  expect(bodies).toEqual(["On a line", "An answer", ""]);
});

function pressUndo() {
  const undo = renderHook(useToast).result.current?.action?.controls;
  // The button is pressed through its props, without drawing the toast. Throwing makes a missing
  // offer fail here and not at a later expectation.
  if (!isValidElement<{ onClick: () => void }>(undo)) throw new Error("Nothing is offered");
  act(() => undo.props.onClick());
}

it("what somebody discarded before they signed in comes back where they write now", async () => {
  accounts.clearActive();
  const composer = open();
  write(composer, "An hour's work");
  act(() => composer.current.discard());
  // The text was discarded under the key without an account, but from here on the composer reads
  // Ada's key. Undo has to bring it back there to be seen.
  await act(async () => accounts.setActive(ada));
  pressUndo();
  expect(composer.current.draft.body).toBe("An hour's work");
});

it.each(["takes", "refuses"])(
  "what is wanted back while the next text is sent waits on the device until the signer %s that",
  async (answer) => {
    const composer = open();
    write(composer, "One");
    act(() => composer.current.discard());
    write(composer, "Two");
    const { clear } = composer.current;
    const signer = new Subject<void>();
    // The sending stays open until the subject emits, which leaves time to press undo in the
    // middle of it.
    const sending = sendOnce(keyOf(ada), () => firstValueFrom(signer));
    pressUndo();
    // The field goes on showing just what is being sent, while the device already holds both
    // texts.
    expect([composer.current.draft.body, storedBody(keyOf(ada))]).toEqual(["Two", "One\n\nTwo"]);
    // A refusal is played by leaving out `clear`. When it is called, it takes "Two" out of
    // "One\n\nTwo" and leaves "One".
    if (answer === "takes") act(clear);
    signer.next();
    await act(() => sending);
    const expected = answer === "takes" ? "One" : "One\n\nTwo";
    expect([composer.current.draft.body, storedBody(keyOf(ada))]).toEqual([expected, expected]);
  },
);

it("a page that comes back after its reader went elsewhere doesn't write over what was written meanwhile", () => {
  const composer = open();
  write(composer, "Before");
  // Written without an event, since a page resting in the browser's back/forward cache hears of no
  // changes. `persisted` below marks its return from there, and the store has to read the device
  // again.
  localStorage.setItem(keyOf(ada), JSON.stringify({ body: "Before, and after" }));
  act(() => {
    window.dispatchEvent(new PageTransitionEvent("pageshow", { persisted: true }));
  });
  expect(composer.current.draft.body).toBe("Before, and after");
});

it("typing goes on without storage, and a stored text stays where it is while there is no room for another", () => {
  localStorage.setItem(draftKey(undefined, scope), JSON.stringify({ body: "Saved" }));
  vi.spyOn(Storage.prototype, "setItem").mockImplementation(() => {
    throw new Error("full");
  });
  // The copy can't be written, so the original must not be removed, or the text would be lost.
  moveDraft(draftKey(undefined, scope), keyOf(ada));
  expect(storedBody(draftKey(undefined, scope))).toBe("Saved");
  const composer = open();
  write(composer, "Still here");
  expect(composer.current).toMatchObject({ draft: { body: "Still here" }, saved: false, hasDraft: true });
  // A second field in the same place shows the text too: it is held by the store, not by the
  // composer that wrote it.
  expect(open().current.draft.body).toBe("Still here");
  // The entry is gone from the device, but what is in memory was never saved, so it takes
  // precedence over anything stored.
  inAnotherWindow(keyOf(ada)); // which sends an older text
  expect(composer.current.draft.body).toBe("Still here");
});

it("screens know where there are drafts, and are drawn anew only when one begins or ends", () => {
  const prefix = inlineDraftPrefix("root", "parent");
  const place = inlineDraftKey("root", "parent", { filePath: "a.ts", line: "3-5", lineSide: "del" });
  let pictures = 0;
  const list = renderHook(() => {
    pictures += 1;
    return { scopes: useDraftScopes(prefix), any: useHasAnyDraft(["comment:2", place]) };
  }).result;
  expect(list.current).toEqual({ scopes: [], any: false });
  const composer = open(place);
  for (const text of ["W", "Wh", "Why"]) write(composer, text);
  expect(list.current).toEqual({ scopes: [place], any: true });
  // One picture at the start and one for "W". "Wh" and "Why" leave the set of written keys as it
  // was, and the hooks compare a JSON string and a boolean, which stay equal.
  expect(pictures).toBe(2);
  expect(parseInlineDraftKey(list.current.scopes[0] ?? "")).toEqual({
    filePath: "a.ts",
    line: "3-5",
    lineSide: "del",
  });
  inAnotherWindow(null);
  expect(list.current).toEqual({ scopes: [], any: false });
});

// One field of the wrong type voids the whole record: the "x" beside the bad labels is not kept
// either.
it.each(["{", "null", '{"body":1}', '{"body":"x","labels":3}', '{"uploadedTagGroups":[["url"]]}'])(
  "what is stored as %s is no draft",
  (raw) => expect(parseDraftRecord(raw)).toEqual(EMPTY_DRAFT),
);

// Unusable text gives undefined and doesn't throw, even where it is broken JSON.
it.each(['["a.ts","","1","add"]', '["a.ts","",1,""]', '["a.ts"]', "["])("%s is no place in code", (text) =>
  expect(parseInlineDraftKey(`inline:root:parent:${text}`)).toBeUndefined(),
);
