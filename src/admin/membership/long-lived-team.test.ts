import "fake-indexeddb/auto";
import type { EventTemplate, NostrEvent } from "nostr-tools/pure";
import { afterEach, expect, test, vi } from "vitest";
import { authorisedMembersAt } from "@/events/authority/authority-at-time";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveRepositoryView } from "@/events/authority/resolve-repository";
import { leadToFollow } from "@/events/authority/succession";
import { REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import { newestStateOf } from "@/events/repository/counting-state";
import { getStateRefs, RepositoryStateFactory } from "@/events/repository/state-event";
import { openSampleServers } from "@/git/pool/sample-servers";
import { readRefsToKeep } from "@/git/push/read-refs-to-keep";
import { type Action, actionRunner } from "@/identity/accounts/action-runner";
import { deleteRepoAnnouncementAction } from "@/identity/actions/react-and-delete-actions";
import { unixNow } from "@/lib/newest-first";
import { seededRandom } from "@/lib/seeded-random";
import { without } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import type { CheckedReplaceables } from "@/repo/write-preflight/repository-preflight";
import { person } from "../../../world/people";
import { publishRepair } from "../advanced-repair/publish-repair";
import { buildAdvancedRepairAnnouncement } from "../advanced-repair/repair-announcement";
import { readRepairedBranches } from "../advanced-repair/repaired-branches";
import { changeMembership } from "./change-membership";
import type { MembershipIntent } from "./membership-intent";
import { invitedOrPresent } from "./own-list";
import { recordsUnderLead } from "./records-under-lead";
import { inviting, removing } from "./test-intents";

// Plays what people of a team press for some months, through the code behind the buttons. Whoever changes a rule of who
// belongs, or whose branches count, reads here which story it breaks; SEEDS=300 plays more of them. Left out is what is known to
// stay open: two who act at the same moment, a lead whom not everybody follows yet, two versions of a branch that have parted.

/** How relays and git servers take an event, and who is signed in. */
const world = vi.hoisted(() => ({ take: (_event: NostrEvent) => {}, self: "", relay: "wss://one.example" }));
vi.mock("@/nostr/outbox/outbox", async () => {
  const { BehaviorSubject } = await import("rxjs");
  const items$ = new BehaviorSubject<unknown[]>([]);
  const publish = async (event: NostrEvent) => {
    world.take(event);
    items$.next([{ id: event.id, relays: [{ url: world.relay, status: "success" }] }]);
  };
  return { outboxStore: { items$, publish } };
});
vi.mock("@/identity/accounts/action-runner", () => ({
  actionRunner: {
    run: (action: (...args: unknown[]) => Action, ...args: unknown[]) =>
      action(...args)({ self: world.self, sign, publish: async (event) => world.take(event) }),
  },
}));
vi.mock("./relay-view", () => ({
  loadMembershipRelayView: async (view: RepositoryView) => ({
    ...{ view, relayUrls: [world.relay], indexRelayUrls: [] },
    ...team.known,
  }),
  queryRelaysUntilDeadline: async () => team.known.announcements,
}));
vi.mock("@/nostr/read-before-write/ask-relays", () => ({ askRelays: async () => ({ events: [] }) }));
vi.mock("@/git/access/open-git-servers", () => ({
  openGitServers: (...args: Parameters<typeof openServers>) => openServers(...args),
}));
vi.mock("@/git/push/push-ref-update", () => import("@/git/pool/sample-servers"));

const PEOPLE = ["ada", "ben", "chioma", "dmitri"].map(person);
const nameOf = (pubkey: string) => PEOPLE.find((each) => each.pubkey === pubkey)?.name ?? pubkey;
const sign = async (template: EventTemplate) => {
  const signed = PEOPLE.find(({ pubkey }) => pubkey === world.self)?.sign(template);
  if (!signed) throw new Error("nobody is signed in");
  return signed;
};

/** The git servers: each commit is built on all before it. */
const openServers = openSampleServers({
  refsAt: () => team.served,
  hasCommit: () => true,
  historyOf: (id) => Array.from({ length: Number(id) }, (_, age) => commitId(Number(id) - age)),
});
const commitId = (place: number) => String(place).padStart(40, "0");

/** Who counted at a time. Whoever was invited then, and accepts later, may count since the invitation. */
interface Moment {
  readonly time: number;
  readonly invited: readonly string[];
  readonly members: readonly string[];
}

/** One repository, what people do there, and what relays and git servers have of it. */
class Team {
  /** What people did, in words. */
  readonly story: string[] = [];
  /** Where branches were pushed to, and what git servers have. */
  readonly pushed: Record<string, string> = {};
  served: Record<string, string> = {};
  lead = PEOPLE[0]?.pubkey ?? "";
  private readonly published: NostrEvent[] = [];
  private commits = 0;

  constructor(readonly identifier: string) {}

  get known() {
    const ofKind = (kind: number) => [...eventStore.getByFilters({ kinds: [kind], "#d": [this.identifier] })];
    return {
      announcements: ofKind(REPO_ANNOUNCEMENT_KIND),
      states: ofKind(REPO_STATE_KIND),
      deletions: this.published.filter(({ kind }) => kind === 5),
    };
  }
  get repo(): RepositoryView {
    const view = resolveRepositoryView(this.published, this.lead, this.identifier);
    if (!view) throw new Error("there is no repository");
    return view;
  }
  get state(): NostrEvent | undefined {
    return newestStateOf(this.repo.confirmedMaintainers, this.known.states);
  }
  look(time: number, invited = this.repo.invitedMaintainers): Moment {
    const members = [...authorisedMembersAt(this.repo.roleHistory, time)].sort();
    return { time, invited, members: without(members, invited) };
  }

  /** With each announcement and state, git servers look again at whose branches count. */
  take(event: NostrEvent): void {
    this.published.push(event);
    eventStore.add(event);
    if (event.kind === 5 || !this.state) return;
    this.served = Object.fromEntries(getStateRefs(this.state).map(({ name, commitId }) => [name, commitId]));
  }

  private async execute<Result>(write: (checked: CheckedReplaceables) => Promise<Result>): Promise<Result> {
    const actorEvent = this.known.announcements.find(({ pubkey }) => pubkey === world.self);
    return write({ actorEvent, winner: this.state, repositoryRelays: [], focusedOutboxRelays: [] });
  }
  async change(intent: MembershipIntent): Promise<void> {
    const page = { repo: this.repo, pool: undefined, relayUrls: [world.relay] };
    const account = { pubkey: world.self, signer: { signEvent: sign } } as never;
    await changeMembership({ ...page, account, execute: (_, write) => this.execute(write) }, intent);
  }
  /** In advanced repair. */
  async follow(lead: string): Promise<void> {
    const { repo } = this;
    const announcement = this.known.announcements.find(({ pubkey }) => pubkey === world.self);
    if (!announcement) return;
    const roleTags = recordsUnderLead(announcement, lead, repo, unixNow());
    const { simulated } = buildAdvancedRepairAnnouncement(announcement, roleTags, repo);
    const branches = await readRepairedBranches(repo, announcement, simulated, openServers);
    const { problem, onlyThere, leftBehind } = branches;
    expect({ problem, onlyThere, leftBehind }).toEqual({ problem: undefined, onlyThere: [], leftBehind: [] });
    await publishRepair({
      ...{ repo, announcement, roleTags, branches, servedHeadRef: undefined, needs: "most" },
      execute: (_, write) => this.execute(write),
      onPublished: () => {},
    });
  }
  async push(branch: string): Promise<void> {
    const { repo, state, identifier } = this;
    const kept = await readRefsToKeep(repo, state, openServers);
    const commit = commitId(++this.commits);
    this.pushed[`refs/heads/${branch}`] = commit;
    this.take(
      await sign(await RepositoryStateFactory.updateBranch(identifier, state, commit, branch, false, kept)),
    );
  }
  async delete(): Promise<void> {
    const own = this.known.announcements.find(({ pubkey }) => pubkey === world.self);
    if (own) await actionRunner.run(deleteRepoAnnouncementAction, own, "repo");
  }
}
let team: Team;

const DELETES = "deletes their copy";

interface Act {
  readonly by: string;
  readonly text: string;
  readonly run: () => Promise<void>;
}

/** What can be done now about one person, by the lead or by themselves. */
function possibleActs({ repo, lead, state }: Team, other: string): readonly Act[] {
  const name = nameOf(other);
  const push = (by: string, branch: string): Act => {
    return { by, text: `pushes ${branch}`, run: () => team.push(branch) };
  };
  const followAs = async (follower: string, next: string) => {
    world.self = follower;
    await team.follow(next);
  };
  const invite = async () => {
    await team.change(inviting(other));
    // Whose own copy still names somebody of the team is back at once, and is asked to follow the lead.
    if (leadToFollow(team.repo, other) === lead) await followAs(other, lead);
  };
  if (!invitedOrPresent(repo, lead).includes(other))
    return [{ by: lead, text: `invites ${name}`, run: invite }];
  const remove = { by: lead, text: `removes ${name}`, run: () => team.change(removing(other)) };
  if (!repo.confirmedMaintainers.includes(other))
    return [remove, { by: other, text: "accepts", run: () => team.change({ type: "accept" }) }];
  const takeLead = async () => {
    team.lead = other;
    for (const each of [other, ...without(repo.confirmedMaintainers, [other])]) await followAs(each, other);
  };
  // Whoever pushed last is asked to stay until somebody else has.
  const isLast = state?.pubkey === other;
  return [
    ...[push(lead, "main"), push(other, "main"), push(other, `of-${name}`), remove],
    { by: other, text: "leads from now on", run: takeLead },
    { by: other, text: DELETES, run: () => team.delete() },
    { by: lead, text: `${DELETES}, and ${name} leads from now on`, run: () => team.delete().then(takeLead) },
    ...(isLast ? [] : [{ by: other, text: "leaves", run: () => team.change({ type: "leave" }) }]),
  ];
}

afterEach(() => void vi.useRealTimers());

test("whoever comes, leads, pushes, goes and comes back: nothing is refused, no branch is lost, and the past stays", {
  timeout: 120_000, // it plays long stories
}, async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  for (let seed = 1; seed <= Number(process.env.SEEDS ?? 20); seed++) {
    const random = seededRandom(seed);
    const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)] as Item;
    team = new Team(`garden-${seed}`);
    world.take = (event) => team.take(event);
    world.self = team.lead;
    let now = 1_600_000_000;
    vi.setSystemTime(now * 1000);
    const tags = [
      ["d", team.identifier],
      ["clone", `https://one.example/${PEOPLE[0]?.npub}/${team.identifier}.git`],
      ["relays", world.relay],
    ];
    team.take(await sign({ kind: REPO_ANNOUNCEMENT_KIND, created_at: now, tags, content: "" }));
    await team.push("main");
    let past: Moment[] = [];
    for (let step = 0; step < 30; step++) {
      past.push(team.look(now + 3600));
      now += 7200;
      vi.setSystemTime(now * 1000);
      const act = pick(possibleActs(team, pick(PEOPLE.filter(({ pubkey }) => pubkey !== team.lead)).pubkey));
      team.story.push(`${nameOf(act.by)} ${act.text}`);
      world.self = act.by;
      const story = [`Seed ${seed}:`, ...team.story].join("\n");
      await act.run().catch((error: unknown) => {
        throw new Error(`${story}\n${error}`, { cause: error });
      });
      // Whoever goes signs no branches: git servers may go back until somebody else does.
      if (team.repo.confirmedMaintainers.includes(act.by)) expect(team.served, story).toEqual(team.pushed);
      if (act.text.startsWith(DELETES)) past = []; // with a copy goes what its owner said of the past
      expect(
        past.map(({ time, invited }) => team.look(time, invited)),
        story,
      ).toEqual(past);
    }
  }
});
