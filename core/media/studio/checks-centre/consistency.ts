/** Names written in two ways, and the dead who act. */
import type { ConsistencyIssue } from "../../../project/review/check-issue.ts";
import type { StudioState } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { growing } from "../../shared/growing-list.ts";
import { openRevise } from "../dialogs/text-dialogs.ts";
import type { Feature } from "../feature.ts";
import { actionButton, ledgerButton } from "../frame/controls.ts";
import { chapters, genRunning, panel, post } from "../panel.ts";
import { isResting, restAfterPress } from "../resting.ts";
import { checksSection, hint, nothingFound, severityGroups, severityWord, WARNING_GROUPS } from "./checks-section.ts";
import { consistencyInstruction, messagesByChapter } from "./finding-texts.ts";
import { ignoreButton, issueCard, miniButton, placeButtons } from "./issue-card.ts";

export function consistencySection({ consistency }: StudioState): Markup {
  const { issues, total, entityCount } = consistency;
  const disabled = genRunning();
  if (entityCount === 0) {
    return checksSection({
      title: "一致性",
      body: nothingFound(
        "还没有实体词表。从已成章节的正文提取实体（人名、地点、势力等）后，纯本地扫描写法漂移与已死人物复活；词表是 Markdown，随时手写修改。",
        ledgerButton("从正文提取", "entities", { className: "mini primary", disabled }),
        actionButton("手写词表", "edit", { className: "mini", data: { kind: "entities" } }),
      ),
    });
  }
  return checksSection({
    title: "一致性",
    count: total,
    extras: [ledgerButton("重新提取", "entities", { className: "mini", disabled })],
    body: [
      total === 0
        ? nothingFound(`共 ${entityCount} 个实体，未发现一致性问题。`)
        : hint(
            `共 ${entityCount} 个实体。扫描完全在本地进行、不消耗 token；结果仅为提示，不会改正文。写法相近的词可一键加入别名，加入后该条不再出现。`,
          ),
      ...severityGroups("consistency", WARNING_GROUPS, consistency, drawIssue),
      // Each of them costs a request: first the findings, some of which a press mends in the whole book.
      fixRows(issues),
    ],
  });
}

function drawIssue({ id, kind, severity, entity, title, message, occurrences }: ConsistencyIssue): Markup {
  return issueCard({
    level: severity,
    badge: severityWord(severity),
    kind: kind === "drift" ? "写法漂移" : "已死复活",
    actions: [
      kind === "drift" && miniButton(`一键替换为「${entity}」`, "cs-rule-fix", { from: title, to: entity }),
      kind === "drift" &&
        actionButton(`把「${title}」加入别名`, "cs-alias", {
          className: "mini",
          disabled: isResting(`alias ${entity} ${title}`),
          data: { title: entity, alias: title },
        }),
      ignoreButton(id),
    ],
    message,
    places: placeButtons(id, occurrences),
  });
}

function fixRows(issues: readonly ConsistencyIssue[]): Markup {
  const rows = [...messagesByChapter(issues)];
  if (rows.length === 0) return html``;
  const draw = (at: number) => {
    const [chapter, messages] = rows[at] ?? [];
    if (chapter === undefined || !messages) return html``;
    return html`<div class="checks-ignored-row"><span>第${chapter}章（${messages.length} 个问题）</span>${miniButton("按这些问题重写本章", "cs-revise-consistency", { index: chapter })}</div>`;
  };
  return html`<div class="cs-group"><h4 class="cs-group-title">按章修复<span>${rows.length}</span></h4><div${growing("fix by chapter", { count: rows.length, draw, portion: 10 })}></div></div>`;
}

export const consistencyChecks: Feature = {
  actions: {
    "cs-alias": ({ dataset: { title = "", alias = "" } }) => {
      if (restAfterPress(`alias ${title} ${alias}`)) post({ type: "entityAlias", title, alias });
    },
    "cs-revise-consistency": ({ dataset }) => {
      const index = Number(dataset.index);
      const messages = messagesByChapter(panel.state?.consistency.issues ?? []).get(index);
      if (messages)
        openRevise("chapter", { id: chapters().atIndex(index)?.id, index }, consistencyInstruction(messages));
    },
  },
};
