import { type IAccount, SignerMismatchError } from "applesauce-accounts";
import {
  type EventTemplate,
  getEventHash,
  isReplaceable,
  type NostrEvent,
} from "applesauce-core/helpers/event";
import { repoCoordinate } from "@/events/coordinates";
import { dateOfBranchesTakenBack } from "@/events/discussion/deletion-request";
import { REPO_STATE_KIND } from "@/events/event-kinds";
import { tagValue } from "@/events/tag-values";
import { deletionTombstones, eventStore } from "@/nostr/event-store";
import type { RelayGroupId } from "@/nostr/outbox/relay-group-id";
import { publishEvent } from "@/nostr/publish-event";
import { accounts } from "./accounts";

export interface ActionContext {
  /** The public key of whoever acts. */
  self: string;
  sign: (template: EventTemplate) => Promise<NostrEvent>;
  /**
   * Done when the event shows in the app and its way to these relays is certain; without groups it goes where its kind
   * belongs. A failure is the action's own: whoever pressed the button must read it.
   */
  publish: (event: NostrEvent, groups?: readonly RelayGroupId[]) => Promise<void>;
}

export type Action = (context: ActionContext) => Promise<void>;

export interface ActionRunner {
  run: <Args extends unknown[]>(action: (...args: Args) => Action, ...args: Args) => Promise<void>;
}

/** Runs what people do under their own name. */
export const actionRunner: ActionRunner = {
  /**
   * Each run belongs to the account that is active as it begins, and that one signs to the end: the checks and lists it
   * starts from are that account's, whoever is chosen meanwhile.
   */
  run: (action, ...args) => runnerOf(accounts.active).run(action, ...args),
};

/** For several runs that belong together: all are this account's, whoever is chosen between them. */
export function runnerOf(account: IAccount | undefined): ActionRunner {
  return {
    async run(action, ...args) {
      if (account === undefined) throw new Error("No active account");
      await runAs(account, action(...args));
    },
  };
}

async function runAs(account: IAccount, action: Action): Promise<void> {
  const unpublished = unpublishedEvents.get(account) ?? new Map<string, NostrEvent>();
  unpublishedEvents.set(account, unpublished);
  await action({
    self: account.pubkey,
    sign: async (template) => {
      const earlier = unpublished.get(whatItSays(template));
      return earlier && !deletionTombstones.check(earlier) ? earlier : signLatest(template, account);
    },
    publish: async (event, groups) => {
      if (!isReplaceable(event.kind)) unpublished.set(whatItSays(event), event);
      await publishEvent(event, groups);
      unpublished.delete(whatItSays(event));
    },
  });
}

/**
 * What an account signed and couldn't publish, or only to some relays of a private repository. Who tries again sends the
 * very same event: another one would show twice where the first has arrived.
 */
const unpublishedEvents = new WeakMap<IAccount, Map<string, NostrEvent>>();

function whatItSays({ kind, tags, content }: EventTemplate): string {
  return JSON.stringify([kind, tags, content]);
}

/** Approving may take a person a minute. What came from another device meanwhile must not be overwritten unseen. */
async function signLatest(template: EventTemplate, account: IAccount): Promise<NostrEvent> {
  const { pubkey } = account;
  const replacedId = () => eventStore.versionToReplace({ ...template, pubkey })?.id;
  const expected = replacedId();
  const event = await signAs(account, unlikeDeleted(template, pubkey));
  if (replacedId() === expected) return event;
  throw new Error("This changed on another device while it waited for your signature. Please try again.");
}

/** People with several identities forget which of them their signer is set to. */
async function signAs(account: IAccount, template: EventTemplate): Promise<NostrEvent> {
  try {
    return await account.signEvent(template);
  } catch (error) {
    if (!(error instanceof SignerMismatchError)) throw error;
    throw new Error("Your signer didn't sign for this account. Another one may be chosen in it.");
  }
}

/**
 * Whoever takes a star back and gives it again within a second would sign the very event that was deleted. So would who took back
 * branches dated years ahead, and is in a team again whose branches go on from an earlier date of that kind.
 */
function unlikeDeleted(template: EventTemplate, pubkey: string): EventTemplate {
  const event = { ...template, pubkey, sig: "" };
  const isDeleted = () => deletionTombstones.check({ ...event, id: getEventHash(event) });
  if (!isReplaceable(template.kind)) while (isDeleted()) event.created_at++;
  else if (template.kind === REPO_STATE_KIND && isDeleted()) {
    const address = repoCoordinate(pubkey, tagValue(template, "d") ?? "");
    const requests = deletionTombstones.find([{ authors: [pubkey], "#a": [address] }]);
    const dates = requests.map((request) => (dateOfBranchesTakenBack(request) ?? 0) + 1);
    event.created_at = Math.max(event.created_at, ...dates);
  }
  return { ...template, created_at: event.created_at };
}
