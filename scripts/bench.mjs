/** `npm run bench`: times the program on a book of 2,000 chapters. `npm run bench -- open` measures one row alone. */
import { installChromium, installPackages, NO_CHROMIUM, root } from "./workshop.mjs";

installPackages();
const executablePath = installChromium({ whole: true });
if (!executablePath) {
  console.error(NO_CHROMIUM);
  process.exit(1);
}
const { runnerImport } = await import("vite");
/** @type {{ module: typeof import("../bench/run.ts") }} */
const { module } = await runnerImport("./bench/run.ts", { root });
const holds = await module.runBench({ root, executablePath, wanted: process.argv.slice(2) });
process.exit(holds ? 0 : 1);
