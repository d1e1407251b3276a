import { BUILD_ID } from "./build-info";

/** The head of the document (`index.html`) writes it, too, when the client could not be fetched at all. */
const RELOAD_QUERY_PARAM = "brambleport-reload";

/** How the browsers word that a part of the application could not be fetched. */
const CHUNK_LOAD_MESSAGES = [
  "error loading dynamically imported module",
  "failed to fetch dynamically imported module",
  "importing a module script failed",
  "chunkloaderror",
  "loading chunk",
  "unable to preload css",
];

export function isChunkLoadError(error: unknown): boolean {
  const message = error instanceof Error ? error.message.toLowerCase() : "";
  return CHUNK_LOAD_MESSAGES.some((text) => message.includes(text));
}

/** The address that reloads this build, or nothing when it has been reloaded already. */
export function reloadAddress(href: string, buildId: string): string | undefined {
  const url = new URL(href);
  if (url.searchParams.get(RELOAD_QUERY_PARAM) === buildId) return undefined;
  url.searchParams.set(RELOAD_QUERY_PARAM, buildId);
  return url.href;
}

/**
 * A page opened before a deployment cannot fetch its old parts any more; a reload brings the new build. Answers
 * whether it reloads: when it did so before, the fault lies elsewhere.
 */
export function reloadOncePerBuild(): boolean {
  const address = reloadAddress(window.location.href, BUILD_ID);
  if (address === undefined) return false;
  // What the browser keeps beside the address stays: it may say that the repository there is private.
  window.history.replaceState(window.history.state, "", address);
  window.location.reload();
  return true;
}
