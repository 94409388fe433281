import type { PersonaDocs } from "../core/project/bible/persona-docs.ts";
import { parsePremise, premiseTemplate } from "../core/project/bible/premise.ts";

/** A book of which only this much has been written. */
export function personaDocs(
  premise: Parameters<typeof premiseTemplate>[0] = {},
  docs: Partial<PersonaDocs> = {},
): PersonaDocs {
  return { premise: parsePremise(premiseTemplate(premise)), characters: "", world: "", style: "", ...docs };
}
