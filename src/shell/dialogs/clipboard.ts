/** Copies a text, also where the page may not use the clipboard directly. Fails when nothing was copied. */
export async function copyToClipboard(text: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text);
  } catch {
    copyBySelection(text);
  }
}

function copyBySelection(text: string): void {
  const field = document.createElement("textarea");
  field.value = text;
  field.setAttribute("readonly", "");
  field.style.cssText = "position:fixed;opacity:0;pointer-events:none";
  const focused = document.activeElement as HTMLElement | null;
  document.body.append(field);
  try {
    field.select();
    if (!document.execCommand("copy")) throw new Error("浏览器不允许写入剪贴板，请选中文字手动复制。");
  } finally {
    field.remove();
    focused?.focus();
  }
}
