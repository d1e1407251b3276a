/*
 * Tests of the signer wrapper on a fake clock, with a signer that answers only when told to.
 * Toasts are recorded instead of drawn, so a test moves time forward, answers or signals a return
 * to the app, and then reads which titles are still up. The recorded toasts and the resume signal
 * are shared by all tests and renewed before each one.
 */
import { ExtensionAccount } from "applesauce-accounts/accounts/extension-account";
import { ExtensionSigner, type ISigner } from "applesauce-signers";
import { Subject } from "rxjs";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { AppResume } from "@/nostr/subscriptions/app-resume-signal";
import type { ToastFields } from "@/ui/feedback/toast-store";
import { person } from "../../../world/people";
import { attachSignerNudges, endSignerRequests, wrapSignerWithNudges } from "./signer-prompts";

/**
 * Hoisted, because vitest moves the vi.mock calls above the imports, and their factories use these
 * two objects.
 */
const { resumes, shown } = vi.hoisted(() => ({
  resumes: { current: undefined as Subject<AppResume> | undefined },
  shown: [] as { fields: ToastFields; dismissed: boolean }[],
}));
// Reads current at each call, so the wrapper gets the Subject that beforeEach made for the running
// test.
vi.mock("@/nostr/subscriptions/app-resume-signal", () => ({ appResumes: () => resumes.current }));
vi.mock("@/ui/feedback/use-recovery-toast", () => ({ openDialogElement: () => undefined }));
// Dismissed toasts are marked and stay in the list, and durations are ignored: a toast counts as
// visible until something dismisses it.
vi.mock("@/ui/feedback/toast-store", () => ({
  toast: (fields: ToastFields) => {
    const toast = { fields, dismissed: false };
    shown.push(toast);
    return { dismiss: () => Object.assign(toast, { dismissed: true }) };
  },
}));

const titles = () => shown.filter(({ dismissed }) => !dismissed).map(({ fields }) => fields.title);
/**
 * The async variant also lets promise callbacks run between timers, which the wrapper's awaits
 * depend on.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

/** A signer whose answers wait until the test gives them. */
function slowSigner() {
  // Oldest first: answer() settles the earliest request still open, and does nothing when there is
  // none.
  const answers: ((text: string) => void)[] = [];
  const request = vi.fn(() => new Promise<string>((resolve) => answers.push(resolve)));
  const signEvent = vi.fn(async (event: object) => {
    await request();
    return event;
  });
  // Every operation goes through the one request mock, so its call count covers them all.
  const cipher = { encrypt: request, decrypt: request };
  const signer = { getPublicKey: request, signEvent, nip44: cipher } as unknown as ISigner;
  return { signer, request, answer: () => answers.shift()?.("answer") };
}

const event = (kind: number) => ({ kind, content: "", tags: [], created_at: 1 });

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "info").mockImplementation(() => {});
  resumes.current = new Subject();
  // Emptied in place, since the toast mock holds on to this same array.
  shown.length = 0;
});
afterEach(() => void vi.useRealTimers());

test("a quick approval shows nothing", async () => {
  const { signer, answer } = slowSigner();
  const signing = wrapSignerWithNudges(signer).signEvent(event(1));
  await pass(3_900);
  answer();
  await signing;
  // Goes past both the 4 s prompt and the 45 s time-out, to show that an answer clears both
  // timers.
  await pass(60_000);
  expect(shown).toEqual([]);
});

test("a slow one is asked for by name, then thanked", async () => {
  const { signer, answer } = slowSigner();
  const signing = wrapSignerWithNudges(signer).signEvent(event(3));
  await pass(4_000);
  expect(titles()).toEqual(["Approve contact list update"]);
  answer();
  await signing;
  expect(titles()).toEqual(["Signing approved"]);
});

test("a remote signer out of reach is told apart from one that waits for its owner", async () => {
  void wrapSignerWithNudges(slowSigner().signer, () => false).signEvent(event(3));
  await pass(4_000);
  expect(titles()).toEqual(["Signer relay unreachable"]);
});

test("no answer for 45 s is a failure, and the prompt goes", async () => {
  // The expectation is attached before time moves on, so the rejection already has a handler when
  // it comes.
  const outcome = expect(wrapSignerWithNudges(slowSigner().signer).signEvent(event(1))).rejects.toThrow(
    "Signer timed out",
  );
  await pass(45_000);
  await outcome;
  expect(titles()).toEqual([]);
});

