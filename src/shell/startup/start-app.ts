/** Builds every long-lived object once, in order, and shows the first view. */
import { renderHome } from "../bookshelf/home-page.ts";
import { createAppLayout } from "../router/layout.ts";
import { fadeBootScreen } from "./boot-screen.ts";

export async function startApp(): Promise<void> {
  const root = document.getElementById("app");
  if (!root) return;
  const layout = createAppLayout(root);
  await renderHome(layout.homeSlot);
  await fadeBootScreen();
}
