/**
 * Every panel is a page of its own, and the host holds that page's script and stylesheets as text. A module imported
 * with `?page-script` is compiled, with everything it imports, into one self-contained function text; one imported
 * with `?page-style` gives the stylesheet's text. Both are the module's default export, and both come out the same in
 * the development server, the build and the unit tests.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import { rolldown } from "rolldown";
import type { Plugin } from "vite";
import { breaksOutOf } from "../src/panels/inline-text.ts";

const QUERIES = { "?page-script": "script", "?page-style": "style" } as const;
/** The text is a plain module, whatever the file was: "….css?page-style" itself would be taken for a stylesheet. */
const TEXT_MODULE = /^\0(.*)-page-(script|style)\.js$/;

/** Compiles a page script and all it imports to one function text; `files` are the modules that went into it. */
export async function compilePageScript(file: string, minify: boolean): Promise<{ text: string; files: string[] }> {
  const bundle = await rolldown({
    input: file,
    platform: "browser",
    onLog(_level, log) {
      // Left alone, such an import becomes a global that no page has.
      if (log.code === "UNRESOLVED_IMPORT") throw new Error(log.message);
    },
  });
  try {
    const { output } = await bundle.generate({ format: "iife", minify, codeSplitting: false });
    const [chunk] = output;
    // Not the chunk's own list of modules: it leaves out those whose constants were inlined.
    return { text: chunk.code.trim(), files: await bundle.watchFiles };
  } finally {
    await bundle.close();
  }
}

export function panelText(): Plugin {
  let minify = false;
  return {
    name: "quillery:panel-text",
    enforce: "pre",
    configResolved(config) {
      minify = config.command === "build";
    },
    async resolveId(source, importer) {
      const query = source.slice(source.lastIndexOf("?"));
      if (!Object.hasOwn(QUERIES, query)) return null;
      const resolved = await this.resolve(source.slice(0, -query.length), importer, { skipSelf: true });
      return resolved && `\0${resolved.id}-page-${QUERIES[query as keyof typeof QUERIES]}.js`;
    },
    async load(id) {
      const [, file, element] = TEXT_MODULE.exec(id) ?? [];
      if (!file) return null;
      const { text, files } =
        element === "script"
          ? await compilePageScript(file, minify)
          : { text: await readFile(file, "utf8"), files: [file] };
      for (const used of files) this.addWatchFile(used);
      const fault = breaksOutOf(element as "script" | "style", text);
      if (fault) this.error(`${path.basename(file)} holds "${fault}", which would end its own element in the page`);
      return { code: `export default ${JSON.stringify(text)};`, moduleType: "js", map: null };
    },
  };
}
