import type { NostrEvent } from "nostr-tools/pure";
import { expect, test } from "vitest";
import { RepositoryMembershipMutationRefusal } from "@/events/authority/membership-refusal";
import { A, announcement, B, C, D, E, F, repositoryOf } from "@/events/authority/test-announcements";
import { sampleEvent } from "@/events/sample-event";
import { isNewerEvent } from "@/lib/newest-first";
import { keepsRoles } from "./kept-roles";
import type { MembershipIntent } from "./membership-intent";
import { preflightMembershipIntent } from "./membership-preflight";
import { inviting, removing } from "./test-intents";

/** The same numbers for the same seed. */
function numbersFrom(seed: number): (below: number) => number {
  let state = Math.imul(seed, 2654435761);
  return (below) => {
    state = (Math.imul(state ^ (state >>> 15), 2246822507) + 0x9e3779b9) | 0;
    return (state >>> 8) % below;
  };
}

/** The repository as its relays have it. What people sign takes a while to arrive, and only the newest version stays. */
class SlowRelays {
  private readonly current = new Map([[A, announcement(A, "")]]);
  private onTheirWay: { event: NostrEvent; arrivesAt: number }[] = [];
  /** Each version, with the one that its author's device knew. */
  readonly signed = new Map<NostrEvent, NostrEvent | undefined>();

  change(actor: string, intent: MembershipIntent, now: number, arrivesAt = now): void {
    const announcements = this.announcements;
    const { template } = preflightMembershipIntent(
      { view: repositoryOf(A, ...announcements), announcements, states: [], deletions: [] },
      { actor, intent, now, graspServers: [] },
    );
    const event = sampleEvent({ ...template, pubkey: actor });
    this.signed.set(event, this.current.get(actor));
    this.onTheirWay.push({ event, arrivesAt });
  }

  pass(time: number): void {
    for (const { event } of this.onTheirWay.filter(({ arrivesAt }) => arrivesAt <= time)) {
      const current = this.current.get(event.pubkey);
      if (!current || isNewerEvent(event, current)) this.current.set(event.pubkey, event);
    }
    this.onTheirWay = this.onTheirWay.filter(({ arrivesAt }) => arrivesAt > time);
  }

  get announcements(): NostrEvent[] {
    return [...this.current.values()];
  }

  /** Whether the newest version of its author goes back to this one. */
  isBuiltUpon(event: NostrEvent): boolean {
    let version = this.current.get(event.pubkey);
    while (version && version !== event) version = this.signed.get(version);
    return version === event;
  }
}

test("however the changes of several devices cross, the lead can go on, and each lost change is noticed", {
  timeout: 120_000, // it plays hundreds of stories
}, () => {
  const outcomes = { kept: 0, lost: 0 };
  for (let seed = 1; seed <= 200; seed++) {
    const pick = numbersFrom(seed);
    const relays = new SlowRelays();
    for (let now = 10_000; now < 10_200; now += 10) {
      relays.pass(now);
      const actor = [A, A, B, C, D, E][pick(6)] ?? A;
      const target = [B, C, D, E][pick(4)] ?? B;
      const intent: MembershipIntent =
        actor === A
          ? (pick(4) === 0 ? removing : inviting)(target)
          : { type: pick(4) === 0 ? "leave" : "accept" };
      try {
        relays.change(actor, intent, now + pick(5), now + pick(40));
      } catch (error) {
        expect(error).toBeInstanceOf(RepositoryMembershipMutationRefusal);
      }
    }
    relays.pass(Number.POSITIVE_INFINITY);

    for (const event of relays.signed.keys()) {
      const newest = relays.announcements.find(({ pubkey }) => pubkey === event.pubkey);
      const isBuiltUpon = relays.isBuiltUpon(event);
      expect.soft(newest && keepsRoles(event, newest), `seed ${seed}`).toBe(isBuiltUpon);
      outcomes[isBuiltUpon ? "kept" : "lost"]++;
    }
    const invite = () => relays.change(A, inviting(F), 20_000);
    expect.soft(invite, `seed ${seed}`).not.toThrow();
  }
  expect(outcomes.kept).toBeGreaterThan(300);
  expect(outcomes.lost).toBeGreaterThan(50);
});
