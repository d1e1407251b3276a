import type { MarkdownReading, MarkdownText } from "./markdown-tree";

// A few lines can be written so that reading them takes minutes. So texts are read apart from the page, which goes on
// meanwhile, and no longer than this: all of them wait for one reader, so what is short has to be quick.
const longestReadingMs = ({ text }: MarkdownText) => Math.min(10_000, 2000 + text.length / 10);
const LOOK_EVERY_MS = 500;

let worker: Promise<Worker> | undefined;

interface Waiting {
  text: MarkdownText;
  resolve: (reading: MarkdownReading) => void;
  reject: (error: unknown) => void;
}

const waiting: Waiting[] = [];
let isReading = false;

/** Fetches what reads texts, before the first one is there. */
export function startMarkdownReader(): Promise<Worker> {
  worker ??= new Promise((resolve, reject) => {
    const opened = new Worker(new URL("./markdown-worker.ts", import.meta.url), { type: "module" });
    opened.onmessage = () => resolve(opened); // its greeting
    opened.onerror = reject;
  });
  worker.catch(() => {});
  return worker;
}

/** Fails only when what reads texts can't be fetched. */
export function readApart(text: MarkdownText): Promise<MarkdownReading> {
  return new Promise((resolve, reject) => {
    waiting.push({ text, resolve, reject });
    if (!isReading) void readOn();
  });
}

async function readOn(): Promise<void> {
  isReading = true;
  for (let next = waiting.shift(); next; next = waiting.shift()) {
    await read(next.text).then(next.resolve, next.reject);
    // What takes long to read is long, so it holds up none of the others.
    waiting.sort((a, b) => a.text.text.length - b.text.text.length);
  }
  isReading = false;
}

async function read(text: MarkdownText): Promise<MarkdownReading> {
  let reader: Worker;
  try {
    reader = await startMarkdownReader();
  } catch (error) {
    console.warn("[markdown] No worker reads the texts, so the page does it:", error);
    const { readMarkdown } = await import("./markdown-tree");
    return readMarkdown(text);
  }
  return new Promise((resolve) => {
    const answer = (reading: MarkdownReading) => {
      clearInterval(clock);
      reader.onmessage = null; // it holds the text, which may be private
      reader.onerror = null;
      resolve(reading);
    };
    const giveUp = (problem: string) => {
      reader.terminate();
      worker = undefined;
      answer({ problem });
    };
    // Only time in which the page could have heard the answer counts: one that was held up, or asleep, hears of its clocks first.
    let looks = Math.ceil(longestReadingMs(text) / LOOK_EVERY_MS);
    const clock = setInterval(() => {
      looks -= 1;
      if (looks < 0) giveUp("Reading it takes too long.");
    }, LOOK_EVERY_MS);
    reader.onmessage = ({ data }: MessageEvent<MarkdownReading>) => answer(data);
    reader.onerror = ({ message }) => giveUp(message);
    reader.postMessage(text);
  });
}
