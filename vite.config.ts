import { defineConfig } from "vite";
import { offlineWorker } from "./build/offline-worker.ts";
import { panelText } from "./build/panel-text.ts";
import { startSize } from "./build/start-size.ts";

export default defineConfig({
  plugins: [panelText(), startSize(), offlineWorker()],
  build: { target: "es2022", outDir: "dist" },
});
