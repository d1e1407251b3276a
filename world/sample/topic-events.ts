/*
 * Turns the description of one topic into the signed Nostr events that people would have published
 * about it. `topicEvents` reads the topic's branch from git if it has one, signs the issue, pull
 * request or patches, and then adds likes, zaps, remarks and steps. Tags refer to other events by
 * id, and an id exists only after signing, so whatever is answered must be made before its
 * answers. `Setting` goes through nearly every function and supplies the time, the repository and
 * the relay. The events are returned to the caller, grouped as they were made and not sorted by
 * time.
 */
import type { NostrEvent } from "nostr-tools/pure";
import type { RepoCoordinate } from "../../src/events/coordinates";
import { sampleInvoice } from "../../src/events/discussion/sample-zap";
import {
  COMMENT_KIND,
  COVER_NOTE_KIND,
  ISSUE_KIND,
  LABEL_KIND,
  PATCH_KIND,
  PR_KIND,
  PR_UPDATE_KIND,
  REACTION_KIND,
  STATUS_CLOSED_KIND,
  STATUS_RESOLVED_KIND,
  ZAP_RECEIPT_KIND,
  ZAP_REQUEST_KIND,
} from "../../src/events/event-kinds";
import { git } from "../git";
import { patchMails } from "../patch-mails";
import { person } from "../people";
import type { Remark, Step, Topic, Zap } from "./talk";

/**
 * What the events of all topics in one repository have in common.
 */
export interface Setting {
  /** When the sample's "now" is, in unix seconds. */
  now: number;
  /**
   * The repository in which git commands run and from which patches are written.
   */
  folder: string;
  /**
   * Goes into the "r" tag of pull requests and patches.
   */
  rootCommit: string;
  /**
   * Listed together in a single "clone" tag.
   */
  cloneUrls: string[];
  /** Of every maintainer's announcement, the lead's first. */
  coordinates: RepoCoordinate[];
  /** A relay where all of this can be found. */
  relay: string;
}

/**
 * Rounded because part of a day may not come to whole seconds, which `created_at` in Nostr has to
 * be.
 */
const timeOf = ({ now }: Setting, daysAgo: number) => Math.round(now - daysAgo * 86_400);

/** "{ada}" becomes a mention of Ada. */
function withMentions(text: string): { content: string; mentioned: string[][] } {
  const mentioned: string[][] = [];
  // Only lower-case letters between braces count, so "{Ada}" stays as it is. Someone named twice
  // gets two tags.
  const content = text.trim().replace(/\{([a-z]+)\}/g, (_, name: string) => {
    mentioned.push(["p", person(name).pubkey]);
    return `nostr:${person(name).npub}`;
  });
  return { content, mentioned };
}

interface Branch {
  /** The branch's own commits, oldest first. */
  commits: string[];
  /**
   * The commit where the branch left main, itself not one of `commits`.
   */
  base: string;
  /** The commit that merged it into main, if any did. */
  mergedBy?: string;
}

async function readBranch({ folder }: Setting, branch: string): Promise<Branch> {
  // Names that begin with "patch/" are kept outside the ordinary branches: `patch/tidy` is read
  // from `refs/patch/tidy`, `tidy` from `refs/heads/tidy`.
  const ref = branch.startsWith("patch/") ? `refs/${branch}` : `refs/heads/${branch}`;
  const tip = await git(folder, ["rev-parse", ref]);
  // Each line holds a merge commit followed by its parents, so a line that ends with the tip is
  // the merge that brought this branch in as its last parent.
  const merges = (await git(folder, ["log", "--merges", "--format=%H %P", "main"])).split("\n");
  // `before` is the merge's first parent, main as it was just before. After a merge the tip is
  // part of main, so comparing with main itself would give the tip as the base and leave no
  // commits in between. An unmerged branch finds no line and is compared with main.
  const [mergedBy, before = "main"] = merges.find((line) => line.endsWith(tip))?.split(" ") ?? [];
  const base = await git(folder, ["merge-base", before, tip]);
  const commits = (await git(folder, ["rev-list", "--reverse", `${base}..${tip}`])).split("\n");
  return { commits, base, mergedBy };
}

