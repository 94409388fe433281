/** The ledgers as a model writes them anew, with their fields in the form that the program reads. */
import { ENTITY_FIELD_LABELS } from "../../project/bible/entities.ts";
import { FORESHADOW_FIELD_LABELS, FORESHADOW_STATUSES } from "../../project/ledgers/foreshadow-ledger.ts";
import { normalizeTimeline, TIMELINE_FIELD_LABELS, validateTimeline } from "../../project/ledgers/timeline.ts";
import { generatedLedger } from "../../text/generated-document.ts";

export function generatedForeshadowing(reply: string): string {
  const choices = { [FORESHADOW_FIELD_LABELS.status]: FORESHADOW_STATUSES };
  return generatedLedger(reply, Object.values(FORESHADOW_FIELD_LABELS), choices);
}

export function generatedEntities(reply: string): string {
  const choices = { [ENTITY_FIELD_LABELS.status]: ["存活", "死亡"] };
  return generatedLedger(reply, Object.values(ENTITY_FIELD_LABELS), choices);
}

export function generatedTimeline(reply: string): string {
  const text = generatedLedger(reply, Object.values(TIMELINE_FIELD_LABELS));
  // A chapter that can't be read would be written empty, and then nothing looked wrong any more.
  return validateTimeline(text).length > 0 ? text : normalizeTimeline(text);
}
