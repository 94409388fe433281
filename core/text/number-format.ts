const THOUSAND_RE = /\B(?=(?:\d{3})+$)/g;

/**
 * Whole figures as authors read them: 12345 is "12,345", whatever language the device speaks. On a phone the platform's
 * own formats take a tenth of a second to get ready, and the first screen would wait for them.
 */
export function formatThousands(count: number): string {
  return String(count).replace(THOUSAND_RE, ",");
}
