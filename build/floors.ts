/**
 * The program is built in floors: a module imports from its own or a lower one. What runs in a panel's page stands
 * apart: it has no device, no book and no copy of the host's state, so whatever it reaches must do without them.
 */

import { readdirSync, readFileSync } from "node:fs";
import { join, posix } from "node:path";

const FLOORS: readonly (readonly string[])[] = [
  ["core/text"],
  ["core/project", "src/platform"],
  ["core/ai", "core/craft"],
  ["core/chapters", "core/planning", "core/checks", "core/fandom", "core/market"],
  ["core/studio"],
  ["src/panels", "src/shell", "src/pages", "src/ui", "core/media"],
];

/** Tables and rules that import nothing but each other. Every floor and every panel's page may use them. */
const TABLES: ReadonlySet<string> = new Set([
  "package.json",
  "core/ai/author-text.ts",
  "core/ai/provider-presets.ts",
  "core/ai/settings/settings-model.ts",
  "core/craft/prompt-version.ts",
]);
/** Through these, lower floors ask what a higher one has entered. They hold state: a page would get a copy of its own. */
const HOST_REGISTRIES: ReadonlySet<string> = new Set(["core/ai/task-lock.ts", "core/ai/host-registry.ts"]);

/** What a panel's page may be made of, beside the tables and the messages that it exchanges with the host. */
const PAGE_FOLDERS = ["core/media", "src/ui", "core/text", "core/project", "core/craft"];
const isMessageTable = (path: string) => path.endsWith("-protocol.ts") || path === "src/shell/diff/review-types.ts";

interface Import {
  path: string;
  /** Loaded on first use. */
  late: boolean;
  /** Compiled into the text of a panel's page. */
  asPageScript: boolean;
}

// The formatter keeps statements in this shape; a parser would take a hundred times as long.
const STATIC_IMPORT = /^(?:import|export)\s+(?:(type\s)?([\w$*{][^"';]*?)\s+from\s+)?"([^"]+)";/gm;
const LATE_IMPORT = /(?<!typeof )\bimport\(\s*"([^"]+)"\s*\)(?!\.[A-Z])/g;
const ONLY_TYPES = /^\{\s*(?:type\s[^,]+,?\s*)+\}$/;

function importsOf(file: string, text: string): Import[] {
  const found: Import[] = [];
  const add = (source: string, late: boolean) => {
    if (!source.startsWith(".")) return;
    const [path = "", query] = source.split("?");
    found.push({ path: posix.join(posix.dirname(file), path), late, asPageScript: query === "page-script" });
  };
  for (const [, type, names = "", source = ""] of text.matchAll(STATIC_IMPORT)) {
    if (!type && !ONLY_TYPES.test(names)) add(source, false);
  }
  for (const [, source = ""] of text.matchAll(LATE_IMPORT)) add(source, true);
  return found;
}

const isIn = (path: string, folder: string) => path.startsWith(`${folder}/`);
/** Most modules of the story's documents turn text into records and back. Only these reach the store. */
const isStoryText = (path: string) =>
  isIn(path, "core/project") && !path.endsWith("-file.ts") && !isIn(path, "core/project/restructure");
const floorOf = (path: string) => FLOORS.findIndex((folders) => folders.some((folder) => isIn(path, folder)));

/** What is wrong in a tree of modules, by path from the tree's root. */
export function floorFaults(files: ReadonlyMap<string, string>): string[] {
  const imports = new Map([...files].map(([path, text]) => [path, importsOf(path, text)]));
  const faults: string[] = [];
  for (const [path, list] of imports) {
    const floor = floorOf(path);
    if (floor < 0) {
      faults.push(`${path} stands on no floor: give its folder a place in build/floors.ts.`);
      continue;
    }
    for (const { path: target, late, asPageScript } of list) {
      if (late || asPageScript || TABLES.has(target) || HOST_REGISTRIES.has(target)) continue;
      const above = floorOf(target);
      if (above < 0) faults.push(`${path} imports ${target}, which is no part of the program.`);
      else if (above > floor) {
        faults.push(
          `${path} imports ${target} from a higher floor: have it handed in, register it at start-up, or load it on first use.`,
        );
      } else if (isStoryText(path) && !isStoryText(target) && !isIn(target, "core/text")) {
        faults.push(`${path} imports ${target}, which reaches the store: that is for modules named …-file.ts.`);
      }
    }
  }
  for (const path of TABLES) {
    for (const { path: target } of imports.get(path) ?? []) {
      if (!TABLES.has(target))
        faults.push(`${path} serves every floor and may import other tables only, not ${target}.`);
    }
  }
  return [...faults, ...pageFaults(imports)];
}

/** Follows everything that is compiled into a panel's page. */
function pageFaults(imports: ReadonlyMap<string, readonly Import[]>): string[] {
  const scripts = [...imports.values()].flat().filter(({ asPageScript }) => asPageScript);
  const pages = [...imports.keys()].filter((path) => isIn(path, "core/media"));
  const reached = new Map([...scripts.map(({ path }) => path), ...pages].map((path) => [path, path]));
  const faults: string[] = [];
  for (const [path, way] of reached) {
    for (const { path: target, asPageScript } of imports.get(path) ?? []) {
      if (asPageScript || reached.has(target)) continue;
      const road = `${way} → ${target}`;
      if (mayBeInPage(target)) reached.set(target, road);
      else
        faults.push(`${road}: a panel's page can't reach the host. It may import text work, messages and tables only.`);
    }
  }
  return faults;
}

const mayBeInPage = (path: string) =>
  TABLES.has(path) || isMessageTable(path) || PAGE_FOLDERS.some((folder) => isIn(path, folder));

/** The program's own modules, without its tests. */
export function readProgram(root: string): Map<string, string> {
  const files = new Map<string, string>();
  for (const folder of ["core", "src"]) {
    for (const name of readdirSync(join(root, folder), { recursive: true, encoding: "utf8" })) {
      if (!/(?<!\.test|\.d)\.ts$/.test(name)) continue;
      const path = posix.join(folder, name.replaceAll("\\", "/"));
      files.set(path, readFileSync(join(root, path), "utf8"));
    }
  }
  return files;
}
