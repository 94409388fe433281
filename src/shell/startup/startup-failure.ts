/** The last screen of a start-up that could not finish. It is added to what already stands, never in its place. */
import { button, element } from "../elements.ts";
import { fadeBootScreen } from "./boot-screen.ts";

export function reportStartupFailure(error: unknown): void {
  void fadeBootScreen({ immediate: true });
  console.error("[bootstrap] 启动失败", error);
  const root = document.getElementById("app");
  if (!root) return;
  const notice = element("section", "app-fatal");
  notice.append(
    element("p", "", "应用启动失败。请检查是否处于隐私/无痕模式或存储被禁用，然后刷新重试。"),
    // The phone's app has no other way to do so.
    button("重新载入", "app-view-error__retry app-fatal__retry", () => location.reload()),
    element("pre", "app-fatal__detail", describe(error)),
  );
  root.append(notice);
}

function describe(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const message = error.message || String(error);
  return error.stack ? `${message}\n\n${error.stack}` : message;
}
