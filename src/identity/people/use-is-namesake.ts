import { use$ } from "applesauce-react/hooks/use-$";
import { map, type Observable, shareReplay } from "rxjs";
import { groupBy } from "@/lib/group-by";
import { asItLooks } from "@/lib/plain-letters";
import { displayNameOf, useDisplayName } from "./use-display-name";
import { watchProfiles } from "./use-profile";

type PeopleByLook = ReadonlyMap<string, readonly string[]>;

/** Hundreds of comments compare their authors with the same people. */
const watched = new WeakMap<readonly string[], Observable<PeopleByLook>>();

/** People by what their names look like. */
function peopleByLook(people: readonly string[]): Observable<PeopleByLook> {
  const known = watched.get(people);
  if (known) return known;
  const byLook$ = watchProfiles(people).pipe(
    map((profiles) =>
      groupBy(people, (pubkey) => asItLooks(displayNameOf(pubkey, profiles.get(pubkey)).name)),
    ),
    shareReplay({ bufferSize: 1, refCount: true }),
  );
  watched.set(people, byLook$);
  return byLook$;
}

/** Whether somebody goes by the name of one of these people, as it looks, and is somebody else. */
export function useIsNamesake(pubkey: string, people: readonly string[]): boolean {
  const { name } = useDisplayName(pubkey);
  const byLook = use$(() => peopleByLook(people), [people]);
  return byLook?.get(asItLooks(name))?.some((other) => other !== pubkey) ?? false;
}
