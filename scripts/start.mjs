/** `npm start`: installs what is missing, builds, and serves the application on this machine. */
import { installPackages, root, run, tool } from "./workshop.mjs";

installPackages();
const built = run(tool("vite"), ["build", "--logLevel", "warn"]);
if (built !== 0) process.exit(built);

const { preview } = await import("vite");
const port = Number(process.env.PORT ?? 4173);
const address = `http://localhost:${port}/`;
try {
  // The browser keeps the books under this very address: on another port the author would find an empty shelf.
  await preview({ root, logLevel: "warn", preview: { host: "localhost", port, strictPort: true } });
} catch (error) {
  console.error(
    `\n  没能在 ${address} 开灯：${error instanceof Error ? error.message : error}\n` +
      `  墨灯可能已经开着，先在浏览器里打开这个地址看看。\n` +
      `  书稿存在浏览器里这个地址名下，换端口（PORT=…）会看到一个空书架。\n`,
  );
  process.exit(1);
}
console.log(`\n  墨灯已经点亮：${address}\n  按 Ctrl+C 结束。\n`);
