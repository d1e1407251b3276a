import type { NostrEvent } from "applesauce-core/helpers/event";
import { getSeenRelays } from "applesauce-core/helpers/relays";
import type { ISigner } from "applesauce-signers";
import { BehaviorSubject, filter, merge, type Subscription } from "rxjs";
import { forgetPrivateMemory } from "@/device/private-memory";
import {
  clearPrivateRegistry,
  getPrivateEventIds,
  getPrivateRelayUrls,
  setPrivateListRelays,
  setPrivateRelayAccountContext,
} from "@/device/private-repository-registry";
import { lookupRelaysSetting } from "@/device/settings";
import { PRIVATE_GIT_RELAY_LIST_KIND } from "@/events/event-kinds";
import { PrivateGitRelayListDecodeError } from "@/events/lists/private-git-relay-list";
import { isPrivateRepoAnnouncement } from "@/events/repository/announcement";
import { verifyEventCopy } from "@/events/verify-event-copy";
import { normalizeRelayUrlList } from "@/lib/relay-url";
import { eventStore } from "@/nostr/event-store";
import { ownListsProgress } from "@/nostr/read-before-write/own-lists-read-progress";
import { relayPool } from "@/nostr/relay-pool";
import { decodePrivateGitRelayList } from "./private-relay-list";

/** The relays on which the signed-in person keeps private repositories, as far as they are known. */
export interface PrivateGitRelayListState {
  /** Number of the account's session: whatever was read for another one is void. */
  generation: number;
  /** Whose session it is; nobody's when logged out. */
  pubkey?: string;
  status: "logged-out" | "loading" | "ready" | "unavailable";
  /** The private relays that may be used. */
  relayUrls: string[];
  /** The list they come from; a person may have none. */
  sourceEvent?: NostrEvent;
  /** No list was found, but some relay that would have it has never told. */
  mayHaveList?: boolean;
  /** A sentence, when unavailable. */
  error?: string;
}

export const privateGitRelayListState = new BehaviorSubject<PrivateGitRelayListState>({
  generation: 0,
  status: "logged-out",
  relayUrls: [],
});

interface PrivateGitAccount {
  id: string;
  pubkey: string;
  signer: ISigner;
}

interface Session {
  readonly generation: number;
  readonly account: PrivateGitAccount;
  readonly outboxRelays: readonly string[];
  subscription?: Subscription;
  /** Rises with each decoding that begins: only the newest may be heard. */
  refreshRevision: number;
  observedEventId?: string;
  /** Not decoded again until somebody asks for it. */
  failedEventId?: string;
}

let current: Session | undefined;
let lastGeneration = 0;

/** Begins the private access of an account, which ends that of the one before. Returns what ends it. */
export function startPrivateGitRelayListSession(
  account: PrivateGitAccount,
  outboxRelays: readonly string[],
): () => void {
  endCurrentSession();
  const session: Session = {
    generation: ++lastGeneration,
    account,
    outboxRelays: normalizeRelayUrlList(outboxRelays),
    refreshRevision: 0,
  };
  current = session;
  const { id, pubkey } = account;
  setPrivateRelayAccountContext(id, pubkey, session.generation);
  publish(session, { status: "loading", relayUrls: [] });
  const ownListChanged = merge(eventStore.insert$, eventStore.remove$).pipe(
    filter((event) => event.kind === PRIVATE_GIT_RELAY_LIST_KIND && event.pubkey === pubkey),
  );
  session.subscription = merge(ownListChanged, ownListsProgress.changes$).subscribe(() => refresh(session));
  refresh(session);

  return () => {
    if (session !== current) return;
    endCurrentSession();
    privateGitRelayListState.next({ generation: ++lastGeneration, status: "logged-out", relayUrls: [] });
  };
}

/** Takes everything private out of the page that the session brought in. */
function endCurrentSession(): void {
  const ended = current;
  current = undefined;
  ended?.subscription?.unsubscribe();
  for (const id of getPrivateEventIds()) eventStore.remove(id);
  for (const url of getPrivateRelayUrls()) relayPool.remove(url);
  clearPrivateRegistry();
  if (ended) clearPrivateGitAccess(ended.account.pubkey);
}

/** Rises whenever private access was taken back: whoever goes on reading has to be let in by the servers again. */
export const endedPrivateGitAccesses = new BehaviorSubject(0);

/** Ends everything that reads private repositories in the name of an account, and forgets what it read. */
function clearPrivateGitAccess(pubkey: string): void {
  forgetPrivateMemory(pubkey);
  endedPrivateGitAccesses.next(endedPrivateGitAccesses.value + 1);
}

function publish(session: Session, state: Omit<PrivateGitRelayListState, "generation" | "pubkey">): void {
  privateGitRelayListState.next({
    generation: session.generation,
    pubkey: session.account.pubkey,
    ...state,
  });
}

/** What was last said in this session. */
function publishedState(session: Session): PrivateGitRelayListState | undefined {
  const state = privateGitRelayListState.value;
  return state.generation === session.generation ? state : undefined;
}

