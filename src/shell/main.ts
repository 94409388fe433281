/** Entry of the program, loaded by the start page. */
import "./shell.css";
import { attachSwipeDismiss } from "./dialogs/swipe-dismiss.ts";
import { startApp } from "./startup/start-app.ts";
import { reportStartupFailure } from "./startup/startup-failure.ts";

/** Panel pages borrow the one implementation of the gesture. */
window.__novelSwipeSheet = attachSwipeDismiss;
startApp().catch(reportStartupFailure);
