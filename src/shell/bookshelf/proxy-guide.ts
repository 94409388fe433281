/** Tells an author whose browser blocks the provider how to put a proxy of his own in between. */
import { openSheet } from "../dialogs/sheet-frame.ts";
import { button, element } from "../elements.ts";
import { CORS_PROXY_WORKER } from "./proxy-script.ts";

const COPY_LABEL = "复制代理代码";
/**
 * How long the success text stays on the button before the label returns, in milliseconds: 2.5
 * seconds.
 */
const COPIED_FOR_MS = 2500;

const CORS_PROXY_STEPS = [
  {
    title: "创建 Worker",
    detail: "打开 Cloudflare 控制台，进入「Workers 和 Pages」，创建一个 Worker，把下面的代理代码整个贴进去，点部署。",
  },
  {
    title: "记下代理地址",
    detail: "部署后会得到一个地址，由 Worker 名字、你的子域和 workers.dev 组成：https://名字.你的子域.workers.dev",
  },
  {
    title: "改 baseUrl",
    detail:
      "回到右上角 ⚙ 设置，把「API 基址」（baseUrl）改成「代理地址/供应商名」，也就是以 /deepseek、/qwen、/glm、/kimi 或 /doubao 结尾，后面不再加斜杠；改好后回书架，再点一次「API 连接测试」。",
  },
] as const;

/**
 * Opens the guide as a sheet over `mount`. Copying is left to the caller's `copyText`, which must
 * reject when it fails, as that is the only sign the button goes by. The close callback may name
 * `sheet` because it runs only after `openSheet` has returned.
 */
export function showCorsGuide(mount: HTMLElement, { copyText }: { copyText(text: string): Promise<void> }): void {
  const sheet = openSheet(mount, () => sheet.close(), { label: "CORS 代理配置指南" });
  const content = element("div", "proxy-guide");
  const steps = element("ol", "proxy-guide__steps");
  for (const { title, detail } of CORS_PROXY_STEPS) {
    const step = element("li");
    step.append(element("strong", "", title), element("p", "", detail));
    steps.append(step);
  }
  // Shows the same constant that the button copies, so selecting it by hand gives the same script.
  const code = element("pre", "proxy-guide__code", CORS_PROXY_WORKER);
  // Makes the block focusable, so that a long script can be reached and scrolled by keyboard.
  code.tabIndex = 0;
  const copy = button(COPY_LABEL, "ui-sheet__confirm", async () => {
    try {
      await copyText(CORS_PROXY_WORKER);
    } catch {
      // Returns without starting a timer: the advice to select the code by hand has to stay
      // readable while the author follows it. The button still works for another try.
      copy.textContent = "复制失败，请长按代码全选";
      return;
    }
    copy.textContent = "已复制，去 Cloudflare 粘贴";
    // Puts the label back so that the button offers copying again after a success.
    setTimeout(() => {
      copy.textContent = COPY_LABEL;
    }, COPIED_FOR_MS);
  });
  content.append(
    element("h2", "proxy-guide__title", "连接不通？——浏览器拦住了直连（CORS）"),
    element(
      "p",
      "",
      "稿子、Key 和网络都没有问题，是浏览器不允许网页直接调用模型 API。解决办法是自己部署一个免费的代理（Cloudflare Worker），由它在你自己的账号里替网页转发请求。两分钟左右就能弄好，免费额度足够用。",
    ),
    steps,
    code,
    copy,
    element(
      "p",
      "proxy-guide__note",
      "安全说明：这段代码只透传 Authorization 与 Content-Type 两个请求头，不记录、不缓存；Key 只经你自己的浏览器发出。",
    ),
  );
  sheet.body.append(
    content,
    button("知道了", "ui-sheet__cancel", () => sheet.close()),
  );
}
