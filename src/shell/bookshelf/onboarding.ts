/** What an author sees while the shelf is empty: three steps to a first book. */
import { apiKeyStatus, currentProvider } from "../../../core/ai/api-keys.ts";
import { failureText } from "../../../core/text/failure-text.ts";
import { refuseWhileTaskRuns } from "../../platform/book/busy-book.ts";
import { isNativeBuild } from "../../platform/native-build.ts";
import { button, element } from "../elements.ts";
import type { HomeDeps } from "./home-deps.ts";
import { SAMPLE_TITLE } from "./known-books.ts";
import { withShelfActions } from "./shelf-actions.ts";

/**
 * Builds the card once from the key status at this moment. Nothing in it updates itself, so
 * whatever changes the key or the books has to call `redraw`. `startNewProject` is only wired to
 * its button; the sample book is made here, by `openSample`.
 */
export async function renderOnboarding(
  deps: HomeDeps,
  startNewProject: () => void,
  redraw: () => void,
): Promise<HTMLElement> {
  const { ctx } = deps;
  // A key that can't be read now must not keep the shelf from showing.
  const configured = await apiKeyStatus(ctx).then(
    (status) => status.configured,
    () => false,
  );
  const { label } = currentProvider(ctx);

  const first = renderOnboardingStep(1, false, "建立第一个项目", "题材模板预填世界观；有备份就点上方「导入」恢复。");
  // The handler hands the button to `openSample` so that it can be disabled. Naming `sample`
  // inside its own initializer works because the handler runs on a click, after the assignment.
  const sample = button(
    "先看看示例项目",
    "home-button home-button--quiet",
    () => void openSample(deps, sample, redraw),
  );
  sample.title = `不用 Key：打开一本内置的${SAMPLE_TITLE}，三章正文与设定齐全`;
  first.body.append(button("新建项目", "home-button", startNewProject), sample);

  const second = renderOnboardingStep(
    2,
    configured,
    `配置 ${label} API Key`,
    `AI 生成走你自己的 Key，直连 ${label}，不经过任何第三方；按量计费，由供应商直接扣。示例项目不用 Key。要换供应商（智谱 / 百炼 / Kimi / 方舟）在设置页顶部切换，Key 可分别记忆。`,
  );
  // A configured key earns this step its tick and a connection test; otherwise the step offers to
  // enter one. A status that failed to load counts as not configured, so it leads to the second
  // branch.
  if (configured) {
    second.body.append(
      element("span", "onboarding__tag", "已配置"),
      button("测试连接", "home-button home-button--quiet", () =>
        withShelfActions(deps.toasts, ({ testApiConnection }) => testApiConnection(deps)),
      ),
    );
  } else {
    const configure = async () => {
      await withShelfActions(deps.toasts, ({ promptForApiKey }) => promptForApiKey(ctx));
      // `configured` was read before the card was built, so only a new card can show the step as
      // done. This follows once the prompt has finished, whether or not a key was entered.
      redraw();
    };
    second.body.append(button("配置 Key", "home-button", () => void configure()));
  }

  // Passes false for done whatever the author has exported, so this row keeps its number and never
  // gets a tick.
  const third = renderOnboardingStep(
    3,
    false,
    "知道稿子在哪、怎么备份",
    isNativeBuild()
      ? "书稿在本机「文档/quillery」目录，卸载 App 也还在；设置和 Key 会随 App 清除。手机会丢会坏，写完记得「导出」zip 备份。超过 7 天没导出，书架会提醒你。"
      : "书稿只存在这个浏览器里，清理浏览器数据会丢稿——写完记得「导出」zip 备份。超过 7 天没导出，书架会提醒你。",
  );

  const card = element("section", "onboarding");
  const steps = element("ol", "onboarding__steps");
  steps.append(first.row, second.row, third.row);
  card.append(
    element(
      "p",
      "onboarding__lead",
      "稿子和 Key 存在这台设备上，墨灯没有自己的服务器。让 AI 动笔时，用到的设定和章节会直接发给你选的供应商。",
    ),
    element("h2", "onboarding__title", "三步开始："),
    steps,
    element("p", "onboarding__note", "建好项目后，到「概览」，有一遍一步一图的流程导览。"),
  );
  return card;
}

/**
 * Makes the sample book under a progress card, then asks the shell to open it. Failures end here
 * as a toast, so the click handler may drop the promise.
 */
async function openSample(
  { ctx, interaction, toasts, onOpenProject }: HomeDeps,
  pressed: HTMLButtonElement,
  redraw: () => void,
): Promise<void> {
  // Comes before the button is disabled and before anything is created, so a refusal leaves no
  // sample book behind and the button ready for another try.
  if (refuseWhileTaskRuns(ctx)) return;
  // Making the book takes a while; a second click meanwhile would start a second one.
  pressed.disabled = true;
  try {
    const root = await withShelfActions(toasts, ({ createSampleProject }) =>
      interaction.withProgress({ title: "正在准备示例项目…" }, () => createSampleProject(ctx)),
    );
    // No root means there is no book to announce or open. The `finally` below still frees the
    // button.
    if (!root) return;
    toasts.info(
      `示例项目已建好（${SAMPLE_TITLE}）：设定、主线、大纲与三章正文齐全，随便翻；AI 生成等你配好 Key 再用。`,
    );
    // The book exists by now even if it wasn't opened, so the shelf has to be drawn again to stop
    // showing its empty state.
    if (!(await onOpenProject(root))) redraw();
  } catch (error) {
    toasts.error(failureText(error, "示例项目创建失败，请重试。"));
  } finally {
    pressed.disabled = false;
  }
}

/** The row, and the place for its buttons. */
function renderOnboardingStep(number: number, done: boolean, title: string, detail: string) {
  const row = element("li", done ? "onboarding__step is-done" : "onboarding__step");
  const badge = element("span", "onboarding__badge", done ? "✓" : String(number));
  // Screen readers skip the badge: the rows sit in an ordered list, which conveys their order by
  // itself.
  badge.setAttribute("aria-hidden", "true");
  const text = element("div");
  const body = element("div", "home-buttons");
  text.append(element("h3", "", title), element("p", "", detail), body);
  row.append(badge, text);
  return { row, body };
}
