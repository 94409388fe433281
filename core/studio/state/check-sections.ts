/** What the checks on the device find in the chapters. Only changed chapters are looked at again. */
import type { Project } from "../../../src/platform/book/project.ts";
import { readProjectFile } from "../../../src/platform/book/text-files.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { PHRASE_WHITELIST_FILE } from "../../../src/platform/project-layout.ts";
import { appVersion } from "../../ai/settings/app-version.ts";
import {
  degenerationIssueLabel,
  ignoredTermIssues,
  lintIssueLabel,
  pacingIssueLabel,
  phraseIssueLabel,
} from "../../checks/dismissed-issues.ts";
import { APPEARANCE_WARN_AFTER, appearanceWarnings } from "../../checks/names/appearances.ts";
import { knownNameIssues } from "../../checks/names/known-names.ts";
import { checkPacing, outlineHasBeats, pacingLintOptions } from "../../checks/plan/beat-pacing.ts";
import { lintOptionsFromConfig } from "../../checks/prose/lint-options.ts";
import { parsePhraseWhitelist } from "../../checks/prose/phrase-lint.ts";
import { SCAN_CACHE_RULES_VERSION } from "../../checks/scan/scan-cache.ts";
import { saveScanCache, scanCacheFor } from "../../checks/scan/scan-cache-file.ts";
import { type LoadedTermList, loadClicheList, loadProfanityTerms } from "../../checks/words/term-list-file.ts";
import { type EntityEntry, isEntityListMade } from "../../project/bible/entities.ts";
import type { TermIssue } from "../../project/review/check-issue.ts";
import type { ChapterText } from "../../project/review/issue-occurrence.ts";
import type { IgnoredIssue, StudioState, TermState } from "../state-protocol.ts";
import { countFindings, findings, weightiest, withFewerPlaces } from "./findings.ts";

/**
 * `chapterFindings` adds the knowledge section and its two flags to these, and the whole is spread
 * into the studio's state. A section added here also needs an empty form in `noChapterFindings`.
 */
export type CheckSections = Pick<
  StudioState,
  "consistency" | "lint" | "pacing" | "profanity" | "cliche" | "degeneration" | "phrase" | "appearances" | "contentSig"
>;

/**
 * Given to the appearances check in place of entities that don't yet count as a list the author
 * has made.
 */
const NOBODY: readonly EntityEntry[] = [];
/**
 * Restoring and saving use the same stamp, so stored results carry the version of the rules and of
 * the app that they were made with.
 */
const STAMP = { rules: SCAN_CACHE_RULES_VERSION, app: appVersion() };

/**
 * Loads the word lists, brings back stored results, runs the seven cached checks side by side, and
 * shapes what they found into sections. Pacing is the exception: it is checked from the outline
 * alone and doesn't go through the cache.
 */
