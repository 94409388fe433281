/** The order in which Chinese readers expect names: by sound. */

const collator = new Intl.Collator("zh-CN");

export function compareChinese(a: string, b: string): number {
  return collator.compare(a, b);
}
