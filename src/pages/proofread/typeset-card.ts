/** The switches of typesetting, and what they would change. */
import { chapterName } from "../../../core/project/outline/outline-model.ts";
import { formatThousands } from "../../../core/text/number-format.ts";
import { button, element } from "../../shell/elements.ts";
import { fillByPortions } from "../more-rows.ts";
import type { TypesetChapter, TypesetPlan } from "./typeset-book.ts";
import { TYPESET_CHANGE_LABELS, TYPESET_OPTIONS, type TypesetOptions } from "./typeset-text.ts";

/**
 * Handed to fillByPortions as the portion size, so a plan for a long book need not put every row
 * on the page at once.
 */
const CHAPTERS_AT_ONCE = 30;

/**
 * What the card leaves to its owner: it neither scans nor writes chapters, and a new plan reaches
 * it through show().
 */
interface TypesetCardActions {
  preview(): void;
  apply(): void;
  compare(label: string, before: string, after: string): void;
}

export class TypesetCard {
  readonly element = element("section", "page-card");
  /** What the last preview found. */
  plan: TypesetPlan | undefined;
  readonly #actions: TypesetCardActions;
  readonly #apply: HTMLButtonElement;
  /**
   * Stays in the card for good; show() swaps its children, either the hint or the rendered plan.
   */
  readonly #plan = element("div", "typeset-plan");

  /** The switches change `options` in place. */
  constructor(options: TypesetOptions, actions: TypesetCardActions) {
    this.#actions = actions;
    this.#apply = button("应用排版", "page-button page-button--main", () => actions.apply());
    const switches = element("div", "typeset-options");
    for (const { key, label, hint } of TYPESET_OPTIONS) {
      const option = element("label", "typeset-option");
      const box = element("input");
      box.type = "checkbox";
      box.checked = options[key];
      // A plan holds finished texts made with the switches as they stood, so flipping one drops
      // it. Otherwise Apply would write a result that no longer matches the boxes. The new value
      // is stored in the shared options first, where the next preview can read it.
      box.addEventListener("change", () => {
        options[key] = box.checked;
        this.show(undefined);
      });
      const text = element("span");
      text.append(element("strong", "", label), element("small", "page-note", hint));
      option.append(box, text);
      switches.append(option);
    }
    const buttons = element("div", "page-buttons");
    buttons.append(
      button("生成预览", "page-button", () => actions.preview()),
      this.#apply,
    );
    this.element.append(
      element("h3", "page-card__title", "一键排版"),
      element(
        "p",
        "page-note",
        "只调整版式与可选标点，不合并硬换行、不新增段落。先生成预览，确认后再写回；有改动的章节才会落盘。",
      ),
      switches,
      buttons,
      this.#plan,
    );
    // Brings the fresh card into its state without a plan: Apply hidden, the hint in place. It
    // needs both #apply and #plan, so it comes after they are set.
    this.show(undefined);
  }

  /** Without a plan there is nothing to apply. */
  show(plan: TypesetPlan | undefined): void {
    this.plan = plan;
    // Hidden in two cases: no plan at all, and a plan whose preview found no chapter to change. In
    // the second case a summary is still drawn below.
    this.#apply.hidden = !plan?.chapters.length;
    this.#plan.replaceChildren(
      ...(plan
        ? this.#renderPlan(plan)
        : [
            element(
              "p",
              "page-note",
              "点「生成预览」后，这里会列出每章的字数变化与改动类型；可以逐章看差异，再决定是否应用。",
            ),
          ]),
    );
  }

  #renderPlan({ chapters, totalChanges, totalPunctuationFixes }: TypesetPlan): HTMLElement[] {
    // The punctuation fixes are already part of totalChanges, so the two numbers must not be
    // added: 12 changes with 5 fixes among them read as "共 12 处 · 标点/错别字 5 处".
    const marks = totalPunctuationFixes > 0 ? ` · 标点/错别字 ${totalPunctuationFixes} 处` : "";
    const head = element("p", "typeset-plan__head");
    head.append(
      element("strong", "", `${chapters.length} 章有改动`),
      element("span", "page-note", `共 ${totalChanges} 处${marks}`),
    );
    if (chapters.length === 0) return [head, element("p", "page-note", "按当前选项排版后没有变化。")];
    const list = element("ul", "typeset-plan__chapters");
    const draw = ({ file, after, wordsBefore, wordsAfter, changes }: TypesetChapter) => {
      const row = element("li", "typeset-plan__chapter");
      const name = chapterName(file);
      const text = element("div", "typeset-plan__text");
      // Keeps the order that typesetText gave, the most frequent kind first, for example "行首缩进 40
      // · 换行符 1".
      const kinds = changes.map(({ kind, count }) => `${TYPESET_CHANGE_LABELS[kind]} ${count}`).join(" · ");
      text.append(
        element("strong", "", name),
        element("small", "page-note", `字数 ${formatThousands(wordsBefore)} → ${formatThousands(wordsAfter)}`),
        element("small", "page-note", kinds),
      );
      // The comparison takes both texts from the plan and reads nothing again, so it shows the
      // same result that applying the plan would write.
      row.append(
        text,
        button("看差异", "page-button", () => this.#actions.compare(`${name} · 排版预览`, file.content, after)),
      );
      return row;
    };
    const more = fillByPortions(list, chapters, draw, { portion: CHAPTERS_AT_ONCE, unit: "章" });
    const hint = "应用前还会再确认一次；只会写有改动的章，未改动的章保持原样。";
    return [head, list, more, element("p", "page-note", hint)];
  }
}