function commonTags({ coordinates, relay }: Setting): string[][] {
  // A coordinate reads kind:pubkey:identifier, so the second part is the owner. The set tags an
  // owner once even if several coordinates are theirs.
  const owners = new Set(coordinates.map((coordinate) => coordinate.split(":")[1] ?? ""));
  return [
    ...coordinates.map((coordinate) => ["a", coordinate, relay]),
    ...[...owners].map((pubkey) => ["p", pubkey]),
  ];
}

const labelTags = (topic: Topic) => topic.labels.map((label) => ["t", label]);

function issueEvent(topic: Topic, setting: Setting): NostrEvent {
  const { content, mentioned } = withMentions(topic.text);
  return person(topic.author).sign({
    kind: ISSUE_KIND,
    created_at: timeOf(setting, topic.daysAgo),
    content,
    tags: [
      ...commonTags(setting),
      ["subject", topic.title],
      ["alt", `Git issue: ${topic.title}`],
      ...labelTags(topic),
      ...mentioned,
    ],
  });
}

/** What a pull request and each of its updates say of the code. */
function tipTags({ cloneUrls }: Setting, commit: string, base: string): string[][] {
  return [
    ["c", commit],
    ["clone", ...cloneUrls],
    ["merge-base", base],
  ];
}

function pullRequestEvent(topic: Topic, setting: Setting, branch: Branch): NostrEvent {
  const isUpdatedLater = topic.steps.some((step) => step.what === "update");
  // With commits a, b and c, a pull request that has an update step starts out at a, and the
  // update then names c. Without such a step it names c at once.
  const tip = branch.commits.at(isUpdatedLater ? 0 : -1) ?? "";
  const { content, mentioned } = withMentions(topic.text);
  return person(topic.author).sign({
    kind: PR_KIND,
    created_at: timeOf(setting, topic.daysAgo),
    content,
    tags: [
      ...commonTags(setting),
      ["r", setting.rootCommit],
      ["subject", topic.title],
      ...labelTags(topic),
      ...tipTags(setting, tip, branch.base),
      ["branch-name", topic.branch ?? ""],
      ["alt", `Git pull request: ${topic.title}`],
      ...mentioned,
    ],
  });
}

/** One event for each mail that `git format-patch` writes, each a reply to the one before. */
async function patchEvents(topic: Topic, setting: Setting, { base, commits }: Branch): Promise<NostrEvent[]> {
  const events: NostrEvent[] = [];
  // Each patch is dated one second after the one before, so that sorting by time keeps the series
  // in order.
  for (const [i, mail] of (await patchMails(setting.folder, `${base}..${commits.at(-1)}`)).entries()) {
    // Both are undefined for the first mail, which is marked as the root instead. For the second
    // mail they are the same event, so its two "e" tags name the same id.
    const [root, previous] = [events[0], events.at(-1)];
    events.push(
      person(topic.author).sign({
        kind: PATCH_KIND,
        created_at: timeOf(setting, topic.daysAgo) + i,
        content: mail.content,
        tags: [
          ...commonTags(setting),
          ["r", setting.rootCommit],
          ...mail.tags,
          ...(root && previous
            ? [
                ["e", root.id, setting.relay, "root"],
                ["e", previous.id, setting.relay, "reply"],
              ]
            : [["t", "root"]]),
          ...labelTags(topic),
          ["alt", `Git patch: ${topic.title}`],
        ],
      }),
    );
  }
  return events;
}

/**
 * Capital tags name the root of the discussion, small ones the event being answered. For a remark
 * directly under the root both point at the same event.
 */
