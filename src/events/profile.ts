import { getOrComputeCachedValue } from "applesauce-core/helpers/cache";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { readableName } from "@/lib/readable-name";
import { isHttpUrl, isInReadersNetwork } from "@/lib/safe-url";

const NAME_FIELDS = ["name", "display_name", "displayName", "username"] as const;
const TEXT_FIELDS = ["about", "website", "nip05", "lud06", "lud16"] as const;

/** Names stand among other texts. These signs would break lines there, or turn what follows them around. */
const SIGNS_THAT_REACH_OUT = /[\p{Cc}\u2028\u2029\u202a-\u202e\u2066-\u2069]+/gu;

/** What someone says of themselves. Only texts are taken over, and web addresses where pictures are named. */
export type Profile = Partial<
  Record<(typeof NAME_FIELDS)[number] | (typeof TEXT_FIELDS)[number] | "picture" | "banner", string>
>;

const ProfileSymbol = Symbol.for("brambleport-profile");

export function readProfile(event: NostrEvent): Profile | undefined {
  return getOrComputeCachedValue(event, ProfileSymbol, () => parseProfile(event.content));
}

/** Where a person can be paid over lightning: an address, or the older encoded form of one. */
export function lightningAddressOf(profile: Profile | undefined): string | undefined {
  return profile?.lud16?.trim() || profile?.lud06?.trim() || undefined;
}

function parseProfile(content: string): Profile | undefined {
  const fields = parseObject(content);
  if (fields === undefined) return undefined;
  const textOf = (field: string) => {
    const value: unknown = Reflect.get(fields, field);
    return typeof value === "string" && value !== "" ? value : undefined;
  };
  const webAddressOf = (field: string) => {
    const url = textOf(field)?.trim();
    return url !== undefined && isHttpUrl(url) && !isInReadersNetwork(url) ? url : undefined;
  };
  const profile: Profile = {};
  for (const field of NAME_FIELDS) {
    const name = readableName(textOf(field)?.replace(SIGNS_THAT_REACH_OUT, " ") ?? "");
    if (name) profile[field] = name;
  }
  for (const field of TEXT_FIELDS) {
    const text = textOf(field);
    if (text !== undefined) profile[field] = text;
  }
  const picture = webAddressOf("picture") ?? webAddressOf("image");
  const banner = webAddressOf("banner");
  if (picture !== undefined) profile.picture = picture;
  if (banner !== undefined) profile.banner = banner;
  return profile;
}

function parseObject(text: string): object | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return typeof value === "object" && value !== null ? value : undefined;
  } catch {
    return undefined;
  }
}
