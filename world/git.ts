import { spawn } from "node:child_process";

/** Git as it behaves without anyone's settings. */
export const plainGitEnvironment = {
  PATH: process.env.PATH,
  GIT_CONFIG_NOSYSTEM: "1",
  GIT_CONFIG_GLOBAL: "/dev/null",
  GIT_TERMINAL_PROMPT: "0",
  GIT_AUTHOR_NAME: "Ada",
  GIT_AUTHOR_EMAIL: "ada@example.org",
  GIT_COMMITTER_NAME: "Ada",
  GIT_COMMITTER_EMAIL: "ada@example.org",
};

export interface GitOptions {
  input?: string | Buffer;
  /** Environment variables beside the plain ones, such as GIT_AUTHOR_DATE. */
  env?: Record<string, string>;
}

/** Runs git in a folder and gives what it prints; fails with what it complains about. */
export function git(
  folder: string,
  args: readonly string[],
  { input, env }: GitOptions = {},
): Promise<string> {
  return new Promise((resolve, reject) => {
    const process = spawn("git", args, { cwd: folder, env: { ...plainGitEnvironment, ...env } });
    let output = "";
    let complaint = "";
    process.stdout.setEncoding("utf8").on("data", (text) => {
      output += text;
    });
    process.stderr.setEncoding("utf8").on("data", (text) => {
      complaint += text;
    });
    process.on("error", reject);
    process.on("close", (code) => {
      if (code === 0) resolve(output.trimEnd());
      else reject(new Error(`git ${args.join(" ")} failed (${code}): ${complaint || output}`));
    });
    process.stdin.on("error", () => {}); // it ended before it had read everything: its exit code tells why
    process.stdin.end(input);
  });
}
