/** The assistant's sheets: which chapter is meant, and where the plot should go. */
import { formatThousands } from "../../../core/text/number-format.ts";
import { openSheet } from "../../shell/dialogs/sheet-frame.ts";
import { button, element } from "../../shell/elements.ts";
import type { ChapterChoice } from "./requests.ts";

const TOPIC_MAX = 200;

/** Draws a sheet; `answer` closes it. Backing out answers nothing. */
function openAssistantSheet<Answer>(
  title: string,
  draw: (body: HTMLElement, answer: (value: Answer) => void) => void,
): Promise<Answer | undefined> {
  return new Promise((resolve) => {
    const answer = (value?: Answer) => {
      sheet.close();
      resolve(value);
    };
    const classes = {
      overlay: "ui-sheet-overlay assistant-sheet-backdrop",
      dialog: "ui-sheet assistant-sheet",
      grab: "ui-sheet__grab assistant-sheet__grab",
    };
    const sheet = openSheet(document.body, () => answer(), { label: title, classes });
    const body = element("div", "assistant-sheet__body");
    sheet.body.append(
      element("h3", "assistant-sheet__title", title),
      body,
      button("取消", "ui-sheet__cancel assistant-sheet__cancel", () => answer()),
    );
    draw(body, answer);
  });
}

/** The list opens where the author writes. */
export function pickChapter(chapters: readonly ChapterChoice[]): Promise<ChapterChoice | undefined> {
  return openAssistantSheet("选一章", (body, answer) => {
    const list = element("div", "assistant-sheet__list");
    const items = chapters.map((chapter) => {
      const item = button("", "assistant-sheet__item", () => answer(chapter));
      item.disabled = chapter.words === 0;
      const size = chapter.words === 0 ? "空章" : `${formatThousands(chapter.words)} 字`;
      item.append(
        element("span", "assistant-sheet__item-title", chapter.label),
        element("span", "assistant-sheet__item-meta", size),
      );
      return item;
    });
    list.append(...items);
    body.append(list);
    items.findLast((item) => !item.disabled)?.scrollIntoView({ block: "center" });
  });
}

/** The topic, which may be empty. */
export function askPlotTopic(): Promise<string | undefined> {
  return openAssistantSheet("推演剧情：想往哪个方向走？（可留空）", (body, answer) => {
    const field = element("textarea", "ui-dialog__field assistant-sheet__input");
    field.rows = 2;
    field.maxLength = TOPIC_MAX;
    field.placeholder = "例：感情线怎么走？主角要不要黑化？";
    field.setAttribute("aria-label", "推演方向");
    body.append(
      field,
      button("开始推演", "ui-sheet__confirm assistant-sheet__go", () => answer(field.value.trim())),
    );
  });
}
