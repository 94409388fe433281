/** What models make of the form that they were asked for, with every value that belongs into the book still there. */

import { withoutWords } from "./planted-words.ts";

export interface ReplyForm {
  name: string;
  write(reply: string, prompt: string): string;
}

interface Field {
  line: string;
  label: string;
  value: string;
}

const FIELD_RE = /^- ([^：｜；]{1,24})：(.+)$/;

const eachLine = (write: (line: string, at: number, lines: readonly string[]) => string) => (reply: string) =>
  reply.split("\n").map(write).join("\n");

const eachField = (write: (field: Field) => string) =>
  eachLine((line) => {
    const [, label, value = ""] = FIELD_RE.exec(line) ?? [];
    return label === undefined ? line : write({ line, label, value });
  });

const listBelow = (first: string, items: readonly string[]) =>
  [first, ...items.map((item) => `  - ${item}`)].join("\n");

/** "### 学院祭" above its fields as a line of a list. What the prompt itself has for a heading is none of the entries. */
function withListedEntries(opening: (title: string, count: number) => string): ReplyForm["write"] {
  return (reply, prompt) => {
    let count = 0;
    let isWithin = false;
    return eachLine((line, at, lines) => {
      const [, title] = /^### (.+)$/.exec(line) ?? [];
      if (title === undefined) {
        if (line.startsWith("#")) count = 0;
        isWithin &&= line.startsWith("- ");
        return isWithin ? `  ${line}` : line;
      }
      isWithin = FIELD_RE.test(lines[at + 1] ?? "") && !prompt.includes(`### ${withoutWords(title)}`);
      return isWithin ? opening(title.replace(/^[0-9]+\. /, ""), ++count) : line;
    })(reply);
  };
}

/** A label that the prompt doesn't know is the name of somebody or something. */
const isName = (label: string, prompt: string) => !prompt.includes(`${label}：`) && !/[0-9]/.test(label);
const CLUE_VERBS = ["提及", "铺垫", "回收", "废弃"];

const tableRow = (cells: readonly string[]) => `| ${cells.join(" | ")} |`;

function table(head: readonly string[], rows: readonly (readonly string[])[]): string {
  return [head, head.map(() => "---"), ...rows].map(tableRow).join("\n");
}

/** Each run of fields as a table with a row for each. */
function withTabledFields(reply: string): string {
  return reply.replace(/^- [^：｜；\n]{1,24}：[^｜\n]+(?:\n- [^：｜；\n]{1,24}：[^｜\n]+)+$/gm, (run) =>
    table(
      ["项目", "内容"],
      run.split("\n").map((line) => FIELD_RE.exec(line)?.slice(1) ?? []),
    ),
  );
}

