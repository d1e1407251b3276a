// The Nostr toolkit writes every question and answer to a log for its own developers, which browsers show nobody unless
// told to. vite.config.ts puts this in the place of the library behind it.
interface Log {
  (...words: unknown[]): void;
  extend(name: string): Log;
}

const log: Log = Object.assign(() => {}, { extend: () => log });

export default () => log;
