import { describe, expect, it } from "vitest";
import { RepositoryMembershipMutationRefusal } from "./membership-refusal";
import {
  closeRoleRecordTag,
  deferredRoleRecordTag,
  endedRoleRecordTag,
  parseRoleRecord,
  parseRoleRecords,
  type RoleRecord,
  roleRecordStateAt,
  roleRecordTagStatus,
  roleTagFromDraft,
} from "./role-record";
import { A, announcement, B, roleTags } from "./test-announcements";

function record(text: string, author = A): RoleRecord {
  const parsed = parseRoleRecord(author, roleTags(text)[0] ?? []);
  if (!parsed) throw new Error(`no record: ${text}`);
  return parsed;
}

describe("role tags by author A", () => {
  it.each([
    ["m B", "active"],
    ["m B 100", "active"],
    ["o B 100 200 300", "active"],
    ["M B 100 200", "inactive"],
    ["m B 100 defer", "inactive"],
    ["m A 100 defer", "invalid-self-defer"],
    ["m B defer", "malformed"],
    ["m B 100 defer 300", "malformed"],
    ["m B -5", "malformed"],
    ["m B 1.5", "malformed"],
    ["m B 9007199254740992", "malformed"],
    [`m ${"B".repeat(64)}`, "malformed"],
    ["m", "malformed"],
    ["x B", "malformed"],
  ])("%s is %s", (text, status) => {
    expect(roleRecordTagStatus(A, roleTags(text)[0] ?? [])).toBe(status);
  });

  it("takes no empty boundary for the time 0", () => {
    expect(parseRoleRecord(A, ["m", B, ""])).toBeUndefined();
  });
});

describe("state of a record", () => {
  it.each([
    ["m B", { 0: "active" }],
    ["m B 100", { 99: "inactive", 100: "active" }],
    ["m B 100 200", { 99: "inactive", 150: "active", 200: "inactive" }],
    ["m B 100 200 300", { 250: "inactive", 300: "active" }],
    ["m B 100 defer", { 99: "inactive", 100: "unknown" }],
  ])("%s", (text, states) => {
    for (const [time, state] of Object.entries(states))
      expect([time, roleRecordStateAt(record(text), Number(time))]).toEqual([time, state]);
  });
});

describe("rewriting a record at 500", () => {
  it.each([
    ["m B", "m B 0 500", "m B", "m B 0 defer"],
    ["m B 100", "m B 100 500", "m B 100", "m B 100 defer"],
    ["m B 100 200", "m B 100 200", "m B 100 200 500", "m B 100 200"],
  ])("%s: closed %s, in force %s, deferred %s", (text, closed, inForce, deferred) => {
    expect([
      closeRoleRecordTag(record(text), 500),
      endedRoleRecordTag(record(text), 500),
      deferredRoleRecordTag(record(text)),
    ]).toEqual(roleTags(`${closed} | ${inForce} | ${deferred}`));
  });

  it("can't start a role again whose end nobody signed", () => {
    expect(() => endedRoleRecordTag(record("m B 100 defer"), 500)).toThrow(
      `${B} doesn’t say when their earlier role ended`,
    );
  });

  it("reads what was typed into the repair editor", () => {
    const row = { key: 1, role: "m", subject: ` ${B} `, boundaries: "1700000000, 1710000000 " } as const;
    expect(roleTagFromDraft(row)).toEqual(["m", B, "1700000000", "1710000000"]);
    expect(roleTagFromDraft({ ...row, boundaries: "" })).toEqual(["m", B]);
  });
});

describe("all records of an announcement", () => {
  it.each([
    ["m B | m C -1", "can’t be read"],
    ["m B 100 | m B", `two records with the role m about ${B}`],
    ["m A 100 defer", "can’t be read"],
  ])("refuses %s", (tags, reason) => {
    const read = () => parseRoleRecords(announcement(A, tags));
    expect(read).toThrow(RepositoryMembershipMutationRefusal);
    expect(read).toThrow(reason);
  });

  it("leaves out a self-defer on request", () => {
    const records = parseRoleRecords(announcement(A, "m A 100 defer | m A 300 | m B"), true);
    expect(records.map((r) => r.subject)).toEqual([A, B]);
  });
});