/** Entries below headings that the prompt doesn't know as a table with a column for each field. */
function withTabledEntries(reply: string, prompt: string): string {
  return reply.replace(/(?:^#{2,3} .+\n+(?:- [^：｜；\n]{1,24}：[^｜\n]+(?:\n+|$))+)+/gm, (run) => {
    const entries = run
      .trim()
      .split(/\n+(?=#)/)
      .map((entry) => {
        const [heading = "", ...fields] = entry.split(/\n+/);
        const values = new Map(fields.map((line) => FIELD_RE.exec(line)?.slice(1) as [string, string]));
        return { title: heading.replace(/^#+ /, ""), values };
      });
    if (entries.some(({ title }) => prompt.includes(`# ${withoutWords(title)}`))) return run;
    const labels = [...new Set(entries.flatMap(({ values }) => [...values.keys()]))];
    const rows = entries.map(({ title, values }) => [title, ...labels.map((label) => values.get(label) ?? "")]);
    return `${table(["名称", ...labels], rows)}\n\n`;
  });
}

function withCounts(reply: string): string {
  let count = 0;
  return eachLine((line) => {
    count = line.startsWith("- ") ? count + 1 : 0;
    return count > 0 ? `${count}. ${line.slice(2)}` : line;
  })(reply);
}

export const REPLY_FORMS: readonly ReplyForm[] = [
  { name: "a value below its label", write: eachField(({ label, value }) => listBelow(`- ${label}：`, [value])) },
  { name: "a value below its label in bold", write: eachField(({ label, value }) => `- **${label}**\n  ${value}`) },
  {
    name: "several values as a list below their label",
    write: eachField(({ line, label, value }) =>
      /[、；]/.test(value) && !/[：｜]/.test(value) ? listBelow(`- ${label}：`, value.split(/[、；]/)) : line,
    ),
  },
  {
    name: "the parts of a line as lines below it",
    write: eachLine((line) => {
      const [first = "", ...parts] = line.startsWith("- ") ? line.split(/\s*[｜；]\s*/) : [line];
      return listBelow(first, parts);
    }),
  },
  {
    name: "one more line below the first",
    write: eachLine((line, at, lines) =>
      FIELD_RE.test(line) && !FIELD_RE.test(lines[at - 1] ?? "") ? listBelow(line, ["补充：这一条还要再看"]) : line,
    ),
  },
  { name: "entries in bold, their fields indented", write: withListedEntries((title) => `- **${title}**`) },
  { name: "numbered entries, their fields indented", write: withListedEntries((title, count) => `${count}. ${title}`) },
  { name: "labels in 【】", write: eachField(({ label, value }) => `- 【${label}】${value}`) },
  { name: "labels in bold before a dash", write: eachField(({ label, value }) => `- **${label}** — ${value}`) },
  { name: "counted lines", write: withCounts },
  { name: "fields in a table", write: withTabledFields },
  { name: "entries in a table", write: withTabledEntries },
  {
    name: "half-width marks",
    write: (reply) =>
      reply.replace(/[：；，（）]/g, (mark) => ({ "：": ": ", "；": "; ", "，": ", ", "（": " (" })[mark] ?? ")"),
  },
  {
    name: "names with a remark in brackets",
    write: (reply, prompt) =>
      eachField(({ line, label, value }) => {
        if (CLUE_VERBS.includes(label)) return `${line}（林舟找到了它）`;
        return isName(label, prompt) ? `- ${label}（守祠人）：${value}` : line;
      })(reply).replace(/^## 更新：.+$/gm, "$&（守祠人）"),
  },
  {
    name: "lines without their last part",
    write: eachLine((line) => {
      const end = Math.max(line.lastIndexOf("｜"), line.lastIndexOf("；"));
      return /[｜；]/.test(line.slice(0, Math.max(0, end))) ? line.slice(0, end).trimEnd() : line;
    }),
  },
  {
    name: "a word before it and a question behind",
    write: (reply) => `好的，我读完了你给的材料，整理如下：\n\n${reply}\n\n这样可以吗？需要我把其中某一条再展开吗？`,
  },
  { name: "a remark on the rest at the end", write: (reply) => `${reply}\n\n（其余内容保持不变）` },
  {
    name: "a remark on the whole at the end",
    write: (reply) => `${reply}\n\n（注：以上内容已按你的要求整理，未改动其他设定。）`,
  },
];

/** A list below the name of a group, which is no entry itself. */
const inGroups = (name: string): ReplyForm["write"] =>
  eachLine((line, at, lines) => {
    if (!line.startsWith("- ")) return line;
    return /^(?:- | {2})/.test(lines[at - 1] ?? "") ? `  ${line}` : `${name}\n  ${line}`;
  });

export const GROUPED_FORMS: readonly ReplyForm[] = ["- 分组甲：", "- **分组甲**", "1. 分组甲"].map((name) => ({
  name: `lists below 「${name}」`,
  write: inGroups(name),
}));

/** Each line of a list with such a mark. */
const withMarks = (mark: (count: number) => string): ReplyForm["write"] => {
  return (reply) => {
    let count = 0;
    return eachLine((line) => {
      if (/^#|^$/.test(line)) count = 0;
      return line.replace(/^(\s*)(?:- (?:[0-9]+\. )?|[0-9]+\. )(?=\S)/, (_, indent) => indent + mark(++count));
    })(reply);
  };
};

export const MARKED_FORMS: readonly ReplyForm[] = [
  { name: "lists with 1、", write: withMarks((count) => `${count}、`) },
  { name: "lists with 1）", write: withMarks((count) => `${count}）`) },
  { name: "lists with （1）", write: withMarks((count) => `（${count}）`) },
  { name: "lists with ①", write: withMarks((count) => String.fromCharCode(0x245f + Math.min(count, 20))) },
  { name: "lists with +", write: withMarks(() => "+ ") },
];
