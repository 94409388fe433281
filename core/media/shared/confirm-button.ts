/** A button whose press can't be taken back asks once more: only a second press within three seconds counts. */
const ARMED_MS = 3000;

export interface ConfirmButton {
  /** What a click does; for keys that stand for the button. */
  press(): void;
  /** Takes the question back. */
  disarm(): void;
}

/** While the button asks, it reads `question` and carries the class `confirming`. */
export function confirmButton(button: HTMLButtonElement, question: string, confirmed: () => void): ConfirmButton {
  const label = button.textContent;
  let timer: number | undefined;
  const disarm = () => {
    if (timer === undefined) return;
    window.clearTimeout(timer);
    timer = undefined;
    button.textContent = label;
    button.classList.remove("confirming");
  };
  const press = () => {
    if (timer !== undefined) {
      disarm();
      confirmed();
      return;
    }
    button.textContent = question;
    button.classList.add("confirming");
    timer = window.setTimeout(disarm, ARMED_MS);
  };
  button.addEventListener("click", press);
  return { press, disarm };
}
