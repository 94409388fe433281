/** What a command puts between the runner and the panel, so that the author compares what he will get. */
import type { CandidatePanelFactory } from "../host-registry.ts";
import type { CandidatePanel } from "./candidates-protocol.ts";

/** The panel with other parts in place of some of its own. */
export function changedPanel(panel: CandidatePanel, parts: Partial<CandidatePanel>): CandidatePanel {
  return {
    startCandidate: (index) => panel.startCandidate(index),
    appendDelta: (index, text) => panel.appendDelta(index, text),
    finishCandidate: (index, text, truncated) => panel.finishCandidate(index, text, truncated),
    failCandidate: (index, message) => panel.failCandidate(index, message),
    waitForChoice: (rerun) => panel.waitForChoice(rerun),
    dispose: () => panel.dispose(),
    ...parts,
  };
}

/** Each finished version is shown, and adopted, as `make` has it for the file: without the model's remarks and fences. */
export function showAsSaved(open: CandidatePanelFactory, make: (reply: string) => string): CandidatePanelFactory {
  return (request) => {
    const panel = open(request);
    return changedPanel(panel, {
      finishCandidate(index, text, truncated) {
        const made = make(text);
        // Adopted, an empty fence would leave nothing of the old text.
        if (made.trim()) panel.finishCandidate(index, made, truncated);
        else panel.failCandidate(index, "生成结果为空，请重试。");
      },
    });
  };
}
