/** What a failure says, to the program and to the author. */

export function errorMessage(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** As in "雨夜/a.md: open failed: EIO (I/O error)". */
const DEVICE_FAILURE_RE = /\bE[A-Z]{2,} \([A-Z]/;

/**
 * The program's own failures carry a sentence for the author. What a browser or a phone reports in English tells him
 * nothing: there the caller's words stand in.
 */
export function failureText(error: unknown, otherwise: string): string {
  const message = errorMessage(error);
  return /[\u4e00-\u9fff]/.test(message) && !DEVICE_FAILURE_RE.test(message) ? message : otherwise;
}

/** The same where the sentence goes on behind it, so without its full stop. */
export function failureClause(error: unknown, otherwise = "未知错误"): string {
  return failureText(error, otherwise).replace(/。$/, "");
}
