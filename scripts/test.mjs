/**
 * `npm test`: types, linter, unit tests, build and browser tests, in this order, and one closing
 * line that counts them. It stops at the first step that fails.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { installChromium, installPackages, NO_CHROMIUM, run, tool } from "./workshop.mjs";

installPackages();
// Now, and not after minutes: it may ask for a password.
const chromium = installChromium();
const reports = mkdtempSync(join(tmpdir(), "quillery-test-"));
const count = { passed: 0, failed: 0, skipped: 0 };

/** @param {string} project */
function tests(project) {
  const report = join(reports, `${project}.json`);
  const code = run(
    tool("vitest"),
    ["run", "--project", project, "--reporter=default", "--reporter=json", `--outputFile.json=${report}`],
    { env: { ...process.env, QUILLERY_CHROMIUM: chromium } },
  );
  try {
    const result = JSON.parse(readFileSync(report, "utf8"));
    count.passed += result.numPassedTests;
    count.failed += result.numFailedTests;
    count.skipped += result.numPendingTests;
  } catch {
    console.error(`The ${project} tests left no report.`);
    return code || 1;
  }
  return code;
}

function browserTests() {
  if (chromium) return tests("browser");
  console.error(NO_CHROMIUM);
  return 1;
}

/** @type {[name: string, step: () => number][]} */
const steps = [
  ["Types", () => run(tool("tsc"), [])],
  ["Linter", () => run(tool("biome"), ["check", "--error-on-warnings"])],
  ["Unit tests", () => tests("unit")],
  ["Build", () => run(tool("vite"), ["build", "--logLevel", "warn"])],
  ["Browser tests", browserTests],
];

let failed;
for (const [name, step] of steps) {
  console.log(`\n── ${name}`);
  if (step() !== 0) {
    failed = name;
    break;
  }
}
rmSync(reports, { recursive: true, force: true });
if (failed) {
  console.error(`\n${failed}: failed.`);
  count.failed ||= 1;
}
console.log(`\n${count.passed} passed, ${count.failed} failed${count.skipped ? `, ${count.skipped} skipped` : ""}`);
process.exit(failed ? 1 : 0);
