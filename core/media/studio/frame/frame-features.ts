/** What the page has before any screen is drawn: its own controls, dialogs and sheets, and an ear for the host. */
import { commandsWithKey } from "../commands.ts";
import { dialogActions } from "../dialogs/dialog-layer.ts";
import { materialDialog } from "../dialogs/material-dialog.ts";
import { rosterDialog } from "../dialogs/roster-dialog.ts";
import { textDialogs } from "../dialogs/text-dialogs.ts";
import { volumeDialogs } from "../dialogs/volume-dialogs.ts";
import type { Feature } from "../feature.ts";
import { hostMessages } from "../host-messages.ts";
import { premiseDraft } from "../premise/draft-dialog.ts";
import { chapterSwipe } from "../reading/chapter-swipe.ts";
import { readingSettings } from "../reading/reading-settings.ts";
import { moreDrawer } from "./more-drawer.ts";
import { pageActions } from "./page-actions.ts";
import { topBarMenus } from "./top-bar.ts";

export const FRAME_FEATURES: readonly Feature[] = [
  // What the host says is taken in before anybody else hears of it.
  { messages: hostMessages, actions: dialogActions, menus: topBarMenus },
  commandsWithKey,
  pageActions,
  moreDrawer,
  textDialogs,
  volumeDialogs,
  materialDialog,
  rosterDialog,
  premiseDraft,
  readingSettings,
  chapterSwipe,
];
