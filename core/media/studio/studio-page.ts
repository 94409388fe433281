/** The workbench's page: its frame, and the screens in it. */
import { FRAME_FEATURES } from "./frame/frame-features.ts";
import { startPage } from "./frame/page-frame.ts";
import { overviewGuide } from "./guide/overview-guide.ts";
import { SCREENS } from "./screens.ts";

startPage([
  ...FRAME_FEATURES,
  ...SCREENS,
  // Last: it shows the author around what the others have drawn.
  overviewGuide,
]);
