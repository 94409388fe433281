/** What some file system refuses in a name: nine characters, and all that no screen shows. */

// biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what must go
const FORBIDDEN_RE = /[\\/:*?"<>|\u0000-\u001f\u007f]/g;

export function replaceForbiddenCharacters(name: string, replacement: string): string {
  return name.replace(FORBIDDEN_RE, () => replacement);
}
