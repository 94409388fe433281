/** What every command of the repository needs first: the packages of the lock file, and a Chromium for browser tests. */
import { spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { fileURLToPath } from "node:url";

export const root = fileURLToPath(new URL("..", import.meta.url));

// With an older Node.js the tools would end in a stack trace.
const { engines } = JSON.parse(readFileSync(join(root, "package.json"), "utf8"));
const neededNode = engines.node.replace(">=", "");
if (process.versions.node.localeCompare(neededNode, "en", { numeric: true }) < 0) {
  console.error(`Node.js ${neededNode} or newer is needed, and this is ${process.versions.node}: https://nodejs.org`);
  process.exit(1);
}

/**
 * Runs a program to its end in the repository's root; its exit code, or 1 when it could not start.
 * @param {string} program
 * @param {string[]} args
 * @param {import("node:child_process").SpawnSyncOptions} [options]
 */
export function run(program, args, options = {}) {
  const done = spawnSync(program, args, { cwd: root, stdio: "inherit", ...options });
  if (done.error) console.error(`${program}: ${done.error.message}`);
  return done.status ?? 1;
}

/**
 * A tool that the lock file installed.
 * @param {string} name
 */
export function tool(name) {
  return join(root, "node_modules", ".bin", process.platform === "win32" ? `${name}.cmd` : name);
}

/**
 * @param {string} file
 * @returns {[path: string, entry: { version?: string, optional?: boolean }][]}
 */
function lockedPackages(file) {
  const { packages } = JSON.parse(readFileSync(file, "utf8"));
  return Object.entries(packages).filter(([path]) => path !== "");
}

/** True when node_modules holds what the lock file names; optional packages of other systems may be missing. */
function isInstalled() {
  const installedLock = join(root, "node_modules", ".package-lock.json");
  if (!existsSync(installedLock)) return false;
  const installed = new Map(lockedPackages(installedLock));
  return lockedPackages(join(root, "package-lock.json")).every(([path, wanted]) => {
    const found = installed.get(path);
    return found ? found.version === wanted.version : wanted.optional === true;
  });
}

export function installPackages() {
  if (isInstalled()) return;
  console.log("Installing packages …");
  const code = run("npm", ["ci", "--no-audit", "--no-fund", "--loglevel=error"], {
    shell: process.platform === "win32",
  });
  if (code !== 0) process.exit(code);
}

export const NO_CHROMIUM = "No Chromium found: install chromium, or name its program in QUILLERY_CHROMIUM.";

/** Draws no window around a page, which halves the tests' work. But its pages can't ask how much memory they take. */
const HEADLESS_SHELL = "chromium-headless-shell";
const WHOLE_BROWSERS = ["chromium", "chromium-browser", "google-chrome-stable", "google-chrome", "chrome"];

/** @param {string} name */
function onPath(name) {
  const file = process.platform === "win32" ? `${name}.exe` : name;
  const folders = (process.env.PATH ?? "").split(delimiter).filter(Boolean);
  return folders.map((folder) => join(folder, file)).find((path) => existsSync(path));
}

/** The browser named in QUILLERY_CHROMIUM, else one on PATH, else none. */
export function findChromium({ whole = false } = {}) {
  const names = whole ? WHOLE_BROWSERS : [HEADLESS_SHELL, ...WHOLE_BROWSERS];
  return process.env.QUILLERY_CHROMIUM || names.map(onPath).find(Boolean);
}

/** Finds a Chromium, or installs one with the system's package manager where that is possible; else there is none. */
export function installChromium({ whole = false } = {}) {
  const found = findChromium({ whole });
  if (found) return found;
  const asRoot = process.getuid?.() === 0 ? [] : ["sudo"];
  if (!["apt-get", ...asRoot].every(onPath)) return undefined;
  console.log("Installing Chromium …");
  const install = "apt-get install -y -qq --no-install-recommends fonts-noto-cjk";
  // Not every system has the headless shell.
  const installOne = whole ? `${install} chromium` : `${install} ${HEADLESS_SHELL} 2>/dev/null || ${install} chromium`;
  // One command, so that a password is asked for once.
  const script = `export DEBIAN_FRONTEND=noninteractive; apt-get update -qq; ${installOne}`;
  const [program = "sh", ...args] = [...asRoot, "sh", "-c", script];
  run(program, args, { stdio: ["ignore", "ignore", "inherit"] });
  return findChromium({ whole });
}
