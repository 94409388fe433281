/** Material of a request under its heading, with an empty line behind it. A blank text leaves no trace. */
export function materialSection(title: string, text = "", mark: "##" | "###" = "##"): string[] {
  return text.trim() ? [`${mark} ${title}`, text.trim(), ""] : [];
}
