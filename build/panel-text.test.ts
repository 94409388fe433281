import { mkdtemp, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { build, createServer, type InlineConfig, type ViteDevServer } from "vite";
import { afterAll, beforeAll, expect, test } from "vitest";
import pageScript from "../core/media/shared/page-channel.ts?page-script";
import pageStyle from "../src/ui/layers/type-scale.css?page-style";
import { panelText } from "./panel-text.ts";

let root: string;
const write = (name: string, text: string) => writeFile(path.join(root, name), text);

beforeAll(async () => {
  root = await mkdtemp(path.join(os.tmpdir(), "panel-text-"));
  await write("greeting.ts", `export const greeting: string = "$& 你好";`);
  await write("page.ts", `import { greeting } from "./greeting.ts";\n(globalThis as any).drawn = greeting;`);
  await write("page.css", `.a { color: red }`);
  await write(
    "host.ts",
    `import script from "./page.ts?page-script";\nimport style from "./page.css?page-style";\nexport { script, style };`,
  );
});
afterAll(() => rm(root, { recursive: true }));

const config = (): InlineConfig => ({ root, configFile: false, logLevel: "silent", plugins: [panelText()] });

async function buildHost(input: string) {
  const output = await build({
    ...config(),
    build: { write: false, lib: { entry: path.join(root, input), formats: ["es"], fileName: "host" } },
  });
  const [bundle] = [output].flat();
  if (!bundle || !("output" in bundle)) throw new Error("nothing was built");
  return import(`data:text/javascript;base64,${Buffer.from(bundle.output[0].code).toString("base64")}`);
}

/** What the page's own globals hold after its script ran. */
function run(script: string): { drawn?: unknown } {
  const page = {};
  new Function("globalThis", script)(page);
  return page;
}

/** The files whose change makes the development server build a text anew. */
async function usedFiles(server: ViteDevServer) {
  const modules = server.environments.ssr.moduleGraph.idToModuleMap.values();
  const texts = [...modules].filter(({ id }) => id?.startsWith("\0"));
  return texts.flatMap((text) => [...text.importedModules].map(({ file }) => path.basename(file ?? ""))).sort();
}

test("a page's script arrives as one text that runs alone, its stylesheet as written", async () => {
  const built = await buildHost("host.ts");
  expect(run(built.script)).toEqual({ drawn: "$& 你好" });
  expect(built.style).toBe(".a { color: red }");

  const server = await createServer({ ...config(), server: { middlewareMode: true, ws: false } });
  try {
    const served = await server.ssrLoadModule("/host.ts");
    expect(run(served.script)).toEqual({ drawn: "$& 你好" });
    expect(served.style).toBe(".a { color: red }");
    expect(await usedFiles(server)).toEqual(["greeting.ts", "page.css", "page.ts"]);
  } finally {
    await server.close();
  }
});

test("unit tests see the texts too", () => {
  expect(pageScript).not.toMatch(/^\s*(import|export)\b/m);
  expect(pageStyle).toContain("--fs-reader: 16px");
});

test.each([
  ["<!-- … <script", "script.ts?page-script", `console.log("<!--", "<script>")`],
  ["</style", "style.css?page-style", `.a::after { content: "</style>" }`],
  ["missing.ts", "unresolved.ts?page-script", `import "./missing.ts"`],
  ["host-only", "outside.ts?page-script", `import "host-only"`],
])("the build fails on %s in a page's text", async (fault, source, text) => {
  await write(source.replace(/\?.*/, ""), text);
  await write("faulty.ts", `import text from "./${source}";\nexport default text;`);
  await expect(buildHost("faulty.ts")).rejects.toThrow(fault);
});
