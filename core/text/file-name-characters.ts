/** The nine characters that some file system refuses in a name. Each kind of name has its own way to do without them. */

export function replaceForbiddenCharacters(name: string, replacement: string): string {
  return name.replace(/[\\/:*?"<>|]/g, () => replacement);
}
