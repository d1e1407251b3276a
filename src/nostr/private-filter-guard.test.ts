/*
 * Checks which filters withoutPrivateFilters leaves over for a given relay, so that private ids,
 * names and coordinates are not asked for in the wrong place. What is private comes from the
 * registry, which is marked before each test and cleared after it, and from markIfPrivate, which
 * learns it from received events; announcements in the event store show which names are public.
 * The last test sends a request through a pool to see what really reaches the relays.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import {
  clearPrivateRegistry,
  markEventPrivate,
  markPrivateCoordinate,
  setPrivateCoordinateRelays,
  setPrivateListRelays,
} from "@/device/private-repository-registry";
import { repoCoordinate } from "@/events/coordinates";
import { person } from "../../world/people";
import { eventStore } from "./event-store";
import { markIfPrivate } from "./private-event-marking";
import { withoutPrivateFilters } from "./private-filter-guard";
import { resilientRequest } from "./subscriptions/many-relays-subscription";
import { startPool, startRelay } from "./test-relays";
import { holdBack } from "./where-to-ask";

const [ada, ben] = [person("ada"), person("ben")];
const secretIssue = ada.sign({ kind: 1621, content: "secret" });
const openIssue = ada.sign({ kind: 1621, content: "open" });
const secretRepo = repoCoordinate(ada.pubkey, "notes");
const openRepo = repoCoordinate(ada.pubkey, "garden");

beforeEach(() => {
  markPrivateCoordinate(secretRepo);
  markEventPrivate(secretIssue);
});
afterEach(() => clearPrivateRegistry());

it("takes private names out of what a public relay is asked", () => {
  const ids = [secretIssue.id, openIssue.id];
  const release = holdBack(repoCoordinate(ada.pubkey, "draft")); // nobody knows yet whether it is private
  // Ten filters go in and seven come out. Four lose their last value and are dropped whole, since
  // without that condition they would ask for far more: the deletions, the comments, and the names
  // "notes" and "draft" without an author. The one with two authors and two names becomes two:
  // "garden" for both, and ben's announcements without a name, so that "notes" isn't given away.
  // Kind 30078 stays, though author and name are the same.
  expect(
    withoutPrivateFilters("wss://public.example", [
      { kinds: [1621], "#a": [secretRepo, openRepo] },
      { kinds: [5], "#a": [`30618:${ada.pubkey}:notes`] },
      { ids },
      { kinds: [1111], "#E": ids.slice(0, 1) },
      { kinds: [30617, 30618], authors: [ada.pubkey], "#d": ["notes", "garden"] },
      { kinds: [30617], "#d": ["notes"] },
      { kinds: [30617], "#d": ["draft"] },
      { kinds: [30617], authors: [ben.pubkey], "#d": ["notes"] },
      { kinds: [30617], authors: [ada.pubkey, ben.pubkey], "#d": ["notes", "garden"] },
      { kinds: [30078], authors: [ada.pubkey], "#d": ["notes"] },
    ]),
  ).toEqual([
    { kinds: [1621], "#a": [openRepo] },
    { ids: [openIssue.id] },
    { kinds: [30617, 30618], authors: [ada.pubkey], "#d": ["garden"] },
    { kinds: [30617], authors: [ben.pubkey], "#d": ["notes"] },
    { kinds: [30617], authors: [ada.pubkey, ben.pubkey], "#d": ["garden"] },
    { kinds: [30617], authors: [ben.pubkey] },
    { kinds: [30078], authors: [ada.pubkey], "#d": ["notes"] },
  ]);
  release("clear");
});

it("leaves a public repository reachable that happens to have the same name", () => {
  const filters = [{ kinds: [30617], "#d": ["notes"] }];
  // With this announcement known, "notes" is also a public name, so the filter without an author,
  // which was dropped in the test above, now passes unchanged.
  eventStore.add(ben.sign({ kind: 30617, tags: [["d", "notes"]] }));
  expect(withoutPrivateFilters("wss://public.example", filters)).toEqual(filters);

  const ofBoth = { kinds: [30617], authors: [ada.pubkey, ben.pubkey] }; // as look-ups that are sent together
  // Of the four pairs of author and name only ada's "notes" is private. The other three need two
  // filters, because a filter asks for every combination of its authors and names.
  expect(withoutPrivateFilters("wss://public.example", [{ ...ofBoth, "#d": ["notes", "garden"] }])).toEqual([
    { ...ofBoth, "#d": ["garden"] },
    { ...ofBoth, authors: [ben.pubkey], "#d": ["notes"] },
  ]);
});

it("tells one private service nothing of another's repositories", () => {
  const [one, other] = ["wss://one.example", "wss://other.example"] as const;
  setPrivateListRelays("account", ada.pubkey, 1, [one, other]);
  const filters = [{ "#a": [secretRepo, openRepo] }, { "#A": [secretRepo] }];
  for (const url of [one, other]) expect(withoutPrivateFilters(url, filters)).toEqual(filters); // nobody knows whose it is
  // From here on the repository has a known home, so the other service no longer hears of it: the
  // first filter keeps the open coordinate, the second has nothing left.
  setPrivateCoordinateRelays([secretRepo], [one]);
  expect(withoutPrivateFilters(`${one}/`, filters)).toEqual(filters);
  expect(withoutPrivateFilters(other, filters)).toEqual([{ "#a": [openRepo] }]);
});

it("tells public relays nothing of what only private events are about, though nobody has sent it", () => {
  const [service, publicRelay] = ["wss://one.example", "wss://public.example"] as const;
  setPrivateListRelays("account", ada.pubkey, 1, [service]);
  const lost = "5e".repeat(32);
  const closing = { kind: 1632, tags: [["e", lost, "", "root"]] };
  const shed = repoCoordinate(ben.pubkey, "shed");
  const questions = [{ ids: [lost] }, { kinds: [1111], "#E": [lost] }];
  const asked = () => withoutPrivateFilters(publicRelay, questions);
  // The service is on the account's own list, so the event marks more than itself: the repository
  // in its "q" tag is presumed private, and so is the issue it closes, which the event store
  // doesn't hold.
  markIfPrivate(ada.sign({ ...closing, tags: [...closing.tags, ["q", shed]] }), service);
  expect(asked()).toEqual([]);
  const byName = [{ "#a": [shed] }, { kinds: [30617], authors: [ben.pubkey], "#d": ["shed"] }];
  expect(withoutPrivateFilters(publicRelay, byName)).toEqual([{ kinds: [30617], authors: [ben.pubkey] }]);
  clearPrivateRegistry(); // what the last account read is still on its way to the pages
  expect(asked()).toEqual([]);
  // A public relay speaking of the same issue shows that it is no secret. This is another event
  // than ada's, so the mark is lifted through its "e" tag, and only because the id was once
  // private and the registry no longer lists it.
  markIfPrivate(ben.sign(closing), publicRelay);
  expect(asked()).toEqual(questions);
});

it("lets private relays be asked for private events, and public ones not even for nothing", async () => {
  const [privateRelay, publicRelay] = [await startRelay(secretIssue), await startRelay(secretIssue)];
  setPrivateListRelays("account", ada.pubkey, 1, [privateRelay.url]);
  const ended = new Promise<void>((resolve) =>
    resilientRequest(startPool(), [privateRelay.url, publicRelay.url], [{ ids: [secretIssue.id] }]).subscribe(
      {
        complete: resolve,
      },
    ),
  );
  // That the public relay heard nothing means something only once the request has completed.
  await ended;
  expect(privateRelay.requests()).toEqual([[{ ids: [secretIssue.id] }]]);
  expect(publicRelay.relay.frames).toEqual([]);
});
