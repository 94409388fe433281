/** Joins a page in a browser with a simulated phone in the process that serves it. */
import type { Device } from "../src/platform/native/device.ts";
import type { SimulatedPhone } from "./simulated-device.ts";

/** "state" carries whether the app is in the foreground. */
export type PhoneEvent = { kind: "state"; active: boolean } | { kind: "back" };

export type PhoneCall = (name: string, args: unknown[]) => Promise<unknown>;

/**
 * The page's half: a device whose calls go to the phone, and the entry for the phone's events. It goes into pages as
 * text, so nothing outside of it may be named in it.
 */
export function remoteDevice(call: PhoneCall): { device: Device; receive: (event: PhoneEvent) => void } {
  const listeners = new Set<(event: PhoneEvent) => void>();
  const listen = async (listener: (event: PhoneEvent) => void) => {
    listeners.add(listener);
    return { remove: async () => void listeners.delete(listener) };
  };
  const group = (name: string) =>
    new Proxy(
      {},
      {
        get:
          (_, method) =>
          (...args: unknown[]) =>
            call(`${name}.${String(method)}`, args),
      },
    );
  const groups = ["files", "directories", "texts", "secureStorage", "storageAccess", "statusBar"];
  const device = {
    ...Object.fromEntries(groups.map((name) => [name, group(name)])),
    http: (request) => call("http", [request]),
    app: {
      onStateChange: (listener) => listen((event) => event.kind === "state" && listener(event)),
      onBackButton: (listener) => listen((event) => event.kind === "back" && listener()),
      exit: () => call("app.exit", []),
    },
  } as Device;
  return {
    device,
    receive: (event) => {
      for (const listener of [...listeners]) listener(event);
    },
  };
}

/** The phone's half: opens the app, and answers the calls of its page. */
export function openApp(phone: SimulatedPhone, send: (event: PhoneEvent) => void): PhoneCall {
  const device = phone.launch();
  void device.app.onStateChange(({ active }) => send({ kind: "state", active }));
  void device.app.onBackButton(() => send({ kind: "back" }));
  return async (name, args) => {
    const [group = "", method] = name.split(".");
    const member: unknown = Reflect.get(device, group);
    const operation: unknown = method ? Reflect.get(member as object, method) : member;
    return (operation as (...args: unknown[]) => unknown)(...args);
  };
}
