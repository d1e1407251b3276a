/*
 * Turns a repository announcement into a form that people can edit, and the edited form back into
 * content and tags. settingsFormOf sorts clone URLs and relays by whether they belong to a GRASP
 * server, and announcementFields joins the groups again, so the two have to change together. In
 * between, changedFields compares forms as they would be saved, and mergeSettings builds on it to
 * bring in a newer announcement. Nothing is stored or published here.
 */
import { npubEncode } from "nostr-tools/nip19";
import type { NostrEvent } from "nostr-tools/pure";
import {
  getRepoCloneUrls,
  getRepoDescription,
  getRepoName,
  getRepoRelays,
  getRepoWebUrls,
} from "@/events/repository/announcement";
import {
  alternativeText,
  earliestUniqueCommitOf,
  MEMBERSHIP_TAG_NAMES,
} from "@/events/repository/announcement-builder";
import { BEFORE_JOINING } from "@/events/repository/before-joining";
import {
  buildUpstreamTags,
  emptyUpstreamEntry,
  getRepoUpstreams,
  hasUpstreamValue,
  type UpstreamEntry,
  upstreamMatchesRepo,
} from "@/events/repository/upstreams";
import { tagValue, tagValues } from "@/events/tag-values";
import { getGraspServiceAddress, isGraspCloneUrl } from "@/lib/grasp-clone-url";
import { graspCloneUrl, graspServiceListIncludes, graspServiceWsUrl } from "@/lib/grasp-service-address";
import { unique } from "@/lib/sets";

/** What a maintainer edits of their announcement; everything else of it is carried over as it is. */
export interface SettingsForm {
  readonly name: string;
  readonly description: string;
  readonly websites: readonly string[];
  readonly topics: readonly string[];
  /**
   * Empty when the announcement marks no such commit; saving it empty drops the marked tag.
   */
  readonly earliestUniqueCommit: string;
  /** The first one; others stay. */
  readonly upstream: UpstreamEntry;
  readonly graspServers: readonly string[];
  readonly otherRelays: readonly string[];
  readonly otherGitServers: readonly string[];
  /**
   * Whole tags, each with its name as the first element.
   */
  readonly customTags: readonly (readonly string[])[];
}

export type SettingsField = keyof SettingsForm;

/**
 * The Record type makes the compiler demand a label for every field that is added to the form.
 */
export const FIELD_LABELS: Record<SettingsField, string> = {
  name: "Name",
  description: "Description",
  websites: "Website",
  topics: "Topics",
  earliestUniqueCommit: "Earliest unique commit",
  upstream: "Upstream repository",
  graspServers: "GRASP servers",
  otherRelays: "Other relays",
  otherGitServers: "Other git servers",
  customTags: "Custom tags",
};

/** The tags that the other fields of the form make: no custom tag may take their place unseen. */
export const KNOWN_ANNOUNCEMENT_TAGS: ReadonlySet<string> = new Set([
  ...["d", "name", "description", "clone", "relays", "alt", "r", "web", "t", "u"],
  ...MEMBERSHIP_TAG_NAMES,
  BEFORE_JOINING,
]);

export function settingsFormOf(announcement: NostrEvent): SettingsForm {
  const cloneUrls = getRepoCloneUrls(announcement);
  // URLs without a GRASP address fall out through the empty array. Two people's copies on one
  // server give that server once.
  const graspServers = unique(cloneUrls.flatMap((url) => getGraspServiceAddress(url) ?? []));
  return {
    name: getRepoName(announcement),
    description: getRepoDescription(announcement),
    websites: getRepoWebUrls(announcement),
    topics: tagValues(announcement, "t"),
    earliestUniqueCommit: earliestUniqueCommitOf(announcement) ?? "",
    upstream: getRepoUpstreams(announcement)[0] ?? emptyUpstreamEntry,
    graspServers,
    otherRelays: getRepoRelays(announcement).filter((url) => !graspServiceListIncludes(url, graspServers)),
    otherGitServers: cloneUrls.filter((url) => !isGraspCloneUrl(url)),
    customTags: announcement.tags.filter(([name = ""]) => !KNOWN_ANNOUNCEMENT_TAGS.has(name)),
  };
}

/** For people to read. */
export function settingText(form: SettingsForm, field: SettingsField): string {
  // Reads the value from the tag that would be saved, so an upstream that makes no tag shows as an
  // empty text.
  if (field === "upstream") return buildUpstreamTags([form.upstream])[0]?.[1] ?? "";
  if (field === "customTags") return form.customTags.map((tag) => tag.join(" ")).join(", ");
  const value = form[field];
  return typeof value === "string" ? value : value.join(", ");
}

/** As it is saved: spaces around a text are no change. */
function savedValue(form: SettingsForm, field: SettingsField): string {
  // Lists are compared as JSON, so putting the same topics in another order counts as a change.
  // The upstream is compared by the tags it would make.
  const value = form[field];
  if (field === "upstream") return JSON.stringify(buildUpstreamTags([form.upstream]));
  return JSON.stringify(typeof value === "string" ? value.trim() : value);
}

export function changedFields(from: SettingsForm, to: SettingsForm): SettingsField[] {
  // The keys come from the first form alone, so both forms must have all fields set, even where
  // they are empty.
  const fields = Object.keys(from) as SettingsField[];
  return fields.filter((field) => savedValue(from, field) !== savedValue(to, field));
}

/**
 * The form after another version of the announcement has come from elsewhere: what was left alone here shows the new
 * version. Where both sides changed a field, the person has to decide.
 */
