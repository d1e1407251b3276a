import type { MembershipIntent } from "./membership-intent";

export const inviting = (pubkey: string): MembershipIntent => ({
  type: "update-roster",
  addPubkeys: [pubkey],
  removePubkeys: [],
});

export const removing = (pubkey: string): MembershipIntent => ({
  type: "update-roster",
  addPubkeys: [],
  removePubkeys: [pubkey],
});
