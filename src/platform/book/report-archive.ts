/** The reports that newer ones replaced: the last few of each kind stay readable. */
import { compactTimestamp, futureLast } from "../../../core/text/dates.ts";
import { REPORT_ARCHIVE_DIR } from "../project-layout.ts";
import { joinPath } from "../store-paths.ts";
import type { BookFolder } from "./project.ts";

const REPORT_ARCHIVE_KEEP = 5;

const REPORT_TIME_RE = /^\d{8}-\d{6}-\d{3}\.md$/;

/** Keeps a text that is about to be replaced; false when nothing was written, which must stop nobody. */
export async function archiveReport({ fs, root }: BookFolder, kind: string, previous: string): Promise<boolean> {
  if (previous.trim() === "") return false;
  const folder = joinPath(root, REPORT_ARCHIVE_DIR);
  const reportTime = (name: string) => (name.startsWith(`${kind}-`) ? name.slice(kind.length + 1) : "");
  try {
    await fs.writeFile(joinPath(folder, `${kind}-${compactTimestamp()}.md`), previous);
  } catch {
    return false;
  }
  try {
    const entries = await fs.readDir(folder);
    const reports = entries.filter((entry) => !entry.isDirectory && REPORT_TIME_RE.test(reportTime(entry.name)));
    // Their names carry the time, so the order of names is the order of age.
    const newestFirst = reports
      .map(({ name }) => name)
      .sort()
      .reverse();
    const byWorth = futureLast(newestFirst, (name, time) => reportTime(name) > compactTimestamp(time));
    await Promise.allSettled(byWorth.slice(REPORT_ARCHIVE_KEEP).map((name) => fs.delete(joinPath(folder, name))));
  } catch {
    // One report too many does no harm; the next archive clears it away.
  }
  return true;
}
