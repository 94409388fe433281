/** The ledgers as a model writes them anew, with their fields in the form that the program reads. */
import { ENTITY_FIELD_LABELS } from "../../project/bible/entities.ts";
import { saysAlive, saysDead } from "../../project/bible/life-status.ts";
import { FORESHADOW_FIELD_LABELS, FORESHADOW_STATUSES } from "../../project/ledgers/foreshadow-ledger.ts";
import { normalizeTimeline, TIMELINE_FIELD_LABELS, validateTimeline } from "../../project/ledgers/timeline.ts";
import { generatedLedger } from "../../text/generated-document.ts";

const CLUE_STATUS_RE = new RegExp(`^(- ${FORESHADOW_FIELD_LABELS.status}：)(.+)$`, "gm");

export function generatedForeshadowing(reply: string): string {
  const choices = { [FORESHADOW_FIELD_LABELS.status]: FORESHADOW_STATUSES };
  const ledger = generatedLedger(reply, Object.values(FORESHADOW_FIELD_LABELS), choices);
  return ledger.replace(CLUE_STATUS_RE, (_, label, status) => label + clueStatus(status));
}

/** 已回收 and 待埋设: one such word would have the whole ledger refused. What isn't planted yet is a plan, as 埋设 is. */
function clueStatus(written: string): string {
  const done = /^已经?(.{2})/.exec(written)?.[1] ?? "";
  if (FORESHADOW_STATUSES.includes(done)) return done;
  if (/^(?:[未待]|尚未|[还暂]未|计划|预计)/.test(written)) return "埋设";
  return written.startsWith("部分") ? "铺垫" : written;
}

const LIFE_STATUS_RE = new RegExp(`^(- ${ENTITY_FIELD_LABELS.status}：)(.+)$`, "gm");

export function generatedEntities(reply: string): string {
  const choices = { [ENTITY_FIELD_LABELS.type]: ["人物", "地点", "势力", "功法", "物品"] };
  const list = generatedLedger(reply, Object.values(ENTITY_FIELD_LABELS), choices);
  return list.replace(LIFE_STATUS_RE, (_, label, status) => label + lifeStatus(status));
}

/** 死亡（坠崖） is 死亡, but 死亡（假死脱身） has to stay as it is: he lives. */
function lifeStatus(written: string): string {
  if (saysDead(written)) return "死亡";
  return saysAlive(written) ? "存活" : written;
}

export function generatedTimeline(reply: string): string {
  const text = generatedLedger(reply, Object.values(TIMELINE_FIELD_LABELS));
  // A chapter that can't be read would be written empty, and then nothing looked wrong any more.
  return validateTimeline(text).length > 0 ? text : normalizeTimeline(text);
}
