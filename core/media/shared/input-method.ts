/** The key belongs to the input method, as Enter that confirms a word. Some browsers tell of it after the composition's end. */
export function isForInputMethod({ isComposing, keyCode }: KeyboardEvent): boolean {
  return isComposing || keyCode === 229;
}
