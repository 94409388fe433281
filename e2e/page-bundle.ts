/** Makes one script of a module and all that it imports, stylesheets included, for a test to put into a page. */
import { build, type Rolldown } from "vite";
import { panelText } from "../build/panel-text.ts";

export async function bundleForPage(entry: string): Promise<string> {
  const built = await build({
    configFile: false,
    logLevel: "error",
    plugins: [panelText()],
    build: {
      write: false,
      minify: false,
      rolldownOptions: { input: entry, output: { format: "iife", codeSplitting: false } },
    },
  });
  return (built as Rolldown.RolldownOutput).output[0].code;
}
