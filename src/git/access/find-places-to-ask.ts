import { from, map, type Observable, of, startWith, switchMap } from "rxjs";
import { isPrivateRelay } from "@/device/private-repository-registry";
import { extraRelaysSetting, gitIndexRelaysSetting } from "@/device/settings";
import { normalizeRelayUrlList } from "@/lib/relay-url";
import { type PlacesToAsk, type Wanted, whereToAsk } from "@/nostr/where-to-ask";
import { admitPrivateServices, privateReader$ } from "./private-reader";
import { isPrivateGitService } from "./private-service-detection";

/** A relay that doesn't answer must not hold up for long what others may have. */
const LONGEST_CHECK_MS = 2000;

/**
 * Where something may be asked for that a link leads to. The link may name private services which this device has
 * not met yet: they are asked what they are first, and the signed-in person's session may use them then.
 */
export function findPlacesToAsk(wanted: Wanted): Observable<PlacesToAsk> {
  const wellKnown = normalizeRelayUrlList([...gitIndexRelaysSetting.value, ...extraRelaysSetting.value]);
  const unknown = normalizeRelayUrlList(wanted.relays ?? []).filter((relay) => !wellKnown.includes(relay));
  const tooLate = new Promise((resolve) => setTimeout(resolve, LONGEST_CHECK_MS));
  const checks = unknown.map((relay) => isPrivateGitService(relay).catch(() => false));
  return from(Promise.race([Promise.all(checks), tooLate])).pipe(
    switchMap((): Observable<PlacesToAsk> => {
      const places = whereToAsk(wanted);
      if (typeof places === "string") return of(places);
      return privateReader$.pipe(
        map((reader) => {
          if (!reader) return "undecided";
          const newOnes = places.filter((relay) => !isPrivateRelay(relay));
          if (reader.account) admitPrivateServices(reader, newOnes);
          return places;
        }),
      );
    }),
    startWith("undecided" as const),
  );
}
