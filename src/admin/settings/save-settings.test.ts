/*
 * Tests saving the repository settings against real signatures, the real event store and a fake
 * IndexedDB, while the action runner and the git servers are replaced. Most cases bring in a
 * change from elsewhere, before or during the save, and check what is published and in which
 * order, or that the save is refused and nothing goes out. The list of published events, the
 * signing hook and the event store are shared by all tests, so each test uses its own repository
 * identifier or puts things back. The fake database is imported first, so that it is in place
 * before other modules load.
 */
import "fake-indexeddb/auto";
import type { NostrEvent } from "nostr-tools/pure";
import { expect, test, vi } from "vitest";
import type { MembershipMutation } from "@/admin/membership/membership-intent";
import { addPendingChange } from "@/admin/membership/pending-changes";
import { addEventsToLocalCache } from "@/device/local-event-cache";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveRepositoryView } from "@/events/authority/resolve-repository";
import { REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import { openSampleServers } from "@/git/pool/sample-servers";
import type { OpenServers } from "@/git/push/read-refs-to-keep";
import type { Action } from "@/identity/accounts/action-runner";
import { eventStore } from "@/nostr/event-store";
import { person } from "../../../world/people";
import { saveRepositorySettings } from "./save-settings";

const [ada, ben] = [person("ada"), person("ben")];
/**
 * What the saves sent out, in order. Tests empty it after looking, with splice or by setting its
 * length, or the next check would count old events.
 */
const published: NostrEvent[] = [];
/**
 * Runs just before each signature. A test sets it to let something arrive after the save has
 * begun, and has to set it back if other tests follow.
 */
let whileSigning = () => {};

vi.mock("@/identity/accounts/action-runner", () => ({
  actionRunner: {
    // Runs the action at once as ada, without accounts or relays.
    run: (action: (...args: unknown[]) => Action, ...args: unknown[]) =>
      action(...args)({
        self: ada.pubkey,
        sign: async (template) => {
          whileSigning();
          return ada.sign(template);
        },
        // Only takes note of the event. It isn't added to the event store, so a later save in the
        // same test still starts from the old announcement.
        publish: async (event) => {
          published.push(event);
        },
      }),
  },
}));

vi.mock("@/git/push/push-ref-update", () => import("@/git/pool/sample-servers"));
/**
 * The branches that a sample server reports: main at the commit of forty ones. Tests compare
 * signed states with this.
 */
const refsAt = () => ({ "refs/heads/main": "1".repeat(40) });

const people = [ada.pubkey, ben.pubkey];
/**
 * The identifier and the maintainers are always the first two tags, which is why tests keep them
 * with slice(0, 2) and replace the rest.
 */
const announcementBy = (author: typeof ada, created_at: number, ...tags: string[][]) =>
  author.sign({
    kind: REPO_ANNOUNCEMENT_KIND,
    created_at,
    tags: [["d", "docs"], ["maintainers", ...people], ...tags],
    content: "",
  });
const noMembership: MembershipMutation = {
  enabled: true,
  deliveryBlocked: false,
  pendingIntent: undefined,
  waitingFor: undefined,
  failure: undefined,
  clearFailure: () => {},
  // Fails a test that changes the membership without meaning to.
  mutate: () => Promise.reject(new Error("nobody's role changes")),
};
/** Saves while the relays hold this announcement of the repository, and nothing else is changed. */
const saveFields = (
  repo: RepositoryView,
  own: NostrEvent,
  tags: string[][],
  openServers: OpenServers = async () => undefined,
  shown = repo,
) =>
  saveRepositorySettings(
    {
      repo,
      shown,
      servedHeadRef: undefined,
      pubkey: ada.pubkey,
      membership: noMembership,
      openServers,
      // Stands in for the check with the relays, and hands the given announcement to the write as
      // the newest one known.
      execute: (_request, write) =>
        write({ actorEvent: own, winner: own, repositoryRelays: [], focusedOutboxRelays: [] }),
    },
    {
      fields: { content: "", tags },
      announcementId: own.id,
      roster: undefined,
      branch: undefined,
      stateId: undefined,
    },
  );

test("a save counts though a colleague's clock runs ahead, and takes back no name that they gave meanwhile", async () => {
  const now = Math.floor(Date.now() / 1000);
  const own = announcementBy(ada, 1000, ["name", "Old"]);
  // Five minutes ahead, so that this announcement stays newer than whatever ada signs now.
  const colleagues = announcementBy(ben, now + 300, ["name", "New"]);
  for (const event of [own, colleagues]) eventStore.add(event);
  const repo = resolveRepositoryView([own, colleagues], ada.pubkey, "docs");
  if (!repo) throw new Error("no repository");
  // Sends the name as the page shows it, which is ben's "New" and not ada's own "Old", and changes
  // only the labels.
  const save = () => saveFields(repo, own, [...own.tags.slice(0, 2), ["name", repo.name], ["t", "manual"]]);
  await save();
  const [saved] = published.splice(0);
  // Resolved again from what was published: the label counts although ben's announcement has the
  // later time, and his name is still the one shown.
  const after = saved && resolveRepositoryView([saved, colleagues], ada.pubkey, "docs");
  expect(after).toMatchObject({ name: "New", labels: ["manual"] });

  // A third name arrives after the save has started but before it is signed. Publishing would then
  // rest on an outdated view, so it has to be refused.
  whileSigning = () => void eventStore.add(announcementBy(ben, now + 301, ["name", "Newest"]));
  await expect(save()).rejects.toThrow(/changed after this operation/);
  expect(published).toEqual([]);
  whileSigning = () => {};
});

/**
 * The three differ only in the host, so hasCommit can tell them apart by the whole address.
 */
const [oldServer, newServer, colleagues] = ["old", "new", "ben"].map(
  (name) => `https://${name}.example/${ada.npub}/lake.git`,
);
// The columns are the case, the servers that have the commit, whether ada has signed a state, and
// whether the save goes through. In the third row the new server has the commit, so one
// announcement is published; in the second only the old server and ben's have it, so none is.
test.each([
  ["refused while only the old one has branches, whose signer is gone", [oldServer], false, false],
  ["refused while only a colleague's has the code beside the old one", [oldServer, colleagues], true, false],
  ["made once the new one has the code", [oldServer, newServer], true, true],
  ["made where the old one has lost the code", [colleagues], true, true],
])("a move to another git server is %s", async (_, having, isSigned, isMade) => {
  const announce = (author: typeof ada, clone = "") =>
    author.sign({
      kind: REPO_ANNOUNCEMENT_KIND,
      created_at: 1000,
      tags: [
        ["d", "lake"],
        ["maintainers", ...people],
        ["clone", clone],
      ],
    });
  const own = announce(ada, oldServer);
  const state = [
    ["d", "lake"],
    ["refs/heads/main", "1".repeat(40)],
  ];
  eventStore.add(own);
  if (isSigned) eventStore.add(ada.sign({ kind: REPO_STATE_KIND, created_at: 1000, tags: state }));
  const repo = resolveRepositoryView([own, announce(ben, colleagues)], ada.pubkey, "lake");
  if (!repo) throw new Error("no repository");
  const openServers = openSampleServers({ refsAt, hasCommit: (url) => having.includes(url) });
  // The saved tags are those of a like announcement that names the new server in place of the old
  // one.
  const save = saveFields(repo, own, announce(ada, newServer).tags, openServers);
  await (isMade ? save : expect(save).rejects.toThrow(/new git servers don’t have all/));
  expect(published.splice(0)).toHaveLength(isMade ? 1 : 0);
});

test("whoever saves the settings signs what somebody gone had pushed first: git servers may go back to older branches, and new ones begin with these", async () => {
  const by = (author: typeof ada, kind: number, ...tags: string[][]) =>
    author.sign({ kind, created_at: 1000, tags: [["d", "creek"], ...tags], content: "" });
  const clone = (...servers: (string | undefined)[]) => ["clone", ...servers.map(String)];
  const own = by(ada, REPO_ANNOUNCEMENT_KIND, ["maintainers", ...people], clone(oldServer));
  // What ada signed herself is older than what the server has: her main is at the twos, the
  // server's at the ones.
  const older = by(ada, REPO_STATE_KIND, ["refs/heads/main", "2".repeat(40)]);
  for (const event of [own, older]) eventStore.add(event);
  // Deletes ben's announcement, so he no longer speaks for the repository, though ada's list still
  // names him.
  const deletion = by(ben, 5, ["a", `${REPO_ANNOUNCEMENT_KIND}:${ben.pubkey}:creek`]);
  const repo = resolveRepositoryView([own, deletion], ada.pubkey, "creek");
  if (!repo) throw new Error("no repository");
  // The old server has every commit, the new one only those that begin with 2. It thus lacks the
  // commit that main is at on the server.
  const hasCommit = (url: string, id: string) => url === oldServer || id.startsWith("2");
  const saveWith = (...servers: (string | undefined)[]) =>
    saveFields(
      repo,
      own,
      [...own.tags.slice(0, 2), clone(...servers)],
      openSampleServers({ refsAt, hasCommit }),
    );
  // With the new server alone nobody named would have main's present commit, so the move is
  // refused.
  await expect(saveWith(newServer)).rejects.toThrow(/main is missing/);
  // As long as the old server stays in the list, the save goes through, with or without the new
  // one beside it.
  for (const servers of [[oldServer], [oldServer, newServer]]) {
    await saveWith(...servers);
    // The state with the server's commit has to come first, then the announcement with the
    // servers. The last tag of each event is enough to tell them apart.
    expect(published.splice(0).map((event) => event.tags.at(-1))).toEqual([
      ["refs/heads/main", "1".repeat(40)],
      clone(...servers),
    ]);
  }
});

test("whoever brings in another git server signs what a colleague pushed last, who may go next, though their own copy names nobody", async () => {
  const by = (author: typeof ada, kind: number, ...tags: string[][]) =>
    author.sign({ kind, created_at: 1000, tags: [["d", "brook"], ...tags], content: "" });
  const own = by(ada, REPO_ANNOUNCEMENT_KIND, ["maintainers", ...people], ["clone", String(oldServer)]);
  const ofBen = by(ben, REPO_ANNOUNCEMENT_KIND, ["maintainers", ...people]);
  for (const event of [own, by(ben, REPO_STATE_KIND, ["refs/tags/v1", "1".repeat(40)])])
    eventStore.add(event);
  // One view is resolved from ada's announcement alone, the other from both and with ben selected.
  // They go into the save separately, as repo and shown.
  const copy = resolveRepositoryView([own], ada.pubkey, "brook");
  const shown = resolveRepositoryView([own, ofBen], ben.pubkey, "brook");
  if (!copy || !shown) throw new Error("no repository");
  const tags = [...own.tags.slice(0, 2), ["clone", String(oldServer), String(newServer)]];
  await saveFields(copy, own, tags, openSampleServers({ refsAt }), shown);
  // The state that ada signs takes over the tag ben had pushed, and goes out before the
  // announcement that names the new server.
  expect(published.splice(0).map((event) => event.tags.at(-1))).toEqual([
    ["refs/tags/v1", "1".repeat(40)],
    tags.at(-1),
  ]);
});

test("what another window saved a moment ago is not overwritten, though no relay has told of it", async () => {
  const own = ada.sign({ kind: REPO_ANNOUNCEMENT_KIND, created_at: 1000, tags: [["d", "pond"]] });
  const repo = resolveRepositoryView([own], ada.pubkey, "pond");
  if (!repo) throw new Error("no repository");
  eventStore.add(own);
  // The newer announcement is only in the device's cache, not in the event store, so the save can
  // notice it only by reading that cache.
  await addEventsToLocalCache([ada.sign({ ...own, created_at: 2000, tags: [...own.tags, ["t", "frogs"]] })]);
  await expect(saveFields(repo, own, own.tags)).rejects.toThrow(/changed after this operation/);
  expect(published).toEqual([]);
});

test("whoever was invited a moment ago stays invited when something else is saved", async () => {
  const own = ada.sign({
    kind: REPO_ANNOUNCEMENT_KIND,
    created_at: 1000,
    content: "",
    tags: [["d", "site"]],
  });
  const repo = resolveRepositoryView([own], ada.pubkey, "site");
  if (!repo) throw new Error("no repository");
  eventStore.add(own);
  const signedAt = Date.now();
  // One second ahead of the clock, so a save that simply took the present time would be older than
  // the invitation.
  const created_at = Math.floor(signedAt / 1000) + 1;
  const invitation = ada.sign({ ...own, created_at, tags: [...own.tags, ["m", ben.pubkey, "1001"]] });
  // The invitation is known only as a pending change; the event store still has the announcement
  // without it.
  addPendingChange({ announcement: invitation, signedAt });
  await saveFields(repo, own, [...own.tags, ["name", "Site"]]);
  const [saved] = published.splice(0);
  // The fields handed to the save had no "m" tag, so it must have been carried over from the
  // pending invitation.
  expect(saved?.tags).toEqual([
    ["d", "site"],
    ["name", "Site"],
    ["m", ben.pubkey, "1001"],
  ]);
  // Has to be newer than the invitation: of two replaceable events by one author, the later one is
  // kept.
  expect(saved?.created_at).toBeGreaterThan(created_at);
});

test("a new default branch never takes back what somebody pushed while the maintainer approved it", async () => {
  const announcements = [ada, ben].map((author) => announcementBy(author, 1000));
  const shown = resolveRepositoryView(announcements, ada.pubkey, "docs");
  const repo = resolveRepositoryView(announcements.slice(0, 1), ada.pubkey, "docs"); // their own copy may name nobody
  if (!shown || !repo) throw new Error("no repository");
  // All states here have the same branches and HEAD; only the time and the commit of main differ.
  // HEAD comes last, where the checks look for it.
  const stateAt = (created_at: number, commit: string) =>
    ben.sign({
      kind: REPO_STATE_KIND,
      created_at,
      content: "",
      tags: [
        ["d", "docs"],
        ["refs/heads/main", commit.repeat(40)],
        ["refs/heads/next", "3".repeat(40)],
        ["HEAD", "ref: refs/heads/main"],
      ],
    });
  const before = stateAt(1000, "1");
  eventStore.add(before);

  // The callback runs inside the change of membership, which is to say between the start of the
  // save and the signing of the new branch.
  const save = (whileChanging: () => void) =>
    saveRepositorySettings(
      {
        repo,
        shown,
        servedHeadRef: undefined,
        pubkey: ada.pubkey,
        openServers: async () => undefined,
        // The save starts from ben's first state, whose id is also handed over below as the one
        // the person saw.
        execute: (_request, write) =>
          write({ actorEvent: undefined, winner: before, repositoryRelays: [], focusedOutboxRelays: [] }),
        membership: {
          ...noMembership,
          mutate: async () => {
            whileChanging();
            return before;
          },
        },
      },
      {
        fields: undefined,
        announcementId: "",
        roster: { addPubkeys: [person("elif").pubkey], removePubkeys: [] },
        branch: "next",
        stateId: before.id,
      },
    );
  await save(() => {});
  // Without fields there is no announcement to publish, only the state with its new HEAD.
  expect(published.map(({ tags }) => tags.at(-1))).toEqual([["HEAD", "ref: refs/heads/next"]]);
  published.length = 0;
  // Newer and signed by somebody else, but with the same branches. Nothing was pushed, so the save
  // must still go through.
  const repeated = ada.sign({ ...before, created_at: 1500 }); // as whoever removes its author does
  await save(() => void eventStore.add(repeated));
  expect(published.map(({ tags }) => tags.at(-1))).toEqual([["HEAD", "ref: refs/heads/next"]]);
  eventStore.remove(repeated);
  published.length = 0;
  // Moves main from the ones to the twos, which a state based on the earlier one would undo.
  const push = () => void eventStore.add(stateAt(2000, "2"));
  await expect(save(push)).rejects.toThrow(/changed after this operation/);
  // Signing the same content gives the same id, so this finds the event that push added. The first
  // state is put back because the newer one had taken its place in the store.
  eventStore.remove(stateAt(2000, "2"));
  eventStore.add(before);
  // The same push, now at the last moment: after the membership has changed and while the new
  // state is being signed.
  whileSigning = push;
  await expect(save(() => {})).rejects.toThrow(/changed after this operation/);
  expect(published).toEqual([]);
});
