/** The workbench's page. Every screen has its line here, and knows nothing of the others. */
import { FRAME_FEATURES } from "./frame/frame-features.ts";
import { startPage } from "./frame/page-frame.ts";
import { overviewGuide } from "./guide/overview-guide.ts";

startPage([
  ...FRAME_FEATURES,
  // Last: it shows the author around what the others have drawn.
  overviewGuide,
]);
