/** What stands in a view's slot when the view itself is not there. */
import { button, element } from "../elements.ts";

/** The slot's only content: a word on what went wrong, and another try. */
export function showViewError(slot: HTMLElement, name: string, retry: () => void): void {
  const block = element("div", "app-view-error");
  const again = button("重新加载", "app-view-error__retry", () => {
    again.disabled = true;
    retry();
  });
  block.append(element("p", "", `${name}加载失败，请检查网络后重试。`), again);
  slot.replaceChildren(block);
}

export function drawTopicOpening(slot: HTMLElement): HTMLElement {
  const block = element("div", "topic-opening");
  block.setAttribute("role", "status");
  block.append(
    element("h2", "", "选题台"),
    element("p", "", "正在打开扫榜选材…"),
    element("p", "topic-opening__hint", "扫榜、拆书与选题开发都在这一页；需要先在设置里开启「联网检索」。"),
  );
  slot.replaceChildren(block);
  return block;
}
