/** When two notes speak of the same person or the same fact. */

import type { KnowledgeRecord } from "./ledger.ts";

/** Every name of a person → all his names, the canonical one first (`entityAliasMap`). */
export type AliasMap = ReadonlyMap<string, readonly string[]>;

export function canonicalPerson(person: string, aliases: AliasMap): string {
  return aliases.get(person)?.[0] ?? person;
}

/**
 * Two notes tell of the same fact when they share a keyword or the whole text. So a fact can be looked up by these keys,
 * where comparing each with each would take minutes in a long book. Of one person there are many secrets: by one of the names
 * in `people` a fact is known only when it has nothing else.
 */
export function factKeys(
  { fact, keywords }: Pick<KnowledgeRecord, "fact" | "keywords">,
  people: ReadonlySet<string>,
): string[] {
  const telling = keywords.filter((keyword) => !people.has(keyword));
  return [`\0${fact}`, ...(telling.length > 0 ? telling : keywords)];
}

/** For a person's name, every name under which a note may mean him. */
export function createPersonLookup(aliases: AliasMap): (person: string) => ReadonlySet<string> {
  // A name that two entities share belongs to one group alone, but stands in both.
  const namesOf = new Map<readonly string[], string[]>();
  const groupsWith = new Map<string, (readonly string[])[]>();
  for (const [name, group] of aliases) {
    const names = namesOf.get(group);
    names?.push(name);
    if (names) continue;
    namesOf.set(group, [name]);
    for (const member of new Set(group)) {
      const groups = groupsWith.get(member);
      if (groups) groups.push(group);
      else groupsWith.set(member, [group]);
    }
  }
  return (person) => {
    const others = (groupsWith.get(person) ?? []).flatMap((group) => namesOf.get(group) ?? []);
    return new Set([person, ...(aliases.get(person) ?? []), ...others]);
  };
}
