/*
 * Holds the floor rules against the program itself and against small trees made up for single
 * rules. The program is read from the disk and must have no fault at all. The made-up trees go
 * straight to `floorFaults`, which takes texts by path and reads no files, so their modules need
 * not exist. Cases with an empty list of faults show what the rules must let through.
 */
import { expect, test } from "vitest";
import { root } from "../scripts/workshop.mjs";
import { floorFaults, readProgram } from "./floors.ts";

test("every module of the program imports from its own floor or from below", () => {
  expect(floorFaults(readProgram(root))).toEqual([]);
});

// Each case has a title, the modules by path and a part of each expected fault. An imported module
// may be absent from the tree, since its floor is told from its path: `../ai/b.ts` in `core/text`
// becomes `core/ai/b.ts`, floor 2 above floor 0, a fault.
test.each<[string, Record<string, string>, string[]]>([
  [
    "a higher floor",
    { "core/text/a.ts": 'export { x } from "../../src/shell/x.ts";', "src/shell/x.ts": "" },
    ["core/text/a.ts imports src/shell/x.ts"],
  ],
  [
    "a higher floor, over several lines and with types among the names",
    { "core/text/a.ts": 'import {\n  type A,\n  b,\n} from "../ai/b.ts";', "core/ai/b.ts": "" },
    ["core/text/a.ts imports core/ai/b.ts"],
  ],
  [
    "types, late modules and what every floor may use",
    {
      "core/text/a.ts": 'import type { A } from "../ai/a.ts";\nimport { type B, type C } from "../ai/a.ts";',
      "core/project/b.ts": 'const late = () => import("../checks/c.ts");\nlet a: typeof import("../ai/a.ts");',
      "core/project/c.ts": 'import { isTaskRunning } from "../ai/task-lock.ts";',
    },
    [],
  ],
  ["a new folder without a floor", { "core/new/a.ts": "" }, ["core/new/a.ts stands on no floor"]],
  [
    "test equipment in the program",
    { "core/text/a.ts": 'import { x } from "../../testing/x.ts";' },
    ["core/text/a.ts imports testing/x.ts, which is no part of the program"],
  ],
  [
    "a panel's page that reaches a book's files by a detour",
    {
      "core/media/a.ts": 'import { n } from "../project/notes.ts";',
      "core/project/notes.ts": 'import { s } from "./notes-file.ts";',
      "core/project/notes-file.ts": 'import { s } from "../../src/platform/s.ts";',
      "src/platform/s.ts": "",
    },
    [
      "core/project/notes.ts imports core/project/notes-file.ts, which reaches the store",
      "core/media/a.ts → core/project/notes.ts → core/project/notes-file.ts → src/platform/s.ts: a panel's page",
    ],
  ],
  [
    "a story's document that reads its own file",
    {
      "core/project/ledgers/recap.ts": 'import { t } from "../../../src/platform/book/text-files.ts";',
      "core/project/ledgers/recap-file.ts": 'import { t } from "../../../src/platform/book/text-files.ts";',
      "core/project/restructure/plan.ts": 'import { r } from "../ledgers/recap-file.ts";',
      "src/platform/book/text-files.ts": "",
    },
    ["core/project/ledgers/recap.ts imports src/platform/book/text-files.ts, which reaches the store"],
  ],
  [
    "a script compiled into a page from another folder",
    {
      "src/panels/assets.ts": 'import script from "../ui/swipe.ts?page-script";',
      "src/ui/swipe.ts": 'import { lock } from "../../core/ai/task-lock.ts";',
      "core/ai/task-lock.ts": "",
    },
    ["src/ui/swipe.ts → core/ai/task-lock.ts: a panel's page"],
  ],
  [
    "a page's messages and tables",
    {
      "core/media/a.ts":
        'import { m } from "../studio/studio-protocol.ts";\nimport { p } from "../ai/provider-presets.ts";',
      "core/studio/studio-protocol.ts": "",
    },
    [],
  ],
  [
    "a table that isn't one",
    { "core/ai/author-text.ts": 'import { x } from "./chat-client.ts";', "core/ai/chat-client.ts": "" },
    ["core/ai/author-text.ts serves every floor"],
  ],
])("%s", (_, files, faults) => {
  const found = floorFaults(new Map(Object.entries(files)));
  // Compared first, so that a fault nobody expected fails the case; the loop below looks only at
  // the expected ones.
  expect(found.length).toBe(faults.length);
  faults.forEach((fault, i) => {
    // Compares by position, so a case must list its faults in the order of the checks: floors,
    // then tables, then pages. A part of the message is enough, which leaves the advice at its end
    // free to change.
    expect(found[i]).toContain(fault);
  });
});
