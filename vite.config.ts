import { defineConfig } from "vite";
import { offlineWorker } from "./build/offline-worker.ts";
import { panelText } from "./build/panel-text.ts";
import { startSize } from "./build/start-size.ts";

export default defineConfig({
  plugins: [panelText(), startSize(), offlineWorker()],
  build: {
    target: "es2022",
    outDir: "dist",
    // On a slow machine, advice about the build would be the first thing that a newcomer reads.
    rolldownOptions: { checks: { bundlerTimings: false } },
  },
});
