import type { PatchEvent } from "./patch-event";
import { extractPatchDate } from "./patch-mail";

/** Who made a commit, and when, as git writes it down. */
export interface PatchIdentity {
  name: string;
  email: string;
  /** Unix seconds. */
  timestamp: number;
  timezone: string;
}

function identityTag({ event }: PatchEvent, role: "author" | "committer") {
  const [, name = "", email = "", time = "", timezone] = event.tags.find(([tag]) => tag === role) ?? [];
  const timestamp = /^\s*\d/.test(time) ? Number.parseInt(time, 10) : undefined;
  return { name, email, timestamp: Number.isSafeInteger(timestamp) ? timestamp : undefined, timezone };
}

/** Patches tell the time zone as git does, or in minutes east of Greenwich. */
function gitTimezone(text: string | undefined): string {
  if (text === undefined || /^[+-]\d{4}$/.test(text)) return text ?? "+0000";
  const minutes = Number.parseInt(text, 10);
  const [hours, rest] = [Math.trunc(Math.abs(minutes) / 60), Math.abs(minutes) % 60];
  if (Number.isNaN(minutes) || hours > 99) return "+0000";
  return `${minutes < 0 ? "-" : "+"}${String(hours).padStart(2, "0")}${String(rest).padStart(2, "0")}`;
}

/** What the patch says of its commit; undefined when it names nobody or no time. */
export function patchIdentity(patch: PatchEvent, role: "author" | "committer"): PatchIdentity | undefined {
  const { name, email, timestamp, timezone } = identityTag(patch, role);
  if (name === "" || timestamp === undefined) return undefined;
  return { name, email, timestamp, timezone: gitTimezone(timezone) };
}

/** When the patch was written, in Unix seconds: it fits what the repository held then. */
export function patchAuthorTimestamp(patch: PatchEvent): number {
  return (
    identityTag(patch, "author").timestamp || extractPatchDate(patch.event.content).seconds || patch.createdAt
  );
}
