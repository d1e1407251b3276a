import type { NostrEvent } from "applesauce-core/helpers/event";
import { defer, finalize, merge, mergeMap, type Observable, of, ReplaySubject, share } from "rxjs";
import { localCacheRequest } from "@/device/local-event-cache";
import { CI_RESULT_KINDS, DELETION_KIND } from "@/events/event-kinds";
import { kindsWithLists } from "@/events/items/item-events";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { sortedSetKey } from "@/lib/sets";
import { eventStore } from "../event-store";
import { relayPool } from "../relay-pool";
import { expandReplyTree } from "./expand-reply-tree";
import { createTagValueLoader, type TagValueLoader, type TagValueLoaderOptions } from "./tag-value-loader";
import { whatMayCount } from "./what-may-count";

// What belongs to issues, patches and pull requests, found by the tags that point at them.

type Activity = Observable<NostrEvent>;

function loaderOf(tagName: string, options: TagValueLoaderOptions) {
  return createTagValueLoader(relayPool, tagName, {
    cacheRequest: localCacheRequest,
    eventStore,
    ...options,
  });
}

const itemEssentialsLoader = loaderOf("e", {
  kinds: kindsWithLists("e"),
  bufferTime: 100,
  paginate: "all", // half of them would give a wrong status
  besideCrowd: whatMayCount,
});
const itemCommentsLoader = loaderOf("E", {
  kinds: kindsWithLists("E"),
  bufferTime: 500,
  paginate: "all", // a discussion is read from its beginning
  besideCrowd: whatMayCount,
});
const deletionsByEventLoader = loaderOf("e", { kinds: [DELETION_KIND], bufferTime: 2000 });
const repliesByEventLoader = loaderOf("e", { bufferTime: 500 });
const repliesByRootLoader = loaderOf("E", { bufferTime: 500 });
const quotesByEventLoader = loaderOf("q", { bufferTime: 500 });

const ciResultLoaders = new Map<string, TagValueLoader>();

/** What CI found of commits: all that anybody reports, or what these services do. */
export function ciResultsByCommitLoader(services?: readonly string[]): TagValueLoader {
  const key = services ? sortedSetKey(services) : "all";
  const known = ciResultLoaders.get(key);
  if (known) return known;
  const loader = loaderOf("c", { kinds: CI_RESULT_KINDS, authors: services, bufferTime: 500 });
  ciResultLoaders.set(key, loader);
  return loader;
}

const runningEssentials = new Map<string, Activity>();

/**
 * Statuses, labels, deletions, cover notes and old-style replies of an item, and the deletions of those. A relay that has
 * deleted one of them no longer has it, only the deletion: so each is asked about what any of them sends.
 */
export function loadItemEssentials(rootId: string, relays: readonly string[]): Activity {
  const urls = uniqueWebSocketRelayUrls(relays);
  return defer(() => {
    const seen = new Set<string>();
    return merge(...urls.map((relay) => essentialsOn(relay, rootId))).pipe(
      mergeMap((event) => {
        // A deletion can't itself be taken back.
        if (event.kind === DELETION_KIND || seen.has(event.id)) return of(event);
        seen.add(event.id);
        return merge(of(event), deletionsByEventLoader({ value: event.id, relays: urls }));
      }),
    );
  });
}

/** All who look at an item share what runs on each relay. */
function essentialsOn(relay: string, rootId: string): Activity {
  const key = JSON.stringify([rootId, relay]);
  const running = runningEssentials.get(key);
  if (running) return running;
  const essentials = itemEssentialsLoader({ value: rootId, relays: [relay] }).pipe(
    finalize(() => runningEssentials.delete(key)),
    share({ connector: () => new ReplaySubject(1) }),
  );
  runningEssentials.set(key, essentials);
  return essentials;
}

/** All that happened to an item: its essentials, comments, updates and CI results. */
export function loadItemActivity(rootId: string, relays: readonly string[]): Activity {
  return merge(loadItemEssentials(rootId, relays), itemCommentsLoader({ value: rootId, relays }));
}

function loadRepliesAndQuotes(eventId: string, relays: readonly string[]): Activity {
  const request = { value: eventId, relays };
  return merge(repliesByEventLoader(request), repliesByRootLoader(request), quotesByEventLoader(request));
}

/** The whole tree of replies under an event, on relays that may become known one after another. */
export function subscribeReplyTree(
  rootId: string,
  relays: readonly string[] | Observable<readonly string[]>,
): Activity {
  return expandReplyTree(rootId, relays, loadRepliesAndQuotes);
}
