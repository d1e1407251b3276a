import { chmodSync, mkdirSync, writeFileSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { join } from "node:path";
import { npubEncode } from "nostr-tools/nip19";
import type { NostrEvent } from "nostr-tools/pure";
import type { WebSocket } from "ws";
import { git } from "./git";
import { GitHost } from "./git-host";
import { answer, type Host } from "./host";
import { type EventAnswer, Relay } from "./relay";
import { verifyEvent } from "./signatures";

const announcementKind = 30617;
const stateKind = 30618;
const deletionKind = 5;

/** Takes only the ref updates that the newest state event asks for; "wanted-refs" holds what it says. */
const preReceiveHook = `#!/bin/sh
while read -r old new ref; do
  case "$new" in
    *[!0]*) grep -qxF "$new $ref" wanted-refs 2>/dev/null && continue ;;
    *) cut -d " " -f 2 wanted-refs | grep -qxF "$ref" || continue ;;
  esac
  echo "$ref does not match the newest state event" >&2
  exit 1
done
`;

const tagValue = (event: NostrEvent, name: string) => event.tags.find((tag) => tag[0] === name)?.[1] ?? "";

/** Whom an announcement names as maintainers today. After role and name, an odd number of times means "still". */
function namedMaintainers(announcement: NostrEvent): string[] {
  const roles = announcement.tags.filter((tag) => tag[0] === "M" || tag[0] === "m");
  if (roles.length === 0)
    return announcement.tags.flatMap(([name, ...people]) => (name === "maintainers" ? people : []));
  return roles.flatMap(([, pubkey = "", ...times]) =>
    times.length === 0 || times.length % 2 === 1 ? [pubkey] : [],
  );
}

function wantedRefs(state: NostrEvent): Map<string, string> {
  const refs = state.tags.filter(([name = ""]) => name.startsWith("refs/") && !name.endsWith("^{}"));
  return new Map(refs.map(([name = "", id = ""]) => [name, id]));
}

/** Why a request to a private server is refused: no valid signature for it (NIP-98), or none of a member. */
function refusalOf(request: IncomingMessage, members: ReadonlySet<string>): 401 | 403 | undefined {
  const [scheme, token = ""] = (request.headers.authorization ?? "").split(" ");
  if (scheme !== "Nostr") return 401;
  try {
    const event: NostrEvent = JSON.parse(Buffer.from(token, "base64").toString());
    const root = new URL(tagValue(event, "u"));
    const asked = new URL(request.url ?? "/", `http://${request.headers.host}`);
    const isForThis = root.host === asked.host && `${asked.pathname}/`.startsWith(`${root.pathname}/`);
    const isFresh = Math.abs(event.created_at - Date.now() / 1000) <= 60;
    const isAsAgreed =
      event.kind === 27235 && root.pathname.endsWith(".git") && tagValue(event, "method") === "GET";
    if (!isForThis || !isFresh || !isAsAgreed || !verifyEvent(event)) return 401;
    return members.has(event.pubkey) ? undefined : 403;
  } catch {
    return 401;
  }
}

/** A relay and a git host in one: the newest signed state event says what may be pushed. */
export class GraspServer implements Host {
  readonly relay: Relay;
  readonly git: GitHost;
  /** Whether it shows a state only once its commits have been pushed. */
  holdsStatesBack = true;
  /** The newest state event of each repository, by its path; whether its commits are here or not. */
  private readonly states = new Map<string, NostrEvent>();

  /** With members it is of the private kind: only they may read and write. */
  constructor(
    name: string,
    folder: string,
    private readonly members?: ReadonlySet<string>,
  ) {
    const hooks = join(folder, "hooks");
    mkdirSync(hooks, { recursive: true });
    writeFileSync(join(hooks, "pre-receive"), preReceiveHook);
    chmodSync(join(hooks, "pre-receive"), 0o755);
    this.git = new GitHost(folder, hooks);
    this.git.conduct.allowsPush = true;
    this.git.beforePush = (path) => this.writeWantedRefs(path);
    this.git.afterPush = (path) => this.releaseState(path);

    this.relay = new Relay(name);
    this.relay.houseRule = (event) => this.judge(event);
    if (members) this.relay.conduct.admits = members;
    Object.assign(this.relay.conduct.information, {
      description: members ? "Repositories of its members" : "Repositories for everyone",
      supported_grasps: members ? ["GRASP-01", "GRASP-08"] : ["GRASP-01"],
      repo_acceptance_criteria: members ? "Members only" : "None",
    });
  }

  get down(): boolean {
    return this.relay.down;
  }

  set down(isDown: boolean) {
    this.relay.down = isDown;
  }

  /** Hosts a repository that stands in a folder shared with others, as if it had been pushed long ago. */
  async offer(path: string, shared: string, state: NostrEvent): Promise<void> {
    await this.git.offer(path, shared);
    this.states.set(path, state);
  }

  async request(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const isForGit = /^\/[^?]+\.git(\/|\?|$)/.test(request.url ?? "");
    if (!isForGit) return this.relay.request(request, response);
    const refusal = this.members && request.method !== "OPTIONS" && refusalOf(request, this.members);
    if (!refusal) return this.git.request(request, response);
    answer(response, refusal, "", {
      "access-control-allow-origin": "*",
      "access-control-expose-headers": "WWW-Authenticate",
      ...(refusal === 401 && { "www-authenticate": 'Nostr method="GET"' }),
    });
  }

  connect(socket: WebSocket): void {
    this.relay.connect(socket);
  }

  private async judge(event: NostrEvent): Promise<EventAnswer | undefined> {
    if (event.kind === announcementKind) return this.judgeAnnouncement(event);
    if (event.kind === stateKind) return this.judgeState(event);
    if (event.kind === deletionKind) this.forgetDeleted(event);
    return undefined;
  }

  /** The branches stay where they are, and the next state needn't be newer than one that is gone. */
  private forgetDeleted({ pubkey, tags }: NostrEvent): void {
    for (const [path, state] of this.states)
      if (state.pubkey === pubkey && tags.some(([name, id]) => name === "e" && id === state.id))
        this.states.delete(path);
  }

  private async judgeAnnouncement(event: NostrEvent): Promise<EventAnswer | undefined> {
    const path = `${npubEncode(event.pubkey)}/${tagValue(event, "d")}.git`;
    const names = (tagName: string, ending: string) =>
      event.tags.some(
        ([name, ...urls]) =>
          name === tagName &&
          urls.some(
            (url) =>
              URL.canParse(url) &&
              new URL(url).hostname === this.relay.name &&
              decodeURIComponent(url).endsWith(ending),
          ),
      );
    if (!names("clone", `/${path}`) || !names("relays", "")) {
      return {
        accepted: false,
        message: "blocked: the announcement doesn't name this server for clone and relays",
      };
    }
    const repository = await this.git.repository(path);
    if (!this.states.has(path)) await this.copyFromTeam(repository, path, event);
    await this.followWhoStays(path, event);
    return undefined;
  }

  /** What somebody signed who is no longer named counts no more, whatever its date. */
  private async followWhoStays(path: string, announcement: NostrEvent): Promise<void> {
    const identifier = tagValue(announcement, "d");
    const counts = ({ pubkey }: NostrEvent) =>
      this.repositoriesOf(pubkey, identifier, announcement).includes(path);
    const current = this.states.get(path);
    if (!current || counts(current)) return;
    const newest = this.relay.stored.query([{ kinds: [stateKind], "#d": [identifier] }]).find(counts);
    if (!newest) return;
    this.states.set(path, newest);
    await this.applyState(path, newest);
  }

  /** A new maintainer's copy begins with what the others have here. */
  private async copyFromTeam(repository: string, path: string, event: NostrEvent): Promise<void> {
    for (const other of this.repositoriesOf(event.pubkey, tagValue(event, "d"))) {
      const state = this.states.get(other);
      if (!state || other === path) continue;
      await git(repository, ["fetch", "--quiet", await this.git.repository(other), "+refs/*:refs/*"]);
      this.states.set(path, state);
      await this.applyState(path, state);
      return;
    }
  }

  /** The paths of the repositories here that the author maintains under this identifier. */
  private repositoriesOf(author: string, identifier: string, arriving?: NostrEvent): string[] {
    const announcements = this.relay.stored.query([{ kinds: [announcementKind], "#d": [identifier] }]);
    const byAuthor = new Map(announcements.map((event) => [event.pubkey, event]));
    if (arriving) byAuthor.set(arriving.pubkey, arriving);
    const isMaintainer = (owner: string) => {
      const maintainers = new Set([owner]);
      for (const pubkey of maintainers) {
        const announcement = byAuthor.get(pubkey);
        for (const named of announcement ? namedMaintainers(announcement) : []) maintainers.add(named);
      }
      return maintainers.has(author);
    };
    return [...byAuthor.keys()].filter(isMaintainer).map((owner) => `${npubEncode(owner)}/${identifier}.git`);
  }

  private async judgeState(event: NostrEvent): Promise<EventAnswer | undefined> {
    const paths = this.repositoriesOf(event.pubkey, tagValue(event, "d"));
    if (paths.length === 0)
      return { accepted: false, message: "blocked: you maintain no such repository here" };
    let isHere = true;
    for (const path of paths) {
      const current = this.states.get(path);
      if (current && current.created_at > event.created_at) continue;
      this.states.set(path, event);
      isHere = (await this.applyState(path, event)) && isHere;
    }
    return isHere || !this.holdsStatesBack
      ? undefined
      : { accepted: true, message: "purgatory: waiting for the push", heldBack: true };
  }

  private async writeWantedRefs(path: string): Promise<void> {
    const state = this.states.get(path);
    const lines = state ? [...wantedRefs(state)].map(([name, id]) => `${id} ${name}\n`) : [];
    await writeFile(join(await this.git.repository(path), "wanted-refs"), lines.join(""));
  }

  /** Makes the refs what the state says; gives false when some of its commits are not here. */
  private async applyState(path: string, state: NostrEvent): Promise<boolean> {
    const repository = await this.git.repository(path);
    const wanted = wantedRefs(state);
    const known = await git(repository, ["cat-file", "--batch-check"], {
      input: [...wanted.values(), ""].join("\n"),
    });
    if (known.includes(" missing")) return false;
    const present = (await git(repository, ["for-each-ref", "--format=%(refname)"]))
      .split("\n")
      .filter(Boolean);
    const changes = [
      ...[...wanted].map(([name, id]) => `update ${name} ${id}\n`),
      ...present.filter((name) => !wanted.has(name)).map((name) => `delete ${name}\n`),
    ];
    await git(repository, ["update-ref", "--stdin"], { input: changes.join("") });
    const head = /^ref: *(refs\/.+)$/.exec(tagValue(state, "HEAD"))?.[1];
    if (head) await git(repository, ["symbolic-ref", "HEAD", head]);
    return true;
  }

  private async releaseState(path: string): Promise<void> {
    const state = this.states.get(path);
    if (state && (await this.applyState(path, state))) this.relay.publish(state);
  }
}
