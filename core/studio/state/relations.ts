/**
 * How the characters stand to each other, as their cards say it in lines like "- 林青 → 苏瑶：师徒". What isn't written in
 * that form is left alone: a graph of guesses would help nobody.
 */
import type { NamedEntity } from "../../project/bible/entities.ts";
import { withoutBold } from "../../text/generated-document.ts";
import { splitLines } from "../../text/lines.ts";
import { sectionTitle } from "../../text/markdown-sections.ts";
import type { RelationEdge, RelationsGraph } from "../state-protocol.ts";

const RELATION_ARROW = /→|↔|⇄|<->|->/;
const RELATION_ARROWS = new RegExp(RELATION_ARROW, "g");
const MUTUAL_ARROWS: readonly string[] = ["↔", "⇄", "<->"];
const NAME_MAX = 12;
/** Of a short label in front of the relation, such as "关系：". */
const LEAD_IN_MAX = 8;
const NOT_IN_NAMES = /[\s，。；：、！？（）()《》「」『』【】“”‘’￥"'<>/\\#$%^&*+=~[\]{}|`@]/;

function isRelationName(name: string): boolean {
  return name.length > 0 && name.length <= NAME_MAX && !NOT_IN_NAMES.test(name);
}

function stripTrailingParenthetical(text: string): string {
  const trimmed = text.trim();
  if (!/[）)]$/.test(trimmed)) return trimmed;
  const open = Math.max(trimmed.lastIndexOf("（"), trimmed.lastIndexOf("("));
  return open >= 0 && !/[）)]/.test(trimmed.slice(open, -1)) ? trimmed.slice(0, open).trim() : trimmed;
}

const colonIn = (text: string) => text.search(/[：:]/);

/** Undefined for a line that states no relation. Without a name before the arrow it is the card's owner who is meant. */
export function parseRelationLine(text: string, owner: string): RelationEdge | undefined {
  const arrow = RELATION_ARROW.exec(text);
  if (!arrow) return undefined;
  let left = text.slice(0, arrow.index).trim();
  const right = text.slice(arrow.index + arrow[0].length).trim();
  const labelAt = colonIn(right);
  if (labelAt < 0) return undefined;
  const to = stripTrailingParenthetical(right.slice(0, labelAt));
  const label = right.slice(labelAt + 1).trim();
  const leadIn = colonIn(left);
  if (leadIn > LEAD_IN_MAX) return undefined;
  if (leadIn >= 0) left = left.slice(leadIn + 1).trim();
  const from = stripTrailingParenthetical(left || owner);
  if (!label || !isRelationName(to) || !isRelationName(from)) return undefined;
  return { from, to, label, mutual: MUTUAL_ARROWS.includes(arrow[0]) };
}

export function buildRelationsGraph(characters: string, entities: readonly NamedEntity[]): RelationsGraph {
  const titles = new Map(entities.flatMap(({ title, aliases }) => [title, ...aliases].map((name) => [name, title])));
  const titleOf = (name: string) => titles.get(name) ?? name;
  const cards = new Set<string>();
  const names = new Set<string>();
  /** By both ends and the label, so that a large cast costs no more than its lines. */
  const edges = new Map<string, RelationEdge>();
  const keyOf = (from: string, to: string, label: string) => JSON.stringify([from, to, label]);

  let owner = "";
  for (const line of splitLines(withoutBold(characters))) {
    const heading = sectionTitle(line);
    if (heading !== null) {
      owner = stripTrailingParenthetical(heading);
      if (owner) cards.add(owner);
      continue;
    }
    for (const statement of owner ? relationStatements(line) : []) {
      const relation = parseRelationLine(statement, owner);
      if (!relation) continue;
      const [from, to] = [titleOf(relation.from), titleOf(relation.to)];
      if (from === to) continue;
      const { label, mutual } = relation;
      const reverse = edges.get(keyOf(to, from, label));
      const same = edges.get(keyOf(from, to, label));
      if (reverse) reverse.mutual = true;
      else if (same) same.mutual ||= mutual;
      else {
        edges.set(keyOf(from, to, label), { from, to, label, mutual });
        names.add(from).add(to);
      }
    }
  }
  return { nodes: [...names].map((name) => ({ name, hasCard: cards.has(name) })), edges: [...edges.values()] };
}

function relationStatements(line: string): string[] {
  const text = line.trim().replace(/^[-*]\s*(?!>)/, "");
  const arrows = text.match(RELATION_ARROWS)?.length ?? 0;
  return arrows > 1 ? text.split(/[；;]/).map((part) => part.trim()) : arrows === 1 ? [text] : [];
}
