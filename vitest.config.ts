import { defineConfig } from "vitest/config";
import { panelText } from "./build/panel-text.ts";

export default defineConfig({
  plugins: [panelText()],
  test: {
    // Far above what any test needs: a slow machine is no fault of the code. What a step waits for has a limit of its own.
    testTimeout: 600_000,
    hookTimeout: 600_000,
    projects: [
      {
        extends: true,
        test: {
          name: "unit",
          include: ["{core,src,testing,build,scripts}/**/*.test.ts"],
          expect: { poll: { timeout: 20_000 } },
        },
      },
      {
        extends: true,
        test: {
          name: "browser",
          include: ["e2e/**/*.test.ts"],
          globalSetup: ["e2e/serve-build.ts"],
          // As long as the browser's driver waits.
          expect: { poll: { timeout: 30_000 } },
          maxWorkers: 4,
          // The files of a worker share its browser and its driver, whose start is an eighth of all work.
          isolate: false,
        },
      },
    ],
  },
});
