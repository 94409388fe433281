/** Names in running text and cards that open are no buttons, or fingers would need 44 pixels of each. Keys press them, too. */

document.addEventListener("keydown", (event) => {
  const target = event.target as Element;
  if (event.isComposing || !target.matches("[role=link][data-action], [role=button][data-action]")) return;
  const presses = event.key === "Enter" || (event.key === " " && target.getAttribute("role") === "button");
  if (!presses) return;
  event.preventDefault();
  if (target instanceof HTMLElement) target.click();
  else target.dispatchEvent(new MouseEvent("click", { bubbles: true }));
});
