/** The second stage: people, world and structure, and what a red team has against them. */

import type { CharacterBible } from "../../market/topic/character-bible.ts";
import type { PackRedTeam } from "../../market/topic/pack-review.ts";
import type { WorldStructure } from "../../market/topic/world-structure.ts";
import { html, type Markup } from "../../text/markup.ts";
import {
  badge,
  buttonRow,
  fold,
  joined,
  note,
  rawFold,
  requestButton,
  row,
  rows,
  verbatim,
  warning,
  warnings,
} from "./controls.ts";
import { desk } from "./desk.ts";

const step = (title: string, isDone: boolean, done: string, open: string, more?: Markup | false) =>
  html`<h4>${title} ${badge(isDone ? done : open, isDone ? "done" : "pending")}${more}</h4>`;

export function drawPackStage(): Markup {
  const { isTopic, stitch } = desk;
  const { devPackSaved, bible, worldStructure, devReview, devRevision } = stitch;
  const intro =
    "先人物、再世界/结构、最后红队；每一步可停可重做。开发包只做设计依据，不写正文。红队给了改法时可「根据红队修改」整包改一版（保留 v1 供对照）。";
  const revised = devRevision !== undefined && badge("已修订 v2", "done");
  return html`<div class="r-entryhead"><h4>开发包（质量优先）</h4>${devPackSaved && badge("已存入素材箱", "done")}</div>
    ${note(intro)}
    ${step("① 人物圣经", bible !== undefined, "已生成", "未生成")}${drawPeople(bible)}
    ${step("② 世界与结构", worldStructure !== undefined, "已生成", "未生成")}${drawWorld(worldStructure)}
    ${step("③ 开发包红队", devReview !== undefined, "已评审", "未评审", revised)}${drawReview(devReview)}
    ${
      isTopic
        ? note("选题台还没有书：开发包会在「就开这本书」时和创作要求一起写进新书的素材箱（materials/选题开发.md）。")
        : buttonRow(
            requestButton(
              devPackSaved ? "重新保存开发包" : "保存开发包到素材箱",
              { type: "stitch-save-pack" },
              {
                disabled: !(bible || worldStructure),
              },
            ),
          )
    }`;
}

function drawPeople(bible: CharacterBible | undefined): Markup {
  const { inspirationCount: count, inspirationText, bibleWarnings } = desk.stitch;
  const borrowed = count > 0 && fold("inspiration", `参考了 ${count} 条拆书借鉴`, verbatim(inspirationText));
  if (!bible) return html`${borrowed}${requestButton("生成人物圣经（约 1 次调用）", { type: "stitch-bible" })}`;
  const { protagonist: hero, antagonist, supporting } = bible;
  const people = rows(
    row("主角", `${hero.name || "—"}${hero.identity && `（${hero.identity}）`}`),
    row("欲望", hero.want),
    row("需求", hero.need),
    row("创伤", hero.wound),
    row("谎言", hero.lie),
    row("弧光", hero.arc),
    row("声音", hero.voice),
    row("对手", `${antagonist.name || "—"}${antagonist.opposition && ` · 主题对立：${antagonist.opposition}`}`),
    row("升级", joined(antagonist.escalation)),
    row("配角", joined(supporting.map(({ name, function: use }) => `${name || "未命名"}${use && `（${use}）`}`))),
    row("关系网", bible.relationshipMap),
    row("声音笔记", bible.voiceNotes),
  );
  return html`${borrowed}${fold("bible-main", "主角 / 对手 / 配角", people, { open: true })}
    ${rawFold("bible-raw", "人物圣经原文", bible)}${warnings(bibleWarnings)}
    ${requestButton("重做人物圣经", { type: "stitch-bible" })}`;
}

