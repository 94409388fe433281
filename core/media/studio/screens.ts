/** Everything that the author looks at while he works on a book. */

import { chapterView } from "./chapter/chapter-view.ts";
import { contextSnapshots } from "./chapter/context-section.ts";
import { craftTipSwitches } from "./chapter/craft-tips.ts";
import { discussChip } from "./chapter/discuss-chip.ts";
import { rewriteChip } from "./chapter/rewrite-chip.ts";
import { appearanceChains } from "./characters/appearance-chains.ts";
import { charactersView } from "./characters/characters-view.ts";
import { relationsView } from "./characters/relation-graph.ts";
import { chapterReviews } from "./checks-centre/chapter-reviews.ts";
import { checksPage } from "./checks-centre/checks-page.ts";
import { consistencyChecks } from "./checks-centre/consistency.ts";
import { findingActions } from "./checks-centre/issue-card.ts";
import { ledgerChecks } from "./checks-centre/ledger-checks.ts";
import { newReports } from "./checks-centre/new-report.ts";
import { proseChecks } from "./checks-centre/prose-checks.ts";
import { wordLists } from "./checks-centre/word-lists.ts";
import { documentList } from "./documents/document-list.ts";
import { documentViews } from "./documents/document-view.ts";
import { sectionJump } from "./documents/section-jump.ts";
import type { Feature } from "./feature.ts";
import { folds } from "./folds.ts";
import { foreshadowBoard } from "./ledgers/foreshadow-board.ts";
import { timelineView } from "./ledgers/timeline-view.ts";
import { inbox } from "./materials/inbox.ts";
import { materialList } from "./materials/material-list.ts";
import { materialView } from "./materials/material-view.ts";
import "./outline/card-dragging.ts";
import { chapterCards } from "./outline/chapter-card.ts";
import { outlineBoard } from "./outline/outline-board.ts";
import { structureRequests } from "./outline/structure-requests.ts";
import { volumeCards } from "./outline/volume-card.ts";
import { overview } from "./overview/overview.ts";
import { premiseForm } from "./premise/premise-form.ts";
import "./frame/pressable.ts";
import { restingPresses } from "./resting.ts";
import { chapterJump } from "./reveal/chapter-jump.ts";
import { documentHit } from "./reveal/document-hit.ts";
import { shelf } from "./shelf.ts";
import { dataView } from "./writing-data/data-view.ts";

export const SCREENS: readonly Feature[] = [
  overview,
  premiseForm,
  checksPage,
  newReports,
  findingActions,
  chapterReviews,
  consistencyChecks,
  ledgerChecks,
  wordLists,
  proseChecks,
  outlineBoard,
  volumeCards,
  chapterCards,
  structureRequests,
  shelf,
  chapterView,
  contextSnapshots,
  craftTipSwitches,
  discussChip,
  rewriteChip,
  documentList,
  documentViews,
  sectionJump,
  charactersView,
  appearanceChains,
  relationsView,
  foreshadowBoard,
  timelineView,
  materialList,
  materialView,
  inbox,
  dataView,
  folds,
  restingPresses,
  chapterJump,
  documentHit,
];
