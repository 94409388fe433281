/** `npm start`: installs what is missing, builds, and serves the application on this machine. */
import { installPackages, root, run, tool } from "./workshop.mjs";

installPackages();
const built = run(tool("vite"), ["build", "--logLevel", "warn"]);
if (built !== 0) process.exit(built);

const { preview } = await import("vite");
const server = await preview({
  root,
  logLevel: "warn",
  preview: { host: "localhost", port: Number(process.env.PORT ?? 4173) },
});
console.log(`\n  墨灯已经点亮：${server.resolvedUrls?.local[0] ?? ""}\n  按 Ctrl+C 结束。\n`);
