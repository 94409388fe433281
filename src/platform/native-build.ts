/** Tells the phone build from the browser build without loading anything of the phone's. */

/** The phone's shell puts its bridge here before the page's own scripts run. */
export const DEVICE_BRIDGE_GLOBAL = "quilleryDevice";

export function isNativeBuild(): boolean {
  return DEVICE_BRIDGE_GLOBAL in globalThis;
}
