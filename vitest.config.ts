import { defineConfig } from "vitest/config";
import { panelText } from "./build/panel-text.ts";

export default defineConfig({
  plugins: [panelText()],
  test: {
    projects: [
      {
        extends: true,
        test: {
          name: "unit",
          include: ["{core,src,testing,build,scripts}/**/*.test.ts"],
          // Far above what any test needs: a busy machine is no fault of the code.
          testTimeout: 30_000,
          expect: { poll: { timeout: 20_000 } },
        },
      },
      {
        extends: true,
        test: {
          name: "browser",
          include: ["e2e/**/*.test.ts"],
          globalSetup: ["e2e/serve-build.ts"],
          testTimeout: 60_000,
          hookTimeout: 60_000,
          // As long as the browser's driver waits.
          expect: { poll: { timeout: 30_000 } },
          maxWorkers: 4,
        },
      },
    ],
  },
});
