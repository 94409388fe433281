/** A button whose press can't be taken back asks once more: only a second press within three seconds counts. */
const ARMED_MS = 3000;

export interface ConfirmButton {
  /** What a click does; for keys that stand for the button. */
  press(): void;
  /** Takes the question back. */
  disarm(): void;
}

/**
 * While the button asks, it reads `question` and carries the class `confirming`. Where nothing would be lost, `isNeeded`
 * says so, and the first press counts.
 */
export function confirmButton(
  button: HTMLButtonElement,
  question: string,
  confirmed: () => void,
  isNeeded: () => boolean = () => true,
): ConfirmButton {
  const label = button.textContent;
  // The name of a button that shows a mere sign would hide the question from a screen reader.
  const name = button.getAttribute("aria-label");
  let timer: number | undefined;
  const disarm = () => {
    if (timer === undefined) return;
    window.clearTimeout(timer);
    timer = undefined;
    button.textContent = label;
    if (name !== null) button.setAttribute("aria-label", name);
    button.classList.remove("confirming");
  };
  const press = () => {
    if (timer !== undefined || !isNeeded()) {
      disarm();
      confirmed();
      return;
    }
    button.textContent = question;
    button.removeAttribute("aria-label");
    button.classList.add("confirming");
    timer = window.setTimeout(disarm, ARMED_MS);
  };
  button.addEventListener("click", press);
  return { press, disarm };
}
