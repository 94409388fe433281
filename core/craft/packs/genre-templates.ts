/** The genre templates that come with the program, as the files that start-up puts into its asset folder. */
import type { TextFile } from "../../../src/platform/file-store.ts";
import dushi from "./templates/dushi.md?raw";
import guyan from "./templates/guyan.md?raw";
import niandai from "./templates/niandai.md?raw";
import wuxianliu from "./templates/wuxianliu.md?raw";
import xihuan from "./templates/xihuan.md?raw";
import xuanhuan from "./templates/xuanhuan.md?raw";
import yanqing from "./templates/yanqing.md?raw";
import yanqingEmotion from "./templates/yanqing-emotion.md?raw";

/** All texts lie in this module: import it when they are needed, not before. */
export const GENRE_TEMPLATES: readonly TextFile[] = [
  { path: "templates/xuanhuan.md", text: xuanhuan },
  { path: "templates/dushi.md", text: dushi },
  { path: "templates/xihuan.md", text: xihuan },
  { path: "templates/wuxianliu.md", text: wuxianliu },
  { path: "templates/yanqing.md", text: yanqing },
  { path: "templates/yanqing-emotion.md", text: yanqingEmotion },
  { path: "templates/niandai.md", text: niandai },
  { path: "templates/guyan.md", text: guyan },
];
