/*
 * Subscribes to the places for a request under a key made of its JSON, so that equal requests in
 * new objects share one lookup.
 */
import { use$ } from "applesauce-react/hooks/use-$";
import { map } from "rxjs";
import type { PlacesToAsk, Wanted } from "@/nostr/where-to-ask";
import { findPlacesToAsk } from "./find-places-to-ask";

export function usePlacesToAsk(wanted: Wanted): PlacesToAsk {
  const key = JSON.stringify(wanted);
  const found = use$(() => findPlacesToAsk(wanted).pipe(map((places) => ({ key, places }))), [key]);
  return found?.key === key ? found.places : "undecided"; // never what was found for something else
}
