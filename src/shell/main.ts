/** Entry of the program, loaded by the start page. */
import "./shell.css";
import { startApp } from "./startup/start-app.ts";
import { reportStartupFailure } from "./startup/startup-failure.ts";

startApp().catch(reportStartupFailure);
