import { version } from "../../../package.json";

/** The version of this program, as other services see it. */
export const appVersion = (): string => version;
