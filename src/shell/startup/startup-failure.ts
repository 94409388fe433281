/** The last screen of a start-up that could not finish. It is added to what already stands, never in its place. */
import { fadeBootScreen } from "./boot-screen.ts";

export function reportStartupFailure(error: unknown): void {
  void fadeBootScreen({ immediate: true });
  console.error("[bootstrap] 启动失败", error);
  const root = document.getElementById("app");
  if (!root) return;
  const text = document.createElement("p");
  text.className = "app-fatal";
  text.textContent = "应用启动失败。请检查是否处于隐私/无痕模式或存储被禁用，然后刷新重试。";
  const detail = document.createElement("pre");
  detail.className = "app-fatal__detail";
  detail.textContent = describe(error);
  root.append(text, detail);
}

function describe(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const message = error.message || String(error);
  return error.stack ? `${message}\n\n${error.stack}` : message;
}