test("logging out ends the question, and whoever waited for the answer hears of it", async () => {
  const { signer, request } = slowSigner();
  const account = new ExtensionAccount(person("ada").pubkey, new ExtensionSigner());
  // The account keeps its type "extension", which decides that it gets prompts; only its signer is
  // swapped for the slow one.
  attachSignerNudges(Object.assign(account, { signer }));
  const waiting = [1, 2].map((kind) => expect(account.signEvent(event(kind))).rejects.toThrow("logged out"));
  await pass(5_000);
  endSignerRequests(account);
  await Promise.all(waiting);
  // The account queues its requests, so the second starts only after the first has ended. By then
  // the signal is aborted, and the wrapper rejects without asking the signer.
  expect(request).toHaveBeenCalledOnce();
  expect(titles()).toEqual([]);
});

/** Asks, and comes back to the app more often than it asks again. */
async function askWhileLookingElsewhere() {
  const slow = slowSigner();
  const signing = wrapSignerWithNudges(slow.signer).signEvent(event(1));
  signing.catch(() => {}); // each test looks at it later
  // Returns at 5 s and 10 s each bring a new request. The third is the last, so the returns at 15
  // s and 20 s add none.
  for (const asked of [1, 2, 3, 3]) {
    await pass(5_000);
    expect(slow.request).toHaveBeenCalledTimes(asked);
    resumes.current?.next({ backgroundDurationMs: 0 });
  }
  return { ...slow, signing };
}

test("coming back to the app asks again, three times in all, and an approval still counts after that", async () => {
  const { signing, answer } = await askWhileLookingElsewhere();
  expect(titles()).toContain("Approve post");
  answer(); // to the first request
  await expect(signing).resolves.toMatchObject(event(1));
});

test("the last request waits as long as any other", async () => {
  const { signing } = await askWhileLookingElsewhere();
  const outcome = expect(signing).rejects.toThrow("Signer timed out after retries");
  // The third request began at 10 s and the helper stopped at 20 s, so it has waited 10 s. Another
  // 34 s makes 44, and one more reaches the limit of 45.
  await pass(34_000);
  expect(titles()).toContain("Approve post");
  await pass(1_000);
  await outcome;
});

test("an approval that arrives just after coming back counts", async () => {
  const { signer, answer } = slowSigner();
  const signing = wrapSignerWithNudges(signer).signEvent(event(1));
  await pass(5_000);
  resumes.current?.next({ backgroundDurationMs: 5_000 });
  await pass(60);
  answer(); // to the first request
  await expect(signing).resolves.toMatchObject(event(1));
});

describe("decryption", () => {
  test("of one text in several places needs one approval", async () => {
    const { signer, request, answer } = slowSigner();
    const wrapped = wrapSignerWithNudges(signer);
    // Each read of nip44 builds a new cipher object; the map of decryptions under way belongs to
    // the wrapper, so both calls still meet.
    const readings = [wrapped.nip44?.decrypt("peer", "text"), wrapped.nip44?.decrypt("peer", "text")];
    await pass(0);
    answer();
    await expect(Promise.all(readings)).resolves.toEqual(["answer", "answer"]);
    expect(request).toHaveBeenCalledTimes(1);
  });

  test("can be tried again after it timed out", async () => {
    const { signer, request } = slowSigner();
    const wrapped = wrapSignerWithNudges(signer);
    const outcome = expect(wrapped.nip44?.decrypt("peer", "text")).rejects.toThrow("Signer timed out");
    await pass(45_000);
    await outcome;
    wrapped.nip44?.decrypt("peer", "text").catch(() => {});
    // No time needs to pass: the wrapper calls the signer synchronously, once the failed
    // decryption has left the map.
    expect(request).toHaveBeenCalledTimes(2);
  });
});

test("two approvals for one click are explained between them", async () => {
  const { signer, answer } = slowSigner();
  const wrapped = wrapSignerWithNudges(signer);
  const encrypting = wrapped.nip44?.encrypt("peer", "text");
  // Only an encryption slow enough to be prompted for leads to the note.
  await pass(4_000);
  answer();
  await encrypting;
  void wrapped.signEvent(event(30078));
  expect(titles()).toContain("Step 1 complete");
  shown.length = 0;
  void wrapped.signEvent(event(30078));
  // The first signing used up the memory of the encryption, so a second one of the same kind is
  // not announced as step two.
  expect(titles()).toEqual([]);
});
