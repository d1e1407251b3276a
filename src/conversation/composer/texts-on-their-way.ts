import { BehaviorSubject } from "rxjs";

const LOCK_PREFIX = "brambleport:sending:";

/**
 * The keys of the drafts that are on their way, from any window. A signer may wait for its owner for minutes: whoever
 * comes back to the page meanwhile, or opens it again, must not send the text twice.
 */
export const keysOnTheirWay = new BehaviorSubject<ReadonlySet<string>>(new Set());

async function markWhile(key: string, work: () => Promise<void>): Promise<void> {
  if (keysOnTheirWay.value.has(key)) return;
  keysOnTheirWay.next(new Set([...keysOnTheirWay.value, key]));
  try {
    await work();
  } finally {
    keysOnTheirWay.next(new Set([...keysOnTheirWay.value].filter((other) => other !== key)));
  }
}

/** Browsers without locks know of their own window only, and so do those of people who block storage. */
const locks = globalThis.navigator?.locks;
let otherWindows: BroadcastChannel | undefined;

/** The browser gives the lock back when a window is closed, so nothing is busy for ever. */
async function waitForOtherWindow(key: string): Promise<void> {
  await locks.request(LOCK_PREFIX + key, { mode: "shared" }, () => {}).catch(() => {});
}

/** Sends the text of this draft, unless that is under way already. */
export function sendOnce(key: string, send: () => Promise<void>): Promise<void> {
  return markWhile(key, async () => {
    if (!locks) return send();
    let isAsked = false;
    const sendIfFree = async (lock: Lock | null) => {
      isAsked = true;
      if (!lock) return false;
      otherWindows?.postMessage(key);
      await send();
      return true;
    };
    const request = locks.request(LOCK_PREFIX + key, { ifAvailable: true }, sendIfFree);
    const isSent = await request.catch((error: unknown) => {
      if (isAsked) throw error;
      return send().then(() => true);
    });
    if (!isSent) await waitForOtherWindow(key);
  });
}

/** Learns what other windows send, now and from now on. */
export function followOtherWindows(): void {
  if (!locks || otherWindows) return;
  const follow = (key: string) => void markWhile(key, () => waitForOtherWindow(key));
  otherWindows = new BroadcastChannel("brambleport:sending");
  otherWindows.addEventListener("message", ({ data }: MessageEvent<string>) => follow(data));
  locks.query().then(
    ({ held = [] }) => {
      for (const { name = "" } of held)
        if (name.startsWith(LOCK_PREFIX)) follow(name.slice(LOCK_PREFIX.length));
    },
    () => {},
  );
}
