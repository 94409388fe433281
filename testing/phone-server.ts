/** Lets the development server be a phone: the page gets a bridge, and around it the phone's bars, buttons and settings. */
import type { Plugin, WebSocketClient } from "vite";
import { WEB_DB_NAME } from "../src/platform/web/web-database.ts";
import { openApp, type PhoneCall } from "./phone-bridge.ts";
import { type FileAccess, type PhoneScreen, SimulatedPhone } from "./simulated-device.ts";

/** What the developer does with the phone. */
export type PhoneAction =
  "back" | "leave" | "open settings" | "come back" | "invalidate keys" | "reinstall" | `access: ${FileAccess}`;

export interface PhoneView extends PhoneScreen {
  access: FileAccess;
}

export function simulatedPhone(phone = new SimulatedPhone()): Plugin {
  /** Changes with every phone and every installation, and so does what the page may remember. */
  let installation = String(Date.now());
  // The one tab that has the app, with the function that answers its calls. A newly opened tab
  // takes its place.
  let app: { client: WebSocketClient; call: PhoneCall } | undefined;
  // Does nothing until the settings have been visited, so "come back" can call it from the home
  // screen too.
  let finishSettings = () => {};
  // The promise stays open while the settings are on screen; "come back" resolves it.
  phone.inSettings = () =>
    new Promise((resolve) => {
      finishSettings = resolve;
    });

  function act(action: PhoneAction): void {
    if (action === "back") phone.pressBack();
    else if (action === "leave") phone.leave();
    else if (action === "open settings") void phone.visitSettings();
    else if (action === "invalidate keys") phone.invalidateKeys();
    else if (action === "reinstall") {
      // The next page served carries the new value, finds another one in localStorage and clears
      // what the browser has stored.
      installation = String(Date.now());
      phone.reinstall();
    } else if (action === "come back") {
      finishSettings();
      phone.comeBack();
    } else phone.access = action.slice("access: ".length) as FileAccess;
  }

  return {
    name: "quillery:simulated-phone",
    apply: "serve",
    // The first script is a classic one and runs while the page is parsed; module scripts wait
    // until parsing is done. The storage is therefore cleared before any deferred module reads it.
    // Prepending the phone's module puts it ahead of later module scripts, which then find the
    // device in place.
    transformIndexHtml: () => [
      {
        tag: "script",
        children: `if (localStorage.getItem("simulated-phone") !== "${installation}") {
          localStorage.clear();
          indexedDB.deleteDatabase("${WEB_DB_NAME}");
          localStorage.setItem("simulated-phone", "${installation}");
        }`,
        injectTo: "head-prepend",
      },
      { tag: "script", attrs: { type: "module", src: "/testing/phone-page.ts" }, injectTo: "head-prepend" },
    ],
    configureServer({ ws }) {
      let screen: PhoneScreen | undefined;
      // Reads the access at the moment of sending, because setting it is not a screen change.
      // Without an open app there is nobody to send to.
      const show = () => app?.client.send("phone:view", { ...screen, access: phone.access });
      phone.onScreenChange = (changed) => {
        screen = changed;
        show();
      };
      ws.on("phone:open", (_: unknown, client: WebSocketClient) => {
        // Another tab had the app until now, and sees it end.
        phone.kill();
        // Screen changes during the launch reach no tab, as app is set only once openApp has
        // returned. The show() below then sends the latest screen.
        app = undefined;
        app = { client, call: openApp(phone, (event) => client.send("phone:event", event)) };
        show();
      });
      ws.on("phone:call", async ({ id, name, args }, client: WebSocketClient) => {
        // A tab that has lost the app gets no answer, and its promise stays open.
        if (client !== app?.client) return;
        // Both outcomes become plain data, since an Error does not survive the way through JSON;
        // the page builds a new one from the message.
        const answer = await app.call(name, args).then(
          (value) => ({ id, value }),
          (error: Error) => ({ id, error: error.message }),
        );
        client.send("phone:answer", answer);
      });
      ws.on("phone:act", (action: PhoneAction) => {
        act(action);
        show();
      });
    },
  };
}