function drawWorld(world: WorldStructure | undefined): Markup {
  if (!world) return requestButton("生成世界规则 + 结构（约 1 次调用）", { type: "stitch-world" });
  const { worldRules, first12Beats: beats, structure, truncated } = world;
  const counts = html`${worldRules.length} 条 · <b>前 12 章</b> ${beats.length} 章${truncated && "（未满 12 章）"}`;
  const plan = rows(
    row("故事形状", structure.shape),
    row("卷级相位", structure.volumePhases),
    row("黄金三章", structure.goldenThree),
    row("承诺-兑现", structure.promiseLadder),
    row("第一卷高潮", structure.firstVolumeClimax),
    ...beats.map(({ chapter, goal, conflict, turn, hook }) =>
      row(
        `第 ${chapter} 章`,
        `目标：${goal || "—"}；冲突：${conflict || "—"}；转折：${turn || "—"}；钩子：${hook || "—"}`,
      ),
    ),
  );
  return html`${rows(
    row("世界规则", counts),
    ...worldRules.map(({ rule, cost, consequence, hooks }, at) =>
      row(
        `规则 ${at + 1}`,
        html`${rule || "—"}${cost && html`<br>代价：${cost}`}${consequence && html`<br>后果：${consequence}`}${
          hooks.length > 0 && html`<br>钩子：${joined(hooks)}`
        }`,
      ),
    ),
  )}
    ${fold("world-structure", "结构处方与前 12 章节拍", plan)}
    ${rawFold("world-raw", "世界/结构原文", world)}${warnings(desk.stitch.worldWarnings)}
    ${requestButton("重做世界与结构", { type: "stitch-world" })}`;
}

const SEVERITIES = { blocker: "硬伤", major: "要改", minor: "次要" } as const;
const CONCLUSIONS = { pass: "可进入创作要求", revise: "需要修改", rethink: "建议回炉" } as const;

function drawReview(review: PackRedTeam | undefined): Markup {
  const { bible, worldStructure, devRevision, devReviewWarnings } = desk.stitch;
  if (!review) {
    const disabled = !(bible && worldStructure);
    return requestButton("红队评审开发包（约 1 次调用）", { type: "stitch-dev-review" }, { disabled });
  }
  const { verdict, issues, crashPoints, mustKeep } = review;
  return html`<p>结论：${CONCLUSIONS[verdict]}${devRevision && "（基于修订前 v1）"}</p>
    ${issues.map(
      ({ severity, problem, why, fix }) =>
        html`<div class="r-issue"><p><b>${SEVERITIES[severity]}</b> ${problem || "—"}</p><p>为什么：${why || "—"}</p><p>怎么改：${fix || "—"}</p></div>`,
    )}
    ${rows(row("最可能写崩", joined(crashPoints)), row("必须保留", joined(mustKeep)))}
    ${rawFold("devreview-raw", "红队原文", review)}${warnings(devReviewWarnings)}
    ${devRevision ? drawRevision(devRevision.changes) : drawRevisionOffer(issues.length > 0)}`;
}

function drawRevisionOffer(hasFindings: boolean): Markup {
  const hint =
    "红队给了「怎么改」：可让模型按意见改一版（人物圣经与世界/结构一起改，保留 v1 供对照）；也可以重做人物/世界，或带着问题进创作要求（进之前会再确认）。";
  return html`${hasFindings && note(hint)}${buttonRow(
    requestButton("根据红队修改（约 1 次调用）", { type: "stitch-dev-revise" }),
    requestButton("重做红队", { type: "stitch-dev-review" }),
  )}`;
}

export function drawChanges(key: string, changes: readonly string[], missing: string): Markup {
  if (changes.length === 0) return warning(missing);
  return fold(key, "修改说明", html`<ul>${changes.map((change) => html`<li>${change}</li>`)}</ul>`, { open: true });
}

function drawRevision(changes: readonly string[]): Markup {
  const missing = "修订稿缺少「修改说明」，请对照红队逐条核对是否真的改过。";
  const next = "上方人物圣经与世界/结构已是 v2；红队结论描述的是 v1，建议重做红队复核，或带着本次修订进创作要求。";
  return html`<h4 data-anchor="dev-revision">已生成修订稿 v2</h4>
    ${drawChanges("dev-revision-changes", changes, missing)}
    ${warnings(desk.stitch.devRevisionWarnings)}${note(next)}
    ${buttonRow(
      requestButton(
        "对比 v1 / v2（只读）",
        { type: "stitch-dev-diff" },
        {
          title: "只读对比，不会写入任何文件",
          always: true,
        },
      ),
      requestButton("重做红队（复核 v2）", { type: "stitch-dev-review" }),
    )}`;
}
