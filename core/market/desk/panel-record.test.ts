import { expect, test } from "vitest";
import { randomFrom } from "../../../testing/random.ts";
import { EMPTY_STORY_ENGINE } from "../story-engine.ts";
import { parseCharacterBible } from "../topic/character-bible.ts";
import { parseEditorRanking } from "../topic/engine-review.ts";
import { greenlightPrecheck, judgeGreenlight, parseGreenlightDoctor } from "../topic/greenlight.ts";
import { parseOpeningPlan, parseReaderSimulation } from "../topic/opening-test.ts";
import { parsePackRedTeam, parsePackRevision } from "../topic/pack-review.ts";
import { parsePremiseRedTeam, parsePremiseRevision } from "../topic/premise-review.ts";
import { parseWorldStructure } from "../topic/world-structure.ts";
import { createPanelRecord } from "./panel-record.ts";
import type { RankscanPanel } from "./rankscan-protocol.ts";
import { EMPTY_RESEARCH, researchAfter, researchReplay } from "./research-protocol.ts";
import { EMPTY_STITCH, stitchAfter, stitchReplay } from "./stitch-protocol.ts";

const silent = { post() {}, stream() {}, show() {}, dispose() {} };
const engines = [1, 2, 3].map((index) => ({ ...EMPTY_STORY_ENGINE, index, title: `引擎${index}` }));
const precheck = greenlightPrecheck(engines[0] ?? EMPTY_STORY_ENGINE);

/** Everything that a step may do with the panel. */
const CHANGES: readonly ((panel: RankscanPanel, text: string, number: number) => void)[] = [
  (panel) => panel.setScanSearching(),
  (panel, text) => panel.scanProgress(text),
  (panel) => panel.setScanStreaming(),
  (panel, text) => panel.appendScanDelta(text),
  (panel, text) => panel.setEntries([{ title: text }], text, { truncated: true, overview: text }),
  (panel, text) => panel.scanFailed(text, true),
  (panel) => panel.markSnapshotSaved(),
  (panel) => panel.resetTeardown(),
  (panel, text) => panel.setTeardownSearching(text),
  (panel, text) => panel.teardownProgress(text),
  (panel, text) => panel.setTeardownStreaming(text),
  (panel, text) => panel.appendTeardownDelta(text),
  (panel, text, index) => {
    const flags = { truncated: false, incomplete: true };
    panel.setReportDraft({ index, title: text, text, ...flags, inspirations: [text], dualTimeline: [] });
  },
  (panel, text) => panel.teardownFailed(text),
  (panel, text, index) =>
    panel.markSaved(index, { text, incomplete: false, inspirations: [text, text], dualTimeline: [] }),
  (panel, text) => panel.saveNotice(text),
  (panel, text) => panel.setReports([{ id: text, title: text, saved: false }]),
  (panel, text) => panel.markReportSaved(text),
  (panel, _, used) => panel.setStitchBudget(used, 14),
  (panel) => panel.setStitchBusy("bible"),
  (panel, text) => panel.setStitchError(text, text),
  (panel, text) => panel.setStitchError(text),
  (panel, text) => panel.setStitchNotice(text),
  (panel, _, stage) => panel.setStitchRunStage(stage),
  (panel, text) => panel.setStoryEngines(engines, [text], text),
  (panel, _, index) => panel.setSelectedEngine(index),
  (panel, title, index) => panel.applyEngineEdit({ ...EMPTY_STORY_ENGINE, index, title }),
  (panel, text) => panel.setEngineReview(parseEditorRanking(text, [1, 2]), [text]),
  (panel, text) => panel.setGreenlight(parseGreenlightDoctor(text), precheck),
  (panel) => panel.setGreenlightSelfCheck(precheck, judgeGreenlight(precheck, { promise: "pass" })),
  (panel, text) => panel.setStitchInspiration(2, text),
  (panel, text) => panel.setCharacterBible(parseCharacterBible(text), [text]),
  (panel, text) => panel.setWorldStructure(parseWorldStructure(text), [text]),
  (panel, text) => panel.setDevPackReview(parsePackRedTeam(text), [text]),
  (panel, text) => {
    const revision = parsePackRevision(text);
    const { bible, world } = revision;
    const warnings = { warnings: [text], bibleWarnings: [], worldWarnings: [text] };
    panel.setDevPackRevision({ bible, world, revision, ...warnings, previousText: text });
  },
  (panel, text) => panel.markDevPackSaved(text),
  (panel, text) => panel.setPremisePreview(text, [text]),
  (panel, text) => panel.setPremiseReview(parsePremiseRedTeam(text), [text]),
  (panel, text) => {
    const revision = { ...parsePremiseRevision(text), text };
    panel.setPremiseRevision({ revision, warnings: [text], premiseWarnings: [text], previousText: text });
  },
  (panel, text) => panel.setPremiseFeedback(text),
  (panel, text) => panel.setPremiseVersions([{ id: text, label: text }]),
  (panel, b) => {
    panel.setAbResult({ kind: "engine", comparison: { aLabel: b, bLabel: "乙", rows: [], same: 0, diff: 0 }, b });
  },
  (panel, text) => {
    panel.setOpeningTest(parseOpeningPlan(text), parseReaderSimulation(text), { ok: true, warnings: [] });
  },
  (panel, gate) => panel.setTrialResult({ ok: false, chapter: 1, high: 1, gate, gateMode: "warn" }),
  (panel, volumeTitle) =>
    panel.setPayoffInfo({ devPack: true, volumeTitle, planned: 3, reportSaved: false, premiseText: "" }),
  (panel, text) => panel.markPayoffSaved(text),
  (panel, text) => panel.revertStitch("premise", text, text),
  (panel, text) => panel.revertStitch("structure", "", text),
  (panel) => panel.resetStitch(),
];

test("a page that starts anew gets exactly what the host holds, whatever has happened", () => {
  const random = randomFrom(27);
  for (let round = 0; round < 300; round++) {
    const panel = createPanelRecord(silent);
    for (let step = 0; step < 30; step++) {
      const change = CHANGES[random(CHANGES.length)];
      change?.(panel, `文${step}`, random(4));
    }
    const research = researchReplay(panel.research).reduce(researchAfter, EMPTY_RESEARCH);
    expect(research).toEqual(panel.research);
    const stitch = stitchReplay(panel.stitch).reduce(stitchAfter, EMPTY_STITCH);
    // Which step ran last says nothing once it has ended well.
    const { busy, error, stage } = panel.stitch;
    expect(stitch).toEqual({ ...panel.stitch, stage: busy || error ? stage : "engines" });
  }
});