export function mergeSettings(
  before: SettingsForm,
  edited: SettingsForm,
  newest: SettingsForm,
): { readonly form: SettingsForm; readonly conflicts: readonly SettingsField[] } {
  // Edits are measured against the version the person started from, not against the newest one.
  // From "Docs", an edit to "Handbook" is kept when only the description changed elsewhere; if the
  // name became "Manual" there, "Handbook" still stays in the form, but the name is reported as a
  // conflict.
  const editedHere = changedFields(before, edited);
  const kept = Object.fromEntries(editedHere.map((field) => [field, edited[field]]));
  const changedThere = new Set(changedFields(before, newest));
  // Without this comparison, the same edit made on both sides would be reported as a conflict.
  const differing = new Set(changedFields(edited, newest));
  return {
    form: { ...newest, ...kept },
    conflicts: editedHere.filter((field) => changedThere.has(field) && differing.has(field)),
  };
}

/** Whether others can reach the repository's code and events. */
export function isInfrastructureComplete({
  graspServers,
  otherRelays,
  otherGitServers,
}: SettingsForm): boolean {
  // A GRASP server is enough alone, since it adds both a clone URL and a relay to the
  // announcement. Otherwise both kinds are needed: two other relays without a git server are not
  // complete.
  return graspServers.length > 0 || (otherRelays.length > 0 && otherGitServers.length > 0);
}

/** An announcement may name a colleague's copy, which stands at another address of the same server. */
function graspCloneUrls(announcement: NostrEvent, { graspServers }: SettingsForm): string[] {
  const npub = npubEncode(announcement.pubkey);
  const identifier = encodeURIComponent(tagValue(announcement, "d") ?? "");
  return graspServers.flatMap((server) => {
    // All URLs that the announcement already names at this server stay as they are. Only a server
    // without one, such as one just added in the form, gets an address made from the author's key
    // and the identifier.
    const named = getRepoCloneUrls(announcement).filter((url) => getGraspServiceAddress(url) === server);
    return named.length > 0 ? named : [graspCloneUrl(server, npub, identifier)];
  });
}

/** The upstream to save: none where the text names this very repository. */
function savedUpstream(
  announcement: NostrEvent,
  form: SettingsForm,
  repoCloneUrls: readonly string[],
): UpstreamEntry | undefined {
  const { pubkey } = announcement;
  // Includes the addresses this very save would announce, so an upstream that points to a server
  // added in the same edit is recognised as the repository itself.
  const own = [...repoCloneUrls, ...graspCloneUrls(announcement, form), ...form.otherGitServers];
  const isOwn = upstreamMatchesRepo(form.upstream, pubkey, tagValue(announcement, "d") ?? "", own);
  return hasUpstreamValue(form.upstream) && !isOwn ? form.upstream : undefined;
}

/** The announcement's new text and tags; membership and all that the form doesn't show come from the newest version. */
export function announcementFields(
  announcement: NostrEvent,
  form: SettingsForm,
  repoCloneUrls: readonly string[],
): { content: string; tags: string[][] } {
  const name = form.name.trim();
  const commit = form.earliestUniqueCommit.trim();
  const upstream = savedUpstream(announcement, form, repoCloneUrls);
  // An empty list makes no tag at all, rather than one that holds only its name.
  const listTag = (tag: string, values: readonly string[]) => (values.length > 0 ? [[tag, ...values]] : []);
  // Only this one tag is replaced by the form's commit. Other "r" tags, with or without a mark,
  // are carried over.
  const euc = announcement.tags.find(([tag, value, mark]) => tag === "r" && value && mark === "euc");
  const [firstUpstream] = getRepoUpstreams(announcement);
  // The parsed upstream doesn't lead back to its tag, so the tag is found again by its value.
  // Without an upstream nothing is found, and all "u" tags stay.
  const shownUpstream = announcement.tags.find(
    (tag) =>
      tag[0] === "u" &&
      firstUpstream &&
      tag[1]?.trim() === (firstUpstream.repository ?? firstUpstream.gitUrl),
  );
  // Compares by identity, not by content: the tag left out must be the very array from this
  // announcement. A second tag with equal values is kept.
  const others = (tagName: string, shown: readonly string[] | undefined) =>
    announcement.tags.filter((tag) => tag[0] === tagName && tag !== shown);
  // The order of the tags is fixed here, whatever it was before. Custom tags without a name are
  // dropped, and the last step copies each tag, so that changing the result can't alter the
  // announcement or the form.
  return {
    content: "",
    tags: [
      ["d", tagValue(announcement, "d") ?? ""],
      ["name", name],
      ["description", form.description.trim()],
      ...listTag("clone", [...graspCloneUrls(announcement, form), ...form.otherGitServers]),
      ...listTag("relays", [...form.graspServers.map(graspServiceWsUrl), ...form.otherRelays]),
      ["alt", alternativeText(name)],
      ...(commit ? [["r", commit, "euc"]] : []),
      ...others("r", euc),
      ...others(BEFORE_JOINING, undefined),
      ...announcement.tags.filter(([tag = ""]) => MEMBERSHIP_TAG_NAMES.has(tag)),
      ...form.websites.map((url) => ["web", url]),
      ...form.topics.map((topic) => ["t", topic]),
      ...buildUpstreamTags(upstream ? [upstream] : []),
      ...others("u", shownUpstream),
      ...form.customTags.filter(([tag]) => tag),
    ].map((tag) => [...tag]),
  };
}