function refresh(session: Session, isForced = false): void {
  if (session !== current) return;
  const event = eventStore.getReplaceable(PRIVATE_GIT_RELAY_LIST_KIND, session.account.pubkey);
  if (event?.id !== session.observedEventId) {
    session.observedEventId = event?.id;
    session.failedEventId = undefined;
  }
  if (!event) {
    refreshWithoutEvent(session);
    return;
  }
  const state = publishedState(session);
  const isRead = state?.status === "ready" && state.sourceEvent?.id === event.id;
  if (isForced || (!isRead && session.failedEventId !== event.id)) void refreshFromEvent(session, event);
}

/** Whether the person has no list, or it just wasn't found yet, is known from the relays that would have it. */
function refreshWithoutEvent(session: Session): void {
  session.refreshRevision++;
  const hasOutbox = session.outboxRelays.length > 0;
  const relays = hasOutbox ? session.outboxRelays : normalizeRelayUrlList(lookupRelaysSetting.value);
  const progress = ownListsProgress.get(session.account.pubkey);
  const before = publishedState(session);

  if (!progress || relays.some(progress.mayBeUpToDateSoon)) {
    if (before?.status !== "loading" || before.relayUrls.length > 0) {
      publish(session, { status: "loading", relayUrls: [] });
    }
  } else if (relays.some(progress.isUpToDate)) {
    const mayHaveList = relays.some((relay) => progress.get(relay)?.told !== "all");
    const isPublished = before?.status === "ready" && !before.sourceEvent && before.relayUrls.length === 0;
    if (isPublished && before.mayHaveList === mayHaveList) return;
    applyPrivateGitRelayList(session, []);
    publish(session, { status: "ready", relayUrls: [], mayHaveList });
  } else {
    const error =
      relays.length === 0
        ? "No outbox or lookup relays are configured to check for your private Git relay list"
        : `None of your ${hasOutbox ? "outbox" : "lookup"} relays completed the private Git relay list check`;
    if (before?.status === "unavailable" && before.error === error) return;
    publish(session, { status: "unavailable", relayUrls: [], error });
  }
}

async function refreshFromEvent(session: Session, event: NostrEvent): Promise<void> {
  const revision = ++session.refreshRevision;
  const isCurrent = () => session === current && revision === session.refreshRevision;
  try {
    const relayUrls = await decodeShared(session, event);
    if (!isCurrent()) return;
    session.failedEventId = undefined;
    applyPrivateGitRelayList(session, relayUrls);
    publish(session, { status: "ready", relayUrls, sourceEvent: event });
  } catch (error) {
    if (!isCurrent()) return;
    session.failedEventId = event.id;
    const message =
      error instanceof Error ? error.message : "The private Git relay list could not be decrypted";
    const isListWrong = error instanceof PrivateGitRelayListDecodeError && error.failure === "invalid";
    if (isListWrong && verifyEventCopy(event)) {
      applyPrivateGitRelayList(session, []);
      publish(session, { status: "unavailable", relayUrls: [], sourceEvent: event, error: message });
    } else {
      // The list may be fine: what was known of it goes on serving.
      const { relayUrls = [], sourceEvent } = publishedState(session) ?? {};
      publish(session, { status: "unavailable", relayUrls, sourceEvent, error: message });
    }
  }
}

/** An account's session begins anew as soon as its relays are known: its signer isn't asked a second time for that. */
let decoding: { account: string; eventId: string; list: Promise<string[]> } | undefined;

function decodeShared({ account }: Session, event: NostrEvent): Promise<string[]> {
  if (decoding?.account === account.id && decoding.eventId === event.id) return decoding.list;
  const list = decodePrivateGitRelayList(event, account.pubkey, account.signer).finally(() => {
    if (decoding?.list === list) decoding = undefined;
  });
  decoding = { account: account.id, eventId: event.id, list };
  return list;
}

function applyPrivateGitRelayList(session: Session, relayUrls: readonly string[]): void {
  const { id, pubkey } = session.account;
  const dropped = setPrivateListRelays(id, pubkey, session.generation, relayUrls);
  for (const url of dropped) relayPool.remove(url);
  if (dropped.length > 0) clearPrivateGitAccess(pubkey);
}

/** Reads the list again, when that session is still the current one. */
export function retryPrivateGitRelayList(generation: number): void {
  if (current?.generation !== generation) return;
  current.failedEventId = undefined;
  const { relayUrls = [], sourceEvent } = publishedState(current) ?? {};
  publish(current, { status: "loading", relayUrls, sourceEvent });
  refresh(current, true);
}

/** Whether an event may show in public views: of what a private relay sends, only private repositories' announcements do. */
export function admitPrivateRelayEvent(event: NostrEvent, privateRelays: readonly string[]): boolean {
  const seenOn = normalizeRelayUrlList(getSeenRelays(event) ?? []);
  const privateOnes = new Set(normalizeRelayUrlList(privateRelays));
  return isPrivateRepoAnnouncement(event) || !seenOn.some((url) => privateOnes.has(url));
}
