/** The simulated phone around the page: its bridge, its status bar and buttons, its settings and its home screen. */
import { html, type Markup, setMarkup } from "../core/text/markup.ts";
import { type PhoneEvent, remoteDevice } from "./phone-bridge.ts";
import type { PhoneAction, PhoneView } from "./phone-server.ts";

/**
 * Vite sets this object only while its development server runs the module. Calls, answers and
 * events all travel over its socket.
 */
const hot = import.meta.hot;
if (!hot) throw new Error("The simulated phone needs the development server.");

interface Answer {
  id: number;
  value?: unknown;
  error?: string;
}

/**
 * The open calls of the page, by id. Answers may come in another order than the calls, and the id
 * leads each to its own promise.
 */
const waiting = new Map<number, (answer: Answer) => void>();
let calls = 0;

const { device, receive } = remoteDevice((name, args) => {
  const id = ++calls;
  // Sending before the entry is made loses nothing: an answer is handled in a later task, and the
  // promise below registers its callback at once.
  hot.send("phone:call", { id, name, args });
  return new Promise((resolve, reject) => {
    // A missing error means success, so an operation without a result resolves to undefined.
    waiting.set(id, ({ value, error }) => (error === undefined ? resolve(value) : reject(new Error(error))));
  });
});

hot.on("phone:answer", (answer: Answer) => {
  waiting.get(answer.id)?.(answer);
  waiting.delete(answer.id);
});
hot.on("phone:event", (event: PhoneEvent) => receive(event));
// draw uses constants that are declared further down. That works because messages are handled only
// after this module has run to its end.
hot.on("phone:view", draw);
// Has to follow the listeners, because the server replies with a first view. It also has to
// precede any call of the device, since the server ignores calls from a page that has not opened
// the app.
hot.send("phone:open");
globalThis.quilleryDevice = device;

const STATUS_BAR_HEIGHT = 28;
const BUTTON_BAR_HEIGHT = 40;

const STYLE = `
  :host { all: initial; font: 14px system-ui, sans-serif; }
  header, footer, main { position: fixed; left: 0; right: 0; z-index: 2147483647; box-sizing: border-box; }
  header { top: 0; height: ${STATUS_BAR_HEIGHT}px; padding: 5px 16px; font-size: 12px; pointer-events: none; }
  footer { bottom: 0; height: ${BUTTON_BAR_HEIGHT}px; display: flex; justify-content: space-evenly; background: #000; }
  main { top: ${STATUS_BAR_HEIGHT}px; bottom: ${BUTTON_BAR_HEIGHT}px; padding: 24px; background: #eee; color: #111; }
  button { font: inherit; min-height: 40px; padding: 0 16px; border: 0; background: none; color: inherit; }
  footer button { color: #ddd; }
  main button { display: block; width: 100%; margin: 12px 0; border-radius: 12px; background: #fff; }
  main button[aria-pressed="true"] { outline: 2px solid #1a73e8; }
`;

const frame = document.createElement("simulated-phone");
const screen = document.createElement("div");
// The shadow root keeps these styles from the app's page and the page's style sheets from the
// phone's bars.
frame.attachShadow({ mode: "open" }).append(screen);
screen.addEventListener("click", (event) => {
  const action = event.target instanceof HTMLElement ? event.target.dataset.action : undefined;
  // Opening is not sent as an action: the reload runs this module again, and its "phone:open"
  // starts the app.
  if (action === "open") location.reload();
  else if (action) hot.send("phone:act", action);
  // The action above goes out first, so that the server can set a new installation before it
  // serves the page again.
  if (action === "reinstall") location.reload();
});
document.documentElement.append(frame);
document.documentElement.style.setProperty("--safe-area-inset-top", `${STATUS_BAR_HEIGHT}px`);
document.documentElement.style.setProperty("--safe-area-inset-bottom", `${BUTTON_BAR_HEIGHT}px`);

function actionButton(action: PhoneAction | "open", label: string, pressed?: boolean): Markup {
  return html`<button data-action="${action}" aria-pressed="${String(pressed ?? false)}">${label}</button>`;
}

function draw({ isRunning, foreground, statusBar, access }: PhoneView): void {
  // The style describes the bar, so a dark one needs white text.
  const ink = statusBar.style === "dark" ? "#fff" : "#000";
  const settings = html`<main>
    <p>系统设置 · 墨灯 · 文件访问</p>
    ${actionButton("access: all files", "允许访问所有文件", access === "all files")}
    ${actionButton("access: own files", "只能访问本次安装写的文件", access === "own files")}
    ${actionButton("access: nothing", "省电策略收回全部权限", access === "nothing")}
    ${actionButton("invalidate keys", "让密钥库里的密钥失效")}
    ${actionButton("reinstall", "卸载后重装")}
    ${actionButton("come back", "返回墨灯")}
  </main>`;
  const home = html`<main>${isRunning ? actionButton("come back", "回到墨灯") : actionButton("open", "打开墨灯")}</main>`;
  // While the app is in the foreground nothing covers it, and only the two bars are drawn.
  const covers = { app: undefined, settings, other: home };
  setMarkup(
    screen,
    html`<style>${STYLE}</style>
      <header style="background: ${statusBar.color}; color: ${ink}">9:41</header>
      ${covers[foreground]}
      <footer>
        ${actionButton("back", "◁ 返回")} ${actionButton("leave", "○ 主屏")} ${actionButton("open settings", "⚙ 系统设置")}
      </footer>`,
  );
}
