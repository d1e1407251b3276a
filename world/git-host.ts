import { spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { lstat, mkdir, realpath, rename, rm, symlink } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { git, plainGitEnvironment } from "./git";
import { answer, type Host, readBody } from "./host";

/** How a git host behaves. Journeys change these fields while it runs. */
export interface GitConduct {
  /** Answers everything with this status, such as 404 or 403. */
  status?: number;
  /** Milliseconds before each answer. */
  delay: number;
  /** Whether web pages of other origins may read the answers. */
  allowsOtherOrigins: boolean;
  /** Answers whoever asks for objects with signs of life alone, for ever. */
  onlyTalks?: boolean;
  /** Serves as git does by default: nothing can be left out, and only what branches and tags lead to is sent. */
  hasDefaultSettings?: boolean;
  /** Cuts the connection after so many bytes of a pack. */
  cutPackAfter?: number;
  /** What it adds to its lists of refs: an id, a blank and a name. */
  addedRefs: string[];
  /** Ids of objects that it says it doesn't have. */
  missingObjects: Set<string>;
  allowsPush: boolean;
  /** While true, pushes wait. */
  holdsPushes?: boolean;
}

export interface GitRequest {
  method: string;
  /** Path and query. */
  url: string;
  authorization?: string;
}

const otherOriginHeaders = {
  "access-control-allow-origin": "*",
  "access-control-allow-methods": "GET, POST, OPTIONS",
  "access-control-allow-headers": "Authorization, Content-Type, Git-Protocol",
  "access-control-expose-headers": "WWW-Authenticate",
  "access-control-max-age": "600",
};

const readSettings = {
  "uploadpack.allowFilter": "true",
  "uploadpack.allowAnySHA1InWant": "true",
};
const backendSettings = {
  "receive.fsckObjects": "true",
  "http.receivepack": "true",
  "transfer.hideRefs": "refs/patch", // kept for the sample's patches, which nobody pushed
  "gc.auto": "0",
};

/** Settings as the environment variables that git reads them from. */
function settingsEnvironment(settings: Record<string, string>): Record<string, string> {
  const entries = Object.entries(settings);
  const variables = entries.flatMap(([key, value], i) => [
    [`GIT_CONFIG_KEY_${i}`, key],
    [`GIT_CONFIG_VALUE_${i}`, value],
  ]);
  return { GIT_CONFIG_COUNT: String(entries.length), ...Object.fromEntries(variables) };
}

const pktLine = (text: string) => (Buffer.byteLength(text) + 4).toString(16).padStart(4, "0") + text;

/** Puts lines before the mark that ends a list of refs. */
function addRefs(list: Buffer, lines: readonly string[]): Buffer {
  const added = lines.map((line) => pktLine(`${line}\n`)).join("");
  return Buffer.concat([list.subarray(0, -4), Buffer.from(added), list.subarray(-4)]);
}

/** Git's own sign of life while it prepares a pack, every second. */
function talk(response: ServerResponse): void {
  response.writeHead(200).write(pktLine("NAK\n"));
  const timer = setInterval(() => response.write(pktLine("\x02")), 1000);
  response.on("close", () => clearInterval(timer));
}

/** A server of bare repositories over smart HTTP: git's own backend, with a web server's manners. */
export class GitHost implements Host {
  down = false;
  readonly conduct: GitConduct = {
    delay: 0,
    allowsOtherOrigins: true,
    addedRefs: [],
    missingObjects: new Set(),
    allowsPush: false,
  };
  /** Every request since the start. */
  readonly requests: GitRequest[] = [];
  private readonly ownFolders = new Map<string, Promise<string>>();
  /** Told of every push to a repository: when it arrives, and when it has ended, before the client knows. */
  beforePush?: (path: string) => Promise<void>;
  afterPush?: (path: string) => Promise<void>;

  /** With `hooks`, a folder of git hooks that pushes over HTTP pass; those made in the folder itself don't. */
  constructor(
    private readonly folder: string,
    private readonly hooks = "/dev/null",
  ) {}

  /** Serves a repository at that path ("ada/garden.git") as it stands in a folder that others use, too. */
  async offer(path: string, shared: string): Promise<void> {
    await mkdir(dirname(join(this.folder, path)), { recursive: true });
    await symlink(shared, join(this.folder, path));
  }

  /** The folder of the bare repository at that path, for changes behind the server's back; made when missing. */
  repository(path: string): Promise<string> {
    const folder = this.ownFolders.get(path) ?? this.makeOwnFolder(path);
    this.ownFolders.set(path, folder);
    return folder;
  }

  private async makeOwnFolder(path: string): Promise<string> {
    const repository = join(this.folder, path);
    if (!existsSync(repository)) {
      await mkdir(repository, { recursive: true });
      await git(repository, ["init", "-q", "--bare", "--template=", "--initial-branch=main"]);
    } else if ((await lstat(repository)).isSymbolicLink()) {
      const copy = `${repository}.copy`;
      await git(this.folder, ["clone", "-q", "--mirror", "--template=", await realpath(repository), copy]);
      await rm(repository);
      await rename(copy, repository);
    }
    return repository;
  }

  async request(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { conduct } = this;
    const { method = "GET", url = "/", headers } = request;
    if (conduct.allowsOtherOrigins) {
      for (const [name, value] of Object.entries(otherOriginHeaders)) response.setHeader(name, value);
    }
    if (method === "OPTIONS") return answer(response, 204);
    this.requests.push({ method, url, authorization: headers.authorization });
    if (conduct.delay > 0) await sleep(conduct.delay);
    if (conduct.status !== undefined) return answer(response, conduct.status);

    const { pathname, search } = new URL(url, "http://git");
    const path = decodeURIComponent(pathname);
    const repository = /^\/(.+?\.git)(\/|$)/.exec(path)?.[1];
    if (!repository || path.split("/").includes("..") || !existsSync(join(this.folder, repository))) {
      return answer(response, 404, "no such repository");
    }
    if (path === `/${repository}`) return answer(response, 200, "a git repository");
    if (!conduct.allowsPush && `${path}${search}`.includes("git-receive-pack")) {
      return answer(response, 403, "this host takes no pushes");
    }

    const body = await readBody(request);
    const refused = [...conduct.missingObjects].find((id) => body.includes(`want ${id}`));
    if (refused) return answer(response, 200, pktLine(`ERR upload-pack: not our ref ${refused}`));
    if (conduct.onlyTalks && path.endsWith("/git-upload-pack")) return talk(response);
    const isPush = path.endsWith("/git-receive-pack");
    if (isPush) {
      while (conduct.holdsPushes) await sleep(20);
      await this.repository(repository);
      await this.beforePush?.(repository);
    }
    await this.runBackend(request, response, path, search, body);
    if (isPush) await this.afterPush?.(repository);
    response.end();
  }

  /** Passes the answer on as it comes, and leaves the response open. */
  private runBackend(
    { method = "GET", headers }: IncomingMessage,
    response: ServerResponse,
    path: string,
    search: string,
    body: Buffer,
  ): Promise<void> {
    const backend = spawn("git", ["http-backend"], {
      env: {
        ...plainGitEnvironment,
        ...settingsEnvironment({
          ...(!this.conduct.hasDefaultSettings && readSettings),
          ...backendSettings,
          "core.hooksPath": this.hooks,
        }),
        GIT_HTTP_EXPORT_ALL: "1",
        REMOTE_ADDR: "127.0.0.1",
        GIT_PROJECT_ROOT: this.folder,
        PATH_INFO: path,
        REQUEST_METHOD: method,
        QUERY_STRING: search.slice(1),
        CONTENT_TYPE: headers["content-type"] ?? "",
        CONTENT_LENGTH: String(body.length),
        HTTP_CONTENT_ENCODING: headers["content-encoding"] ?? "",
        GIT_PROTOCOL: String(headers["git-protocol"] ?? ""),
      },
    });
    backend.stdin.on("error", () => {}); // it answered without reading everything
    backend.stdin.end(body);
    const cutAfter = path.endsWith("/git-upload-pack") ? this.conduct.cutPackAfter : undefined;
    let head: Buffer | undefined = Buffer.alloc(0);
    let sent = 0;
    const addedRefs = path.endsWith("/info/refs") ? this.conduct.addedRefs : [];
    const refs: Buffer[] = [];
    const send = (chunk: Buffer) => {
      if (addedRefs.length > 0) {
        refs.push(chunk);
        return;
      }
      sent += chunk.length;
      if (cutAfter === undefined || sent <= cutAfter) {
        response.write(chunk);
        return;
      }
      response.write(chunk.subarray(0, Math.max(0, chunk.length - (sent - cutAfter))), () =>
        response.destroy(),
      );
      backend.kill();
    };
    backend.stdout.on("data", (chunk: Buffer) => {
      if (response.writableEnded) return; // the client has left
      if (!head) return send(chunk);
      head = Buffer.concat([head, chunk]);
      const end = head.indexOf("\r\n\r\n");
      if (end < 0) return;
      let status = 200;
      for (const line of head.subarray(0, end).toString().split("\r\n")) {
        const [name = "", value = ""] = line.split(/: (.*)/);
        if (name === "Status") status = Number.parseInt(value, 10);
        else response.setHeader(name, value);
      }
      const rest = head.subarray(end + 4);
      head = undefined;
      response.writeHead(status);
      if (rest.length > 0) send(rest);
    });
    return new Promise((resolve, reject) => {
      backend.on("error", reject);
      backend.on("close", () => {
        if (refs.length > 0) response.write(addRefs(Buffer.concat(refs), addedRefs));
        resolve();
      });
      response.on("close", () => {
        backend.kill();
        resolve();
      });
    });
  }
}
