/**
 * While an input method composes a character, the field that it writes into must stay as it is: a field that is replaced
 * loses the half-typed character, and the browser never tells that the composition has ended.
 */

let composingIn: Node | undefined;
/** What waits, by what it is about: of several changes of one thing only the last counts. */
const waiting = new Map<unknown, () => void>();

/** A composition ends with its field, too. */
export function isComposing(): boolean {
  return composingIn?.isConnected === true;
}

/** Acts now or, while the author composes, as soon as he has finished. */
export function afterComposition(subject: unknown, act: () => void): void {
  waiting.delete(subject);
  if (isComposing()) waiting.set(subject, act);
  else act();
}

function actOnWaiting(): void {
  if (isComposing()) return;
  const actions = [...waiting.values()];
  waiting.clear();
  for (const act of actions) act();
}

document.addEventListener(
  "compositionstart",
  ({ target }) => {
    composingIn = target as Node;
  },
  true,
);
document.addEventListener(
  "compositionend",
  () => {
    composingIn = undefined;
    // Some browsers report the finished text only after this event.
    setTimeout(actOnWaiting);
  },
  true,
);
