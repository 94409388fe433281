/** The one place where the phone's bridge enters the program. */
import { DEVICE_BRIDGE_GLOBAL } from "../native-build.ts";
import type { Device } from "./device.ts";

declare global {
  var quilleryDevice: Device | undefined;
}

export function connectedDevice(): Device {
  const device = globalThis[DEVICE_BRIDGE_GLOBAL];
  if (!device) throw new Error("没有连上手机系统：请退出墨灯后重新打开。");
  return device;
}
