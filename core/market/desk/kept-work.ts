/**
 * What was developed from the reports, as a workspace keeps it: the replies, each of which was paid for. All that the desk
 * shows of them is read from them again.
 */

import { isRecord } from "../../text/json-record.ts";
import { parsePayoffReview, validatePayoffReview } from "../payoff/payoff-reply.ts";
import { parseCharacterBible, validateCharacterBible } from "../topic/character-bible.ts";
import { parseEditorRanking, validateEditorRanking } from "../topic/engine-review.ts";
import { isJudgedVerdict, parseGreenlightDoctor } from "../topic/greenlight.ts";
import { parseOpeningPlan, parseReaderSimulation, validateOpening } from "../topic/opening-test.ts";
import {
  parsePackRedTeam,
  parsePackRevision,
  validatePackRedTeam,
  validatePackRevision,
} from "../topic/pack-review.ts";
import {
  countFilledFields,
  parsePremiseRedTeam,
  validatePremiseRedTeam,
  validatePremiseRevision,
} from "../topic/premise-review.ts";
import { parseWorldStructure, validateWorldStructure } from "../topic/world-structure.ts";
import { type AuthorVerdicts, authorVerdicts, refreshSelfCheck } from "./engine-steps.ts";
import type { RankscanWork } from "./rankscan-work.ts";

const TEXTS = [
  "engineReview",
  "greenlight",
  "bible",
  "world",
  "packReview",
  "packRevision",
  /** The pack before its revision. */
  "packBefore",
  "redteam",
  /** The premise before its revision. */
  "premiseBefore",
  "feedback",
  "openingPlan",
  "reader",
  "payoff",
  "payoffReport",
] as const;

export interface KeptWork {
  texts: Readonly<Partial<Record<(typeof TEXTS)[number], string | undefined>>>;
  /** What the revision of the premise has changed; absent while there is none. */
  premiseChanges?: readonly string[] | undefined;
  verdicts: AuthorVerdicts;
  /** The author has accepted the pack with what speaks against it. */
  acceptsBlockers: boolean;
}

export function keptWork({ panel, payoffReport, acceptedRedTeam }: RankscanWork): KeptWork {
  const { stitch } = panel;
  const { payoffReview, payoffSavedPath, devReview } = stitch;
  return {
    texts: {
      engineReview: stitch.engineReview?.raw,
      greenlight: stitch.greenlight?.raw,
      bible: stitch.bible?.raw,
      world: stitch.worldStructure?.raw,
      packReview: devReview?.raw,
      packRevision: stitch.devRevision?.raw,
      packBefore: stitch.devPackPrevious,
      redteam: stitch.redteam?.raw,
      premiseBefore: stitch.premiseV1Text,
      feedback: stitch.premiseFeedback,
      openingPlan: stitch.openingPlan?.raw,
      reader: stitch.readerSimulation?.raw,
      // A stored report stands among the materials.
      ...(payoffReview && !payoffSavedPath && { payoff: payoffReview.raw, payoffReport }),
    },
    premiseChanges: stitch.revision?.changes,
    verdicts: authorVerdicts(stitch.greenlightRubric),
    acceptsBlockers: devReview !== undefined && devReview === acceptedRedTeam,
  };
}

/** `stored` is the session as it was found: the two halves of the pack once stood in it by themselves. */
export function parseKeptWork(stored: Readonly<Record<string, unknown>>): KeptWork {
  const work = isRecord(stored.developed) ? stored.developed : {};
  const texts = { bible: stored.bible, world: stored.world, ...(isRecord(work.texts) ? work.texts : {}) };
  const verdicts = Object.entries(isRecord(work.verdicts) ? work.verdicts : {});
  const { premiseChanges } = work;
  return {
    texts: Object.fromEntries(
      TEXTS.flatMap((name) => {
        const text = Object.hasOwn(texts, name) ? (texts as Record<string, unknown>)[name] : undefined;
        return typeof text === "string" && text.trim() ? [[name, text]] : [];
      }),
    ),
    premiseChanges: Array.isArray(premiseChanges)
      ? premiseChanges.filter((change) => typeof change === "string")
      : undefined,
    verdicts: Object.fromEntries(
      verdicts.flatMap(([key, verdict]) => (isJudgedVerdict(verdict) ? [[key, verdict]] : [])),
    ),
    acceptsBlockers: work.acceptsBlockers === true,
  };
}

