/** What may stand inside a script or style element of a page without ending it. */

/** The first sequence that would end the element around this text, or none. */
export function breaksOutOf(element: "script" | "style", text: string): string | undefined {
  if (new RegExp(`</${element}`, "i").test(text)) return `</${element}>`;
  if (element === "style") return undefined;
  // After "<!--" and a later "<script" the next closing tag no longer ends the element.
  const comment = text.indexOf("<!--");
  return comment >= 0 && /<script/i.test(text.slice(comment)) ? "<!-- … <script" : undefined;
}
