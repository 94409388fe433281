import { randomBytes } from "node:crypto";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { build } from "vite";
import { expect, test } from "vitest";
import { startSize } from "./start-size.ts";

test("the build refuses a start that grew too long, and counts nothing that comes later", async () => {
  const root = await mkdtemp(path.join(os.tmpdir(), "start-size-"));
  const buildWith = async (start: string) => {
    await writeFile(path.join(root, "index.html"), '<script type="module" src="/start.js"></script>');
    await writeFile(path.join(root, "start.js"), start);
    await writeFile(path.join(root, "late.js"), `export const text = "${randomBytes(90_000).toString("base64")}";`);
    return build({ root, configFile: false, logLevel: "silent", plugins: [startSize()], build: { write: false } });
  };
  try {
    await buildWith('import("./late.js").then(({ text }) => console.log(text));');
    await expect(buildWith('import { text } from "./late.js"; console.log(text);')).rejects.toThrow(
      /the first screen takes \d+ KB/,
    );
  } finally {
    await rm(root, { recursive: true });
  }
});
