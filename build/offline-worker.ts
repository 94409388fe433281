/**
 * Puts the offline worker into the build, together with the list of files that it keeps. Its version is drawn from all
 * that the build gives out, so that any change reaches the authors.
 */
import { createHash } from "node:crypto";
import { readdir, readFile } from "node:fs/promises";
import path from "node:path";
import type { Plugin, Rolldown } from "vite";
import manifest from "../package.json" with { type: "json" };
import { compilePageScript } from "./panel-text.ts";

const WORKER_SOURCE = "src/shell/offline/offline-worker.ts";
const WORKER_FILE = "offline-worker.js";
/** Shown before the program runs. */
const START_ASSETS = ["icons/icon-192.png", "manifest.webmanifest"];

interface OfflineBuild {
  version: string;
  startFiles: string[];
  otherFiles: string[];
}

/** The worker's whole script for one build. */
export async function offlineWorkerText(build: OfflineBuild, minify: boolean): Promise<string> {
  const { text } = await compilePageScript(path.resolve(WORKER_SOURCE), minify);
  return `const OFFLINE_BUILD = ${JSON.stringify(build)};\n${text}\n`;
}

export function offlineWorker(): Plugin {
  let publicDir = "";
  return {
    name: "quillery:offline-worker",
    apply: "build",
    configResolved(config) {
      publicDir = config.publicDir;
    },
    generateBundle: {
      order: "post",
      async handler(_options, bundle) {
        const hash = createHash("sha256").update(await readFile(WORKER_SOURCE));
        const outputs = Object.values(bundle).sort((a, b) => (a.fileName < b.fileName ? -1 : 1));
        for (const output of outputs) hash.update(output.fileName).update(contentOf(output));
        const publicEntries = await readdir(publicDir, { recursive: true, withFileTypes: true });
        for (const file of publicEntries.filter((entry) => entry.isFile())) {
          hash.update(file.name).update(await readFile(path.join(file.parentPath, file.name)));
        }
        const files = outputs.map((output) => output.fileName).filter((name) => /\.(?:js|css)$/.test(name));
        const start = filesOfStart(bundle);
        const build = {
          version: `${manifest.version}-${hash.digest("hex").slice(0, 12)}`,
          startFiles: [...files.filter((name) => start.has(name)), ...START_ASSETS].map((name) => `/${name}`),
          otherFiles: files.filter((name) => !start.has(name)).map((name) => `/${name}`),
        };
        this.emitFile({ type: "asset", fileName: WORKER_FILE, source: await offlineWorkerText(build, true) });
      },
    },
  };
}

export function contentOf(output: Rolldown.OutputAsset | Rolldown.OutputChunk): string | Uint8Array {
  return output.type === "chunk" ? output.code : output.source;
}

/** The entry, all that it imports at once, and their stylesheets. */
export function filesOfStart(bundle: Rolldown.OutputBundle): Set<string> {
  const files = new Set<string>();
  const add = (name: string) => {
    const output = bundle[name];
    if (files.has(name) || output?.type !== "chunk") return;
    files.add(name);
    for (const css of output.viteMetadata?.importedCss ?? []) files.add(css);
    output.imports.forEach(add);
  };
  for (const output of Object.values(bundle)) if (output.type === "chunk" && output.isEntry) add(output.fileName);
  return files;
}
