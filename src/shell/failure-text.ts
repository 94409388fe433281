/** Failures carry a sentence for the author; the few that don't get the caller's. */
export function failureText(error: unknown, fallback: string): string {
  return (error instanceof Error && error.message) || fallback;
}
