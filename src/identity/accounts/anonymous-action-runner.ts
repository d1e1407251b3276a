import { PrivateKeyAccount } from "applesauce-accounts/accounts";
import type { EventTemplate } from "applesauce-core/helpers/event";
import { isWebSocketUrl } from "@/lib/relay-url";
import { anonymousAuthors } from "@/nostr/loaders/address-loaders";
import { publishEvent } from "@/nostr/publish-event";
import type { ActionRunner } from "./action-runner";

/**
 * For somebody who is signed out and wants to write all the same: one name for one submission, which nobody can tie to
 * the next. Trying again belongs to the same submission, and so to the same runner.
 */
export function createAnonymousActionHub(): ActionRunner {
  const account = PrivateKeyAccount.generateNew();
  anonymousAuthors.add(account.pubkey);
  return {
    run: (action, ...args) =>
      action(...args)({
        self: account.pubkey,
        sign: async (template) => account.signEvent(withoutRelays(template)),
        publish: (event, groups = []) => {
          const others = groups.filter((group) => group !== `outbox:${account.pubkey}`); // which nobody has heard of
          return publishEvent(event, [...others, "fallback-relays"], { isAnonymous: true });
        },
      }),
  };
}

/** The relay that something was read from may be one that only the reader uses: it would be their signature. */
function withoutRelays(template: EventTemplate): EventTemplate {
  const tags = template.tags.map((tag) =>
    tag.map((value, i) => (i > 1 && isWebSocketUrl(value) ? "" : value)),
  );
  return { ...template, tags };
}
