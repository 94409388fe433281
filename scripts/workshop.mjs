/** What every command of the repository needs first: the packages of the lock file, and a Chromium for browser tests. */
import { spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { fileURLToPath } from "node:url";

export const root = fileURLToPath(new URL("..", import.meta.url));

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

const CHROMIUM_NAMES = ["chromium", "chromium-browser", "google-chrome-stable", "google-chrome", "chrome"];

/** The browser named in QUILLERY_CHROMIUM, else the first one on PATH, else none. */
export function findChromium() {
  const named = process.env.QUILLERY_CHROMIUM;
  if (named) return named;
  const endings = process.platform === "win32" ? [".exe"] : [""];
  for (const name of CHROMIUM_NAMES) {
    for (const folder of (process.env.PATH ?? "").split(delimiter)) {
      for (const ending of endings) {
        const file = join(folder, name + ending);
        if (folder && existsSync(file)) return file;
      }
    }
  }
  return undefined;
}

/** Finds a Chromium, or installs one with the system's package manager where that is possible. */
export function installChromium() {
  const found = findChromium();
  if (found) return found;
  if (existsSync("/usr/bin/apt-get")) {
    console.log("Installing Chromium for the browser tests …");
    const asRoot = process.getuid?.() === 0 ? [] : ["sudo"];
    const apt = (/** @type {string[]} */ ...args) => {
      const [program = "apt-get", ...rest] = [...asRoot, "apt-get", ...args];
      return run(program, rest, {
        stdio: ["ignore", "ignore", "inherit"],
        env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" },
      });
    };
    apt("update", "-qq");
    apt("install", "-y", "-qq", "--no-install-recommends", "chromium", "fonts-noto-cjk");
  }
  const installed = findChromium();
  if (installed) return installed;
  console.error("No Chromium found: install one, or name its program in QUILLERY_CHROMIUM.");
  process.exit(1);
}