export async function checkSections(
  ctx: ProjectContext,
  project: Project,
  chapters: readonly ChapterText[],
  current: number,
): Promise<CheckSections> {
  const { entities, rawDocs, outline, root, fs } = project;
  const { ignoredIssues: ignored } = project.meta;
  const { cache, pendingRestore } = scanCacheFor(ctx, root);
  const [profanity, cliche, phrases] = await Promise.all([
    loadProfanityTerms(ctx, project, rawDocs.profanity),
    loadClicheList(ctx, project, rawDocs.cliche),
    readProjectFile(project, PHRASE_WHITELIST_FILE).then(parsePhraseWhitelist),
  ]);
  const lintOptions = lintOptionsFromConfig(ctx);
  // The order matters: restoring needs the lists loaded above, and has to be done before the
  // checks start, or they would run without the stored results.
  const stored = await pendingRestore;
  if (stored) {
    // The same values that the checks get below. The ignored issues are not among them; they are
    // handed to the checks separately.
    const inputs = {
      lint: lintOptions,
      profanity: profanity.list,
      cliche: cliche.list,
      entities,
      phraseWhitelist: phrases,
    };
    cache.restore(stored, inputs, STAMP);
  }
  // The names on the left follow the order of the calls. Consistency alone is also given the
  // issues from `knownNameIssues` to ignore; they aren't added to `ignored` itself, so the section
  // doesn't list them as dismissed by the author. The cache is saved whether the checks succeed or
  // fail, and nobody waits for it.
  const [lint, profanityIssues, clicheIssues, degeneration, phrase, consistency, characters] = await Promise.all([
    cache.lint(chapters, lintOptions, ignored),
    cache.profanity(chapters, profanity.list, ignored),
    cache.cliche(chapters, cliche.list, ignored),
    cache.degeneration(chapters, ignored),
    cache.phrase(chapters, phrases, ignored),
    cache.consistency(chapters, entities, [...ignored, ...knownNameIssues(project)]),
    cache.appearances(chapters, isEntityListMade(entities) ? entities : NOBODY),
  ]).finally(() => {
    // Also what was found before the author left for another book: the next visit begins there.
    void saveScanCache(fs, root, cache, STAMP);
  });

  // The colon belongs to the prefix, so that a family can't take the ids of another whose name
  // merely begins the same.
  const labelled = (family: string, label: (id: string) => string): IgnoredIssue[] =>
    ignored.filter((id) => id.startsWith(`${family}:`)).map((id) => ({ id, label: label(id) }));
  // Consistency lists its ignored ids bare, from two families, while the sections with `labelled`
  // add a label. With five entities that don't count as a made list, `entityCount` is 0 while
  // nothing is found, and 5 as soon as there is a finding.
  return {
    consistency: {
      ...findings(consistency.map(withFewerPlaces), ["warning", "info"]),
      ignored: ignored.filter((id) => /^(?:drift|resurrection):/.test(id)),
      // He is to make a list, and not to think that he has one.
      entityCount: consistency.length > 0 || isEntityListMade(entities) ? entities.length : 0,
    },
    lint: { ...findings(lint, ["warning", "info"]), ignored: labelled("lint", lintIssueLabel) },
    pacing: {
      ...findings(checkPacing(outline, pacingLintOptions(ctx), ignored), ["warning", "info"]),
      ignored: labelled("pacing", pacingIssueLabel),
      hasBeats: outlineHasBeats(outline),
    },
    profanity: termState("profanity", profanityIssues, profanity, ignored),
    cliche: termState("cliche", clicheIssues, cliche, ignored, cliche.timewords),
    degeneration: {
      ...findings(degeneration, ["blocking", "advisory"]),
      ignored: labelled("degeneration", degenerationIssueLabel),
    },
    phrase: {
      ...findings(phrase, ["blocking", "advisory"]),
      ignored: labelled("phrase", phraseIssueLabel),
      whitelistCount: phrases.length,
    },
    appearances: {
      characters,
      warnings: appearanceWarnings(characters, current),
      warnAfter: APPEARANCE_WARN_AFTER,
      currentIndex: current,
    },
    contentSig: cache.signature(chapters),
  };
}

/**
 * Serves both word lists. Without `timewords` the empty set leaves every message as it is and
 * takes nothing off the count.
 */
function termState(
  family: "profanity" | "cliche",
  issues: readonly TermIssue[],
  { list, globalTerms }: LoadedTermList,
  ignored: readonly string[],
  timewords: ReadonlySet<string> = new Set(),
): TermState {
  const levelOf = ({ level }: TermIssue) => level;
  const worded = (issue: TermIssue): TermIssue => {
    const { title, occurrences } = issue;
    if (!timewords.has(title)) return issue;
    // A copy, as the issue came out of the cache and must keep its own message there.
    return {
      ...issue,
      message: `「${title}」是登记过的时效词，全书出现 ${occurrences.length} 处，请换成抽象的说法`,
    };
  };
  // The message is worded before the places are thinned out, so it names the full number of
  // occurrences. The totals are likewise counted from all `issues`, not from those that
  // `weightiest` picks. With 30 words in `warn` and 12 time words, the count shown is 18.
  return {
    issues: weightiest(issues, levelOf, ["error", "warn"]).map((issue) => withFewerPlaces(worded(issue))),
    ...countFindings(issues.map(levelOf), ["error", "warn"]),
    ignored: ignoredTermIssues(ignored, family, list),
    counts: {
      mustFix: list.mustFix.length,
      // Time words stand in a list of their own: without clichés beside them the author still has no list of those.
      warn: list.warn.length - timewords.size,
      whitelist: list.whitelist.length,
      globalTerms,
    },
  };
}
