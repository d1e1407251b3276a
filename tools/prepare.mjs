// Installs what a command needs and the machine lacks: `node tools/prepare.mjs [browser]`.
import { execFileSync, spawnSync } from "node:child_process";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { fileURLToPath } from "node:url";

// The relative paths below, and npm, need the root of the project, wherever the command was
// started.
process.chdir(fileURLToPath(new URL("..", import.meta.url)));
const run = (command, args, options) => execFileSync(command, args, { stdio: "inherit", ...options });
const stamp = "node_modules/.installed-lock";
const lock = readFileSync("package-lock.json", "utf8");

// The stamp is a copy of the lock file, so a changed lock or a deleted node_modules brings a new
// installation. It is written last: `npm ci` empties the folder, and a failure throws before this,
// so the next run tries again.
if (!existsSync(stamp) || readFileSync(stamp, "utf8") !== lock) {
  run("npm", ["ci", "--no-audit", "--no-fund", "--loglevel=error"]);
  writeFileSync(stamp, lock);
}

const chromiumNames = ["chromium", "chromium-browser", "google-chrome"];
const hasChromium = () =>
  process.env.CHROMIUM !== undefined ||
  chromiumNames.some((name) => spawnSync("which", [name], { stdio: "ignore" }).status === 0);

if (process.argv[2] === "browser" && !hasChromium()) {
  // `getuid` doesn't exist on Windows; the comparison is then false, and the message below appears
  // instead.
  const mayInstall = process.getuid?.() === 0 && spawnSync("which", ["apt-get"]).status === 0;
  if (!mayInstall) {
    console.error("The browser journeys need Chromium: install it, or name its path in CHROMIUM.");
    process.exit(1);
  }
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  run("apt-get", ["update", "-qq"], { env });
  run("apt-get", ["install", "-y", "-qq", "--no-install-recommends", "chromium", "fonts-dejavu-core"], {
    env,
  });
}
