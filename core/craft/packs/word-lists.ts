/** The word lists that come with the program, as the files that start-up puts among the shared materials. */
import type { TextFile } from "../../../src/platform/file-store.ts";
import answers from "./word-lists/回答方式词.md?raw";
import setting from "./word-lists/场景氛围词.md?raw";
import speech from "./word-lists/对话语气词.md?raw";
import fighting from "./word-lists/打斗动词.md?raw";
import eyes from "./word-lists/眼底情绪词.md?raw";
import smiles from "./word-lists/笑意词.md?raw";
import looks from "./word-lists/视线词.md?raw";

/** All texts lie in this module: import it when they are needed, not before. */
export const WORD_LISTS: readonly TextFile[] = [
  { path: "打斗动词.md", text: fighting },
  { path: "对话语气词.md", text: speech },
  { path: "场景氛围词.md", text: setting },
  { path: "视线词.md", text: looks },
  { path: "回答方式词.md", text: answers },
  { path: "眼底情绪词.md", text: eyes },
  { path: "笑意词.md", text: smiles },
];
