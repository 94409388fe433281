/** Words of the author's own lists that stand in the book: what platforms forbid, and what gives a machine away. */
import type { TermIssue } from "../../../project/review/check-issue.ts";
import type { StudioState, TermState } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { formatThousands } from "../../../text/number-format.ts";
import { withClichePhrases } from "../editing/document-templates.ts";
import { startEdit } from "../editing/edit-mode.ts";
import { typeText } from "../editing/edit-session.ts";
import type { Feature } from "../feature.ts";
import { actionButton } from "../frame/controls.ts";
import { panel, persist, post, redraw } from "../panel.ts";
import { isResting, restAfterPress } from "../resting.ts";
import { checksSection, hint, issueGroup, nothingFound } from "./checks-section.ts";
import { ignoreButton, issueCard, placeButtons } from "./issue-card.ts";

type ListKind = "profanity" | "cliche";

let onlyErrors = false;

const isEmptyList = ({ counts }: TermState) => counts.mustFix + counts.warn + counts.whitelist === 0;

function listSize({ counts }: TermState, name: string): string {
  const shared = counts.globalTerms > 0 ? `（含全局词表 ${counts.globalTerms} 条）` : "";
  return `词表共 ${counts.mustFix + counts.warn} ${name}、${counts.whitelist} 个豁免词${shared}。`;
}

function termGroup(kind: ListKind, level: TermIssue["level"], { issues, totals }: TermState): Markup {
  return issueGroup(
    kind,
    level === "error" ? "必改" : "提示",
    totals[level],
    issues.filter((issue) => issue.level === level),
    (issue) => drawTerm(kind, issue),
  );
}

function drawTerm(kind: ListKind, { id, level, title, message, occurrences }: TermIssue): Markup {
  return issueCard({
    level,
    badge: level === "error" ? "必改" : "提示",
    actions: [
      actionButton("加入白名单", "cs-whitelist", {
        className: "mini",
        disabled: isResting(`allow ${kind} ${title}`),
        data: { kind, word: title },
      }),
      ignoreButton(id),
    ],
    message,
    places: placeButtons(id, occurrences),
  });
}

export function profanitySection({ profanity }: StudioState): Markup {
  if (isEmptyList(profanity)) {
    return checksSection({
      title: "敏感词",
      body: nothingFound(
        "还没有敏感词表。平台敏感/违禁规则因平台而异，词表由你自行维护：每行一个词，分「必改 / 提示 / 白名单」三小节；也可在设置里指定一份全局词表供所有项目共用。",
        actionButton("手写词表", "edit", { className: "mini primary", data: { kind: "profanity" } }),
      ),
    });
  }
  const { total, totals } = profanity;
  const size = listSize(profanity, "个敏感词");
  if (total === 0) return checksSection({ title: "敏感词", body: nothingFound(`未发现敏感词。${size}`) });
  const filter = (label: string, value: "all" | "error", isActive: boolean) =>
    html`<button type="button" class="seg-item${isActive && " active"}" data-action="pf-filter" data-filter="${value}" aria-pressed="${String(isActive)}">${label}</button>`;
  return checksSection({
    title: "敏感词",
    count: total,
    body: html`
      ${hint(`${size}扫描纯本地、不耗 token；结果仅提示，点击位置可一键跳转；「加入白名单」会把该词写入 profanity.md 的豁免小节，全书不再提示。`)}
      <div class="seg">${filter(`全部 ${formatThousands(total)}`, "all", !onlyErrors)}${filter(`只看必改 ${formatThousands(totals.error)}`, "error", onlyErrors)}</div>
      ${termGroup("profanity", "error", profanity)}
      ${!onlyErrors && termGroup("profanity", "warn", profanity)}
      ${onlyErrors && totals.error === 0 && html`<p class="cs-note">没有必改项，切回「全部」可查看提示项。</p>`}`,
  });
}

export function clicheSection({ cliche }: StudioState): Markup {
  const { total, counts } = cliche;
  const findings = [termGroup("cliche", "error", cliche), termGroup("cliche", "warn", cliche)];
  // Who allows a word that dates his book has a list, and nothing in it to be found.
  if (counts.mustFix + counts.warn === 0) {
    const missing = counts.whitelist > 0 ? `词表里只有 ${counts.whitelist} 个豁免词，还没有套话` : "还没有套话词表";
    const offer = nothingFound(
      `${missing}。词表双端生效：生成/续写时注入提示词禁用，同时本地扫描正文报提示。词条只收高置信度的 AI 高频套句，写全长短语（如「嘴角勾起一抹冷笑」），宁少勿滥。`,
      actionButton("从模板创建词表", "cs-cliche-template", { className: "mini primary" }),
    );
    // Words that date the book are found without a list.
    return checksSection({ title: "套话/AI 腔", count: total, body: [offer, ...findings] });
  }
  const size = listSize(cliche, "条套话");
  return checksSection({
    title: "套话/AI 腔",
    count: total,
    body:
      total === 0
        ? nothingFound(`未发现套话命中。${size}`)
        : [
            hint(
              `${size}命中仅提示不阻断——刻意使用可「忽略」，「加入白名单」会把该词写入 cliche.md 的豁免小节，全书不再提示。词表同时注入生成提示词禁用。`,
            ),
            ...findings,
          ],
  });
}

/** In the editor and unsaved: the author decides what of it becomes his list. */
function beginWithTemplate(): void {
  const session = panel.docs.get("cliche");
  if (!session) return;
  typeText(session, withClichePhrases(session.current));
  startEdit("cliche");
  persist();
}

export const wordLists: Feature = {
  actions: {
    "pf-filter": ({ dataset }) => {
      onlyErrors = dataset.filter === "error";
      redraw();
    },
    "cs-whitelist": ({ dataset: { kind, word = "" } }) => {
      if (!restAfterPress(`allow ${kind} ${word}`)) return;
      post({ type: kind === "cliche" ? "clicheWhitelist" : "profanityWhitelist", word });
    },
    "cs-cliche-template": beginWithTemplate,
  },
};
