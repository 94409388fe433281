/**
 * Keeps the start short: the build fails as soon as the first screen takes more than it may. The usual reason is an
 * `import` where an `import()` belongs, in something that the first screen doesn't draw.
 */
import { gzipSync } from "node:zlib";
import type { Plugin } from "vite";
import { contentOf, filesOfStart } from "./offline-worker.ts";

const START_MAX_KB = 60;

export function startSize(): Plugin {
  return {
    name: "quillery:start-size",
    apply: "build",
    generateBundle: {
      order: "post",
      handler(_options, bundle) {
        let bytes = 0;
        for (const name of filesOfStart(bundle)) {
          const output = bundle[name];
          if (output) bytes += gzipSync(contentOf(output)).length;
        }
        const size = Math.ceil(bytes / 1024);
        if (size > START_MAX_KB) {
          this.error(`the first screen takes ${size} KB, compressed, and may take ${START_MAX_KB}`);
        }
      },
    },
  };
}
