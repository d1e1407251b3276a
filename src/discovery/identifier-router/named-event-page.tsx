/*
 * Picks the component that leads on from an already classified identifier. A repository goes to
 * its redirect with an empty subPath, which means its front page, while an event id or an address
 * goes to a router that has to find the event first.
 */
import type { IdentifiedThing } from "@/links/classify-identifier";
import { AddressRouter, EventRouter } from "./event-router";
import { RepositoryRedirect } from "./repository-redirects";

export type NamedEvent = Extract<IdentifiedThing, { type: "repository" | "event" | "address" }>;

/** Leads from an identifier of something published to the page that shows it. */
export function NamedEventPage({ named }: { named: NamedEvent }) {
  switch (named.type) {
    case "repository": {
      const { pubkey, identifier, relays = [] } = named.pointer;
      return <RepositoryRedirect pubkey={pubkey} identifier={identifier} relays={relays} subPath="" />;
    }
    case "event":
      return <EventRouter eventId={named.id} hintRelays={named.relays} authorPubkey={named.author} />;
    case "address":
      return <AddressRouter pointer={named.pointer} />;
  }
}
