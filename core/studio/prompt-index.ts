/**
 * Every prompt of the program under its own name, handed on from the file where it stands. For code that needs one of
 * them without its feature: load this module on first use. It adds nothing.
 */
export { buildChapterBeatsPrompt } from "../chapters/beats/beats-prompt.ts";
export {
  buildChapterLedgerPrompt,
  buildForeshadowScanPrompt,
  buildKnowledgeScanPrompt,
  buildRecapPrompt,
  buildStatePatchPrompt,
  buildVolumeSummaryPrompt,
  renderInlineLedgerInstruction,
} from "../chapters/ledger/ledger-prompts.ts";
export { INLINE_LEDGER_SEPARATOR } from "../chapters/ledger/ledger-reply.ts";
export { buildChapterSystem, renderClicheSection } from "../chapters/prompts/chapter-system.ts";
export { buildChapterUser, renderPacingSection } from "../chapters/prompts/chapter-user.ts";
export { buildCondensePrompt } from "../chapters/prompts/condense-prompt.ts";
export { renderRetiredCharacters } from "../chapters/prompts/retired-characters.ts";
export { renderChapterRetryFeedback } from "../chapters/prompts/retry-feedback.ts";
export { renderChapterTaskCard } from "../chapters/prompts/task-card.ts";
export {
  buildRevisionPrompt,
  OUTLINE_PATCH_CONTINUATION_HINT,
  revisionOutputMode,
  SYNOPSIS_PATCH_CONTINUATION_HINT,
} from "../checks/revision/revision-prompt.ts";
export { buildRewritePrompt } from "../checks/rewrite/rewrite-prompt.ts";
export { PROMPT_VERSION } from "../craft/prompt-version.ts";
export {
  CHARACTER_CARD_ROLE,
  CHARACTERS_ROSTER_ROLE,
  PREMISE_ROLE,
  SYNOPSIS_ROLE,
} from "../craft/prompts/bible-roles.ts";
export { buildCanonSyncPrompt } from "../craft/prompts/canon-sync.ts";
export { CANON_SYNC_ROLE } from "../craft/prompts/canon-sync-role.ts";
export { CHAPTER_BEATS_ROLE, CHAPTER_SYNOPSIS_REWRITE_ROLE } from "../craft/prompts/chapter-plan-roles.ts";
export { buildChapterReviewPrompt } from "../craft/prompts/chapter-review.ts";
export { buildContractReviewPrompt } from "../craft/prompts/contract-review.ts";
export { buildDeviationCheckPrompt } from "../craft/prompts/deviation-check.ts";
export {
  buildEntitiesExtractPrompt,
  buildTimelineExtractPrompt,
  ENTITIES_EXTRACT_ROLE,
  TIMELINE_EXTRACT_ROLE,
} from "../craft/prompts/extraction.ts";
export {
  FANDOM_CANON_RESPECT,
  FANDOM_DIVERGENCE,
  FANDOM_KNOWLEDGE_BOUNDARY,
  FANDOM_WRITING_BOUNDARIES,
  fandomWritingBoundaries,
} from "../craft/prompts/fandom-boundaries.ts";
export {
  buildFandomEventsAuditPrompt,
  buildFandomResearchPrompt,
  buildFandomReviewPrompt,
  buildFandomRosterPrompt,
  buildFandomSettingsPrompt,
} from "../craft/prompts/fandom-research.ts";
export {
  FANDOM_EVENTS_AUDIT_ROLE,
  FANDOM_RESEARCH_ROLE,
  FANDOM_REVIEW_ROLE,
  FANDOM_ROSTER_ROLE,
  FANDOM_SETTINGS_ROLE,
} from "../craft/prompts/fandom-roles.ts";
export {
  CHAPTER_LEDGER_ROLE,
  FORESHADOW_SCAN_ROLE,
  RECAP_ROLE,
  STATE_PATCH_ROLE,
  VOLUME_SUMMARY_ROLE,
} from "../craft/prompts/ledger-roles.ts";
export {
  buildExpectationSeedPrompt,
  buildForeshadowSeedPrompt,
  EXPECTATION_SEED_ROLE,
  FORESHADOW_SEED_ROLE,
} from "../craft/prompts/ledger-seeds.ts";
export { buildOutlineDriftPrompt, OUTLINE_DRIFT_ROLE } from "../craft/prompts/outline-drift.ts";
export { BEAT_FORMAT_REQUIREMENT, OUTLINE_VOLUME_ROLLING_FORMAT } from "../craft/prompts/outline-formats.ts";
export {
  buildOutlineSkeletonPrompt,
  buildOutlineVolumeBriefRevisePrompt,
  buildOutlineVolumePrompt,
  buildOutlineVolumeRevisePrompt,
  buildVolumeSequencePrompt,
} from "../craft/prompts/outline-prompts.ts";
export { buildOutlineReviewPrompt } from "../craft/prompts/outline-review.ts";
export {
  OUTLINE_SEQUENCE_ROLE,
  OUTLINE_SKELETON_FANDOM_ADDENDUM,
  OUTLINE_SKELETON_ROLE,
  OUTLINE_VOLUME_BRIEF_REVISE_ROLE,
  outlineVolumePurposeRole,
  outlineVolumeReviseRole,
  outlineVolumeReviseRollingRole,
  outlineVolumeRole,
  outlineVolumeRollingRole,
} from "../craft/prompts/outline-roles.ts";
export {
  buildCharacterCardPrompt,
  buildCharacterRosterPrompt,
  buildSynopsisPrompt,
  buildWorldPrompt,
} from "../craft/prompts/story-bible.ts";
export { buildSynopsisReviewPrompt } from "../craft/prompts/storyline-review.ts";
export { ALL_CANON_SECTIONS, buildSystem } from "../craft/prompts/system-prompt.ts";
export { buildTeardownPreviewPrompt, buildTeardownReviewPrompt } from "../craft/prompts/teardown.ts";
export {
  developmentPackSection,
  inspirationSection,
  plotIntelSection,
  premiseFieldLines,
  volumeInspirationSection,
} from "../craft/prompts/user-sections.ts";
export { buildWorldRole, WORLD_ROLE_LINES } from "../craft/prompts/world-role.ts";
export {
  CHAPTER_CONDENSE_ROLE,
  CONDENSE_ROLE,
  chapterRole,
  continueRole,
  EXPAND_ROLE,
  POLISH_ROLE,
  REWRITE_ROLE,
  RHYTHM_REQUIREMENT,
  RHYTHM_STRUCTURE,
} from "../craft/prompts/writing-roles.ts";
export { buildRankScanPrompt, RANK_SCAN_ROLE } from "../market/hot-list/scan-prompt.ts";
export {
  buildEngineReviewPrompt,
  buildGreenlightDoctorPrompt,
  buildStoryEnginePrompt,
  ENGINE_REVIEW_ROLE,
  GREENLIGHT_DOCTOR_ROLE,
  STORY_ENGINE_ROLE,
} from "../market/topic/prompts/engine-prompts.ts";
export {
  buildOpeningPlanPrompt,
  buildReaderSimulationPrompt,
  OPENING_PLAN_ROLE,
  READER_SIM_ROLE,
} from "../market/topic/prompts/opening-prompts.ts";
export {
  buildCharacterBiblePrompt,
  buildDevelopmentPackReviewPrompt,
  buildDevelopmentPackRevisionPrompt,
  buildWorldStructurePrompt,
  CHARACTER_BIBLE_ROLE,
  DEV_PACK_REVIEW_ROLE,
  DEV_PACK_REVISION_ROLE,
  WORLD_STRUCTURE_ROLE,
} from "../market/topic/prompts/pack-prompts.ts";
export { buildPayoffCheckPrompt, PAYOFF_CHECK_ROLE } from "../market/topic/prompts/payoff-prompts.ts";
export {
  buildPremiseRedTeamPrompt,
  buildPremiseRevisionPrompt,
  PREMISE_REDTEAM_ROLE,
  PREMISE_REVISION_ROLE,
} from "../market/topic/prompts/premise-prompts.ts";
export {
  buildRankTeardownContinuationPrompt,
  buildRankTeardownPrompt,
  RANK_TEARDOWN_ROLE,
  rankTeardownRole,
} from "../market/web-teardown/teardown-prompt.ts";
export { buildChapterSynopsisRewritePrompt } from "../planning/outline/rewrite-summary.ts";
export { buildPremisePrompt } from "../planning/premise/premise-prompt.ts";
export {
  CANON_PAIR_CHARACTERS_MARKER,
  CANON_PAIR_WORLD_MARKER,
  CANON_SYNC_FORESHADOW_MARKER,
  CANON_SYNC_TIMELINE_MARKER,
} from "../project/canon/sync-reply.ts";
