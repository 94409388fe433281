/** Tells the phone build from the browser build without loading anything of the phone's. */

/** The phone's shell puts its bridge here before the page's own scripts run. */
export const DEVICE_BRIDGE_GLOBAL = "quilleryDevice";

export function isNativeBuild(): boolean {
  return DEVICE_BRIDGE_GLOBAL in globalThis;
}

/** A notice speaks of the phone's version only there. */
export function forThisBuild(notice: string): string {
  return isNativeBuild() ? notice : notice.replace(/^手机版/, "");
}