function remarkEvent(
  remark: Remark,
  root: NostrEvent,
  parent: NostrEvent,
  setting: Setting,
  branch: Branch | undefined,
): NostrEvent {
  const { content, mentioned } = withMentions(remark.text);
  // A place in the code counts only if the topic has a branch, since the remark is tied to the
  // branch's last commit. Otherwise it becomes an ordinary comment.
  const { place } = remark;
  return person(remark.author).sign({
    kind: COMMENT_KIND,
    created_at: timeOf(setting, remark.daysAgo),
    content,
    tags: [
      ["E", root.id, setting.relay, root.pubkey],
      ["K", String(root.kind)],
      ["P", root.pubkey],
      ["e", parent.id, "", parent.pubkey],
      ["k", String(parent.kind)],
      ["p", parent.pubkey],
      ...mentioned,
      ...(place && branch
        ? [
            ["f", place.path],
            ["alt", `Inline code review comment on ${place.path}`],
            ["c", branch.commits.at(-1) ?? ""],
            ["line", place.line],
            ...setting.coordinates.map((coordinate) => ["q", coordinate, setting.relay]),
          ]
        : []),
    ],
  });
}

/**
 * "L" names the space and each "l" a label within it: "bug" and "docs" in "#t" give one "L" tag
 * and two "l" tags.
 */
function labelEvent({ author }: Step, created_at: number, root: NostrEvent, space: string, labels: string[]) {
  const tags = [["e", root.id], ["L", space], ...labels.map((label) => ["l", label, space])];
  return person(author).sign({ kind: LABEL_KIND, created_at, tags });
}

function stepEvent(step: Step, root: NostrEvent, setting: Setting, branch: Branch | undefined): NostrEvent {
  const created_at = timeOf(setting, step.daysAgo);
  const { text = "" } = step;
  // Labels are separated by a comma and a space. A new title, below, is passed on whole, so commas
  // in it do no harm.
  if (step.what === "labelled") return labelEvent(step, created_at, root, "#t", text.split(", "));
  if (step.what === "renamed") return labelEvent(step, created_at, root, "#subject", [text]);
  if (step.what === "noted") {
    const tags = [
      ["e", root.id, "", "root"],
      ["p", root.pubkey],
      ["k", String(root.kind)],
    ];
    const { content } = withMentions(text);
    return person(step.author).sign({ kind: COVER_NOTE_KIND, created_at, content, tags });
  }
  if (step.what === "update") {
    const tags = [...commonTags(setting), ["E", root.id, setting.relay, root.pubkey], ["P", root.pubkey]];
    // Names the branch's last commit, where the pull request itself named the first.
    const tip = tipTags(setting, branch?.commits.at(-1) ?? "", branch?.base ?? "");
    return person(step.author).sign({ kind: PR_UPDATE_KIND, created_at, tags: [...tags, ...tip] });
  }
  // Steps that get this far change the status: "closed" has a kind of its own, and the rest count
  // as resolved. The merge tags appear only for "merged", and only if git shows a merge of the
  // branch.
  const merge = step.what === "merged" ? branch?.mergedBy : undefined;
  return person(step.author).sign({
    kind: step.what === "closed" ? STATUS_CLOSED_KIND : STATUS_RESOLVED_KIND,
    created_at,
    tags: [
      ["e", root.id, "", "root"],
      ...setting.coordinates.map((coordinate) => ["a", coordinate, setting.relay]),
      ["alt", "Status change"],
      ["p", root.pubkey],
      ...(merge
        ? [
            ["merge-commit", merge],
            ["r", merge],
          ]
        : []),
    ],
  });
}

