import { defineConfig } from "vite";
import { panelText } from "./build/panel-text.ts";

export default defineConfig({
  plugins: [panelText()],
  build: { target: "es2022", outDir: "dist" },
});
