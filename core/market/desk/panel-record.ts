/** All that the ranking-scan panel shows, and the one way to change it: every change is a message, which the page gets too. */

import { isStitchMessage, type RankscanMessage, type RankscanPanel } from "./rankscan-protocol.ts";
import { EMPTY_RESEARCH, type ResearchPhase, researchAfter } from "./research-protocol.ts";
import { EMPTY_STITCH, stitchAfter } from "./stitch-protocol.ts";

export interface PanelOutlet {
  post(message: RankscanMessage): void;
  /** Streamed text comes in crumbs: the outlet may join them, but posts them before the next message. */
  stream(phase: ResearchPhase, text: string): void;
  show(): void;
  dispose(): void;
}

export function createPanelRecord(outlet: PanelOutlet): RankscanPanel {
  let research = EMPTY_RESEARCH;
  let stitch = EMPTY_STITCH;

  const tell = (message: Exclude<RankscanMessage, { type: "init" }>) => {
    if (isStitchMessage(message)) stitch = stitchAfter(stitch, message);
    else research = researchAfter(research, message);
    outlet.post(message);
  };
  const progress = (phase: ResearchPhase, message: string) => {
    if (research[phase].state === "searching") tell({ type: "progress", phase, message });
  };
  const append = (phase: ResearchPhase, text: string) => {
    if (research[phase].state !== "streaming") return;
    research = researchAfter(research, { type: "delta", phase, text });
    outlet.stream(phase, text);
  };

  const panel: RankscanPanel = {
    get research() {
      return research;
    },
    get stitch() {
      return stitch;
    },
    get entries() {
      return research.entries;
    },
    get scanOverview() {
      return research.overview;
    },
    get snapshotTrend() {
      return research.snapshotTrend;
    },
    get draft() {
      return research.draft;
    },
    get teardownText() {
      return research.teardown.text;
    },

    setScanSearching: () => tell({ type: "status", phase: "scan", state: "searching" }),
    scanProgress: (message) => progress("scan", message),
    setScanStreaming: () => tell({ type: "status", phase: "scan", state: "streaming" }),
    appendScanDelta: (text) => append("scan", text),
    setEntries(items, raw, { truncated, overview }) {
      tell({ type: "status", phase: "scan", state: "done", truncated });
      tell({ type: "entries", items, raw, overview });
    },
    scanFailed: (message, cancelled = false) =>
      tell({ type: "status", phase: "scan", state: "error", message, cancelled }),
    markSnapshotSaved: () => tell({ type: "snapshot", saved: true }),
    setSnapshotHistory: (items, trend) => tell({ type: "stitch-snapshot-history", items, trend }),

    resetTeardown: () => tell({ type: "reset", phase: "teardown" }),
    setTeardownSearching: (title) => tell({ type: "status", phase: "teardown", state: "searching", title }),
    teardownProgress: (message) => progress("teardown", message),
    setTeardownStreaming: (title) => tell({ type: "status", phase: "teardown", state: "streaming", title }),
    appendTeardownDelta: (text) => append("teardown", text),
    setReportDraft: (report) => tell({ type: "report", saved: false, ...report }),
    teardownFailed: (message, cancelled = false) =>
      tell({ type: "status", phase: "teardown", state: "error", message, cancelled }),
    markSaved: (index, content) => tell({ type: "mark", index, title: research.draft?.title ?? "", ...content }),
    saveNotice: (message, i) => tell({ type: "notice", phase: "teardown", message, ...(i !== undefined && { i }) }),

    setReports: (reports) =>
      tell({ type: "reports", items: reports.map(({ id, title, saved }) => ({ id, title, saved })) }),
    markReportSaved: (id) =>
      panel.setReports(research.reports.map((report) => (report.id === id ? { ...report, saved: true } : report))),

    setStitchBudget: (used, cap) => tell({ type: "stitch-budget", used, cap }),
    setStitchBusy: (stage) => tell({ type: "stitch-status", state: "busy", stage }),
    setStitchError: (message, rawText, isPart = false) =>
      tell({
        type: "stitch-status",
        state: "error",
        stage: stitch.stage,
        message,
        ...(rawText && { rawText, isPart }),
      }),
    setStitchNotice: (message, focus = false) => tell({ type: "stitch-notice", message, focus }),
    setStitchRunStage: (stage) => tell({ type: "stitch-stage-run", state: stage > 0 ? "start" : "done", stage }),
    resetStitch: () => tell({ type: "stitch-reset" }),
    revertStitch: (target, feedback, notice) => tell({ type: "stitch-revert", target, feedback, notice }),

    setStoryEngines: (candidates, warnings, rawText) => tell({ type: "stitch-engines", candidates, warnings, rawText }),
    setSelectedEngine: (index) => tell({ type: "stitch-selected", index }),
    applyEngineEdit(candidate) {
      if (!stitch.candidates.some(({ index }) => index === candidate.index)) return;
      tell({ type: "stitch-engine-updated", candidate });
      panel.setStitchNotice("引擎字段已更新；后续生成会使用新字段，旧创作要求/开发包需要重做。");
    },
    setEngineReview: (review, warnings) => tell({ type: "stitch-engine-review", review, warnings }),
    setGreenlight: (review, precheck) => tell({ type: "stitch-greenlight", review, precheck }),
    setGreenlightSelfCheck: (precheck, rubric) => tell({ type: "stitch-greenlight-check", precheck, rubric }),
    setStitchInspiration: (count, text) => tell({ type: "stitch-inspiration", count, text }),

    setCharacterBible: (bible, warnings) => tell({ type: "stitch-bible", bible, warnings }),
    setWorldStructure: (pack, warnings) => tell({ type: "stitch-world", pack, warnings }),
    setDevPackReview: (review, warnings) => tell({ type: "stitch-dev-review", review, warnings }),
    setDevPackRevision: (result) => tell({ type: "stitch-dev-revised", ...result }),
    markDevPackSaved: (path) => tell({ type: "stitch-pack-saved", path }),

    setPremisePreview: (text, warnings) => tell({ type: "stitch-premise", text, warnings }),
    setPremiseReview: (redteam, warnings) => tell({ type: "stitch-review", redteam, warnings }),
    setPremiseRevision(result) {
      const warnings = [...new Set([...stitch.qualityWarnings, ...result.warnings])];
      tell({ type: "stitch-revision", ...result, warnings });
      tell({ type: "stitch-opening-cleared" });
    },
    setPremiseFeedback: (text) => tell({ type: "stitch-feedback", text }),
    setPremiseVersions: (versions) =>
      tell({ type: "stitch-premise-versions", items: versions.map(({ id, label }) => ({ id, label })) }),
    setAbResult: (result) => tell({ type: "stitch-ab-result", ...result }),
    setOpeningTest: (plan, reader, verdict) => tell({ type: "stitch-opening", plan, reader, verdict }),
    setTrialResult: (result) => tell({ type: "stitch-trial-result", result }),

    setPayoffInfo: (info) => tell({ type: "stitch-payoff-info", info }),
    setPayoffPrecheck: (precheck, warnings) => tell({ type: "stitch-payoff-precheck", precheck, warnings }),
    setPayoffReview: (review, warnings) => tell({ type: "stitch-payoff-review", review, warnings }),
    markPayoffSaved: (path) => tell({ type: "stitch-payoff-saved", path }),

    show: () => outlet.show(),
    dispose: () => outlet.dispose(),
  };
  return panel;
}
