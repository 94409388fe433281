import { defineConfig } from "vite";
import { offlineWorker } from "./build/offline-worker.ts";
import { panelText } from "./build/panel-text.ts";

export default defineConfig({
  plugins: [panelText(), offlineWorker()],
  build: { target: "es2022", outDir: "dist" },
});
