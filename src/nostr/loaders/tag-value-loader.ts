import type { EventStore } from "applesauce-core/event-store";
import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import type { RelayPool } from "applesauce-relay";
import { defer, EMPTY, from, merge, mergeMap, type Observable, of, switchMap } from "rxjs";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { routeByKey } from "@/lib/route-by-key";
import { unique } from "@/lib/sets";
import { RelayReader, type RelayReaderOptions } from "../subscriptions/relay-reader";
import { batchLookUps } from "./batch-look-ups";

export interface TagValueLoaderOptions
  extends Pick<RelayReaderOptions, "limit" | "paginate" | "besideCrowd"> {
  /** How long look-ups are gathered. */
  bufferTime?: number;
  bufferSize?: number;
  kinds?: number[];
  authors?: readonly string[] | undefined;
  cacheRequest?: (filters: Filter[]) => Promise<NostrEvent[]>;
  eventStore?: EventStore;
}

interface TagValueRequest {
  value: string;
  relays: readonly string[];
}

/** Finds the events that carry a tag with this value, and goes on following them. */
export type TagValueLoader = (request: TagValueRequest) => Observable<NostrEvent>;

/** Reading the device costs no request, so it waits only for what is asked in the same moment. */
const CACHE_BUFFER_MS = 10;

/** Makes a loader that gathers look-ups, so that a list of hundreds takes a few requests on each relay. */
export function createTagValueLoader(
  pool: RelayPool,
  tagName: string,
  options: TagValueLoaderOptions = {},
): TagValueLoader {
  const { bufferTime = 1000, bufferSize = 200, kinds, authors, cacheRequest, eventStore } = options;
  const filterFor = (values: string[]): Filter => ({
    [`#${tagName}`]: values,
    ...(kinds && { kinds }),
    ...(authors && { authors: [...authors] }),
  });

  /** Gives each look-up of a batch the events that answer it, as the store holds them. */
  function share(events: Observable<NostrEvent>) {
    const held = mergeMap((event: NostrEvent) => {
      const stored = eventStore ? eventStore.add(event) : event;
      return stored ? of(stored) : EMPTY;
    });
    return routeByKey(events.pipe(held), (event) =>
      event.tags.flatMap(([name, value]) => (name === tagName && value ? value : [])),
    );
  }

  const lookUpOnDevice =
    cacheRequest &&
    batchLookUps(CACHE_BUFFER_MS, bufferSize, (values: string[]) =>
      share(from(cacheRequest([filterFor(values)]).catch(() => [])).pipe(mergeMap((events) => events))),
    );

  const lookUps = new Map<string, typeof lookUpOnDevice>();
  function lookUpOn(url: string) {
    const known = lookUps.get(url);
    if (known) return known;
    const reader = new RelayReader(pool, url, (values) => [filterFor(values)], {
      paginate: true,
      ...options,
    });
    const lookUp = batchLookUps(bufferTime, bufferSize, (values: string[]) =>
      share(reader.read(unique(values))),
    );
    lookUps.set(url, lookUp);
    return lookUp;
  }

  return ({ value, relays }) =>
    defer(() => {
      const places = [lookUpOnDevice, ...uniqueWebSocketRelayUrls(relays).map(lookUpOn)];
      return merge(
        ...places.map(
          (lookUp) => lookUp?.(value).pipe(switchMap((eventsWith) => eventsWith(value))) ?? EMPTY,
        ),
      );
    });
}
