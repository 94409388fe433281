import { spawnSync } from "node:child_process";
import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, expect, test } from "vitest";
import { root, tool } from "../scripts/workshop.mjs";

let folder = "";
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** What the linter says of a small tree under this repository's own rules. */
function lint(files: Record<string, string>): string {
  folder = mkdtempSync(join(tmpdir(), "quillery-rules-"));
  cpSync(join(root, "biome.json"), join(folder, "biome.json"));
  cpSync(join(root, "build"), join(folder, "build"), { filter: (path) => !path.endsWith(".ts"), recursive: true });
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(join(folder, dirname(path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
  const result = spawnSync(tool("biome"), ["lint", "--vcs-enabled=false", "--colors=off"], { cwd: folder });
  return `${result.status}\n${result.stdout}${result.stderr}`;
}

test.each([
  [
    "two files that import each other",
    {
      "core/text/a.ts": 'import { b } from "./b.ts";\nexport const a = () => b;\n',
      "core/text/b.ts": 'import { a } from "./a.ts";\nexport const b = () => a;\n',
    },
    "noImportCycles",
  ],
  [
    "text placed as markup",
    { "core/text/a.ts": "export const show = (at: Element, text: string) => {\n  at.innerHTML = text;\n};\n" },
    "core/text/markup.ts alone",
  ],
  [
    "a method that older phones lack",
    { "src/shell/a.ts": "export const sorted = (names: string[]) => names.toSorted();\n" },
    "older phones",
  ],
])("the linter refuses %s", (_, files: Record<string, string>, rule) => {
  const said = lint(files);
  expect(said).toContain(rule);
  expect(said.startsWith("1\n")).toBe(true);
});