export function likeEvent(name: string, liked: NostrEvent, created_at: number): NostrEvent {
  // Kinds from 30,000 up can be replaced by newer versions, so the like also names the address
  // that all versions share. Other kinds, or a missing or empty "d" tag, get no "a" tag.
  const identifier = liked.kind >= 30_000 ? liked.tags.find((tag) => tag[0] === "d")?.[1] : undefined;
  return person(name).sign({
    kind: REACTION_KIND,
    created_at,
    content: "+",
    tags: [
      ["e", liked.id],
      ["p", liked.pubkey],
      ...(identifier ? [["a", `${liked.kind}:${liked.pubkey}:${identifier}`]] : []),
      ["k", String(liked.kind)],
    ],
  });
}

/** What a wallet service publishes once the zap is paid. */
export function zapReceipt({ sender, sats }: Zap, zapped: NostrEvent, created_at: number): NostrEvent {
  const identifier = zapped.kind >= 30_000 ? zapped.tags.find((tag) => tag[0] === "d")?.[1] : undefined;
  // Used in both the request and the receipt, so that the two name the same target.
  const pointers = [
    ["e", zapped.id],
    ["p", zapped.pubkey],
    ...(identifier ? [["a", `${zapped.kind}:${zapped.pubkey}:${identifier}`]] : []),
  ];
  // Zap amounts are in thousandths of a sat: 21 sats become "21000". The invoice below is made for
  // the same amount.
  const amount = ["amount", String(sats * 1000)];
  // Signed by the sender and then put into the receipt as JSON; it is not returned as an event of
  // its own.
  const request = person(sender).sign({
    kind: ZAP_REQUEST_KIND,
    created_at,
    tags: [...pointers, amount, ["relays", "wss://nos.lol"], ["k", String(zapped.kind)]],
  });
  return person("lightning server").sign({
    kind: ZAP_RECEIPT_KIND,
    created_at,
    tags: [...pointers, ["bolt11", sampleInvoice(sats * 1000)], ["description", JSON.stringify(request)]],
  });
}

/** Everything people published about one topic, its root first. */
export async function topicEvents(topic: Topic, setting: Setting): Promise<NostrEvent[]> {
  const branch = topic.branch ? await readBranch(setting, topic.branch) : undefined;
  const events: NostrEvent[] = [];
  // A topic without a branch becomes an issue, whatever its kind says.
  if (topic.kind === "issue" || !branch) events.push(issueEvent(topic, setting));
  else if (topic.kind === "pr") events.push(pullRequestEvent(topic, setting, branch));
  else events.push(...(await patchEvents(topic, setting, branch)));

  // Of a series of patches only the first is the root, and all likes, zaps, remarks and steps
  // below relate to it or to a remark under it.
  const [root] = events;
  if (!root) throw new Error(`${topic.title}: the branch has no commits`);
  // Likes follow 3000 seconds apart, the third one 9000 seconds after the event, but none is dated
  // later than the sample's now.
  const like = (names: string[], liked: NostrEvent) =>
    names.map((name, i) => likeEvent(name, liked, Math.min(liked.created_at + 3000 * (i + 1), setting.now)));
  const zap = (zaps: Zap[], zapped: NostrEvent) =>
    zaps.map((each, i) =>
      zapReceipt(each, zapped, Math.min(zapped.created_at + 2000 * (i + 1), setting.now)),
    );
  events.push(...like(topic.likedBy, root), ...zap(topic.zaps, root));
  // Holds the latest event at each depth, with the root at 0.
  const thread = [root];
  for (const remark of topic.remarks) {
    // Depth 1 answers the root, depth 2 the latest remark of depth 1. If nothing stands at the
    // depth above, the root is answered.
    const parent = thread[remark.depth - 1] ?? root;
    const event = remarkEvent(remark, root, parent, setting, branch);
    // Takes its place at its own depth and drops everything deeper. With depths 1, 2, 1, 2 the
    // last remark therefore answers the third, not the first.
    thread.splice(remark.depth, thread.length, event);
    events.push(event, ...like(remark.likedBy, event), ...zap(remark.zaps, event));
  }
  events.push(...topic.steps.map((step) => stepEvent(step, root, setting, branch)));
  return events;
}
