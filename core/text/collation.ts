/** Made when two names are compared: getting it ready takes a while, and a new author's first screen has none. */
let collator: Intl.Collator | undefined;

/** The order in which Chinese readers expect names: by sound. */
export function compareChinese(a: string, b: string): number {
  collator ??= new Intl.Collator("zh-CN");
  return collator.compare(a, b);
}