/** Engines and their choice are on the desk already: whatever is made from them comes after them. */
export function restoreEngineWork(work: RankscanWork, { texts, verdicts }: KeptWork): void {
  const { panel } = work;
  const indexes = panel.stitch.candidates.map(({ index }) => index);
  if (texts.engineReview) {
    const review = parseEditorRanking(texts.engineReview, indexes);
    panel.setEngineReview(review, validateEditorRanking(review, indexes));
  }
  refreshSelfCheck(work, verdicts);
  const { greenlightPrecheck } = panel.stitch;
  if (texts.greenlight && greenlightPrecheck) {
    panel.setGreenlight(parseGreenlightDoctor(texts.greenlight), greenlightPrecheck);
  }
}

export function restorePack(work: RankscanWork, { texts, acceptsBlockers }: KeptWork): void {
  const { panel } = work;
  if (texts.bible) {
    const people = parseCharacterBible(texts.bible);
    panel.setCharacterBible(people, validateCharacterBible(people));
  }
  if (texts.world) {
    const world = parseWorldStructure(texts.world);
    panel.setWorldStructure(world, validateWorldStructure(world));
  }
  if (texts.packReview) {
    const review = parsePackRedTeam(texts.packReview);
    panel.setDevPackReview(review, validatePackRedTeam(review));
    if (acceptsBlockers) work.acceptedRedTeam = review;
  }
  if (texts.packRevision) {
    const previousText = texts.packBefore ?? "";
    const revision = parsePackRevision(texts.packRevision);
    const { bible, world } = revision;
    const before = { bible: parseCharacterBible(previousText), world: parseWorldStructure(previousText) };
    panel.setDevPackRevision({
      bible,
      bibleWarnings: validateCharacterBible(bible),
      world,
      worldWarnings: validateWorldStructure(world),
      revision,
      warnings: validatePackRevision(revision, before),
      previousText,
    });
  }
}

/** The premise itself is there. */
export function restorePremiseWork(work: RankscanWork, { texts, premiseChanges }: KeptWork): void {
  const { panel } = work;
  const { premiseText, premiseWarnings } = panel.stitch;
  if (texts.redteam) {
    const redteam = parsePremiseRedTeam(texts.redteam);
    panel.setPremiseReview(redteam, validatePremiseRedTeam(redteam));
    if (premiseChanges) {
      const revision = {
        text: premiseText,
        changes: [...premiseChanges],
        hasExplanation: premiseChanges.length > 0,
        filledFields: countFilledFields(premiseText),
      };
      const previousText = texts.premiseBefore ?? "";
      const warnings = validatePremiseRevision(previousText, revision, redteam);
      panel.setPremiseRevision({ revision, warnings, premiseWarnings, previousText });
      work.answeredRedTeam = redteam;
    }
  }
  if (texts.openingPlan && texts.reader) {
    const [plan, reader] = [parseOpeningPlan(texts.openingPlan), parseReaderSimulation(texts.reader)];
    panel.setOpeningTest(plan, reader, validateOpening(plan, reader));
  }
  if (texts.feedback) panel.setPremiseFeedback(texts.feedback);
}

export function restorePayoff(work: RankscanWork, { texts }: KeptWork): void {
  if (!texts.payoff || !texts.payoffReport) return;
  const review = parsePayoffReview(texts.payoff);
  work.payoffReport = texts.payoffReport;
  work.panel.setPayoffReview(review, validatePayoffReview(review));
}
