/**
 * Serves the finished build to the browser tests, on a free port of this machine. With `QUILLERY_APP_URL` they go to a
 * server that runs already, such as that of `npm run dev`.
 */
import { preview } from "vite";
import type { TestProject } from "vitest/node";

declare module "vitest" {
  export interface ProvidedContext {
    appUrl: string;
  }
}

export default async function serveBuild(project: TestProject) {
  const running = process.env.QUILLERY_APP_URL;
  if (running) {
    project.provide("appUrl", running);
    return;
  }
  const server = await preview({ logLevel: "error", preview: { host: "localhost", port: 0 } });
  const url = server.resolvedUrls?.local[0];
  if (!url) throw new Error("the build is not being served");
  project.provide("appUrl", url);
  return () => server.close();
}
