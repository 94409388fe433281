/** Who knows what of the book's secrets when a chapter begins, for the requests that write it and that take notes of it. */
import type { Project } from "../../../src/platform/book/project.ts";
import { entityAliasMap, personNames } from "../../project/bible/entities.ts";
import { listKnowledgeChapters } from "../../project/knowledge/ledger.ts";
import { readKnowledgeLedger } from "../../project/knowledge/ledger-file.ts";
import { type KnowledgeBoundaryOptions, renderKnowledgeBoundary } from "../../project/knowledge/prompt-block.ts";

export async function readKnowledge({
  fs,
  root,
  entities,
}: Pick<Project, "fs" | "root" | "entities">): Promise<
  Pick<KnowledgeBoundaryOptions, "records" | "aliases" | "people">
> {
  return {
    records: listKnowledgeChapters(await readKnowledgeLedger(fs, root)),
    aliases: entityAliasMap(entities),
    people: personNames(entities),
  };
}

/** For notes: a line for each of the people in the chapter's text, "" when nothing is on record of them. */
export async function knowledgeBefore(project: Project, chapter: number, text: string): Promise<string> {
  const { protagonist } = project.premise;
  const block = renderKnowledgeBoundary({ ...(await readKnowledge(project)), chapter, scanText: text, protagonist });
  // The first line speaks to whoever writes the chapter.
  return block.slice(block.indexOf("\n") + 1);
}
