/** A reply in which no change could be read may hold one all the same, in words of its own: the author gets it as a file. */
import type { Project } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { rejectToRawFile, reportUnmatched } from "../../ai/task-reports.ts";
import { bringsNoChange } from "../../text/reply-frame.ts";
import type { SectionedDoc } from "./revision-prompt.ts";
import { type SectionReply, unmatchedChanges } from "./section-revision.ts";

export async function keepUnreadReply(
  ctx: ProjectContext,
  project: Project,
  kind: SectionedDoc,
  current: string,
  reply: SectionReply,
): Promise<void> {
  const rawName = `revise-${kind}`;
  const unmatched = unmatchedChanges(current, reply, kind);
  if (unmatched.length > 0) await reportUnmatched(ctx, project, rawName, reply.text, unmatched);
  else if (!bringsNoChange(reply.text)) {
    await rejectToRawFile(ctx, project, rawName, reply.text, (path) => `原始输出已存为 ${path}。`);
  }
}
