/** What the author types and chooses, kept with every letter. Fields are drawn without their text and filled from here. */

import { desk, picks, remember } from "./desk.ts";
import { type EngineFields, editOf, newEdit, withReportEdit } from "./page-memory.ts";
import { editedReport } from "./teardown-report.ts";

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

/**
 * Joins a drawn field to the record: `read` gives the text it should show, and `write` takes its
 * whole value, not just the letters added.
 */
interface TextField {
  read(): string;
  write(value: string): void;
}

const remembered = (name: "track" | "brief" | "manualTitle" | "constraints"): TextField => ({
  read: () => desk.memory[name],
  write: (value) => remember({ [name]: value }),
});

const engineField = (name: keyof EngineFields): TextField => ({
  read: () => engineFields()[name],
  // All three fields are stored together, with the one just typed replacing its old value. Storing
  // that one alone would lose earlier changes to the other two.
  write: (value) => remember({ engineEdit: newEdit(engineSource(), { ...engineFields(), [name]: value }) }),
});

const TEXT_FIELDS: Readonly<Record<string, TextField>> = {
  track: remembered("track"),
  brief: remembered("brief"),
  manualTitle: remembered("manualTitle"),
  constraints: remembered("constraints"),
  report: {
    read: () => editedReport() ?? "",
    write: (value) => remember(withReportEdit(desk.memory, desk.research.teardown.text, value)),
  },
  "engine-title": engineField("title"),
  "engine-logline": engineField("logline"),
  "engine-differentiation": engineField("differentiation"),
};

/**
 * With no engine chosen, all three are blank.
 */
function selectedFields(): EngineFields {
  const engine = desk.stitch.candidates.find(({ index }) => index === desk.stitch.selected);
  const { title = "", logline = "", differentiation = "" } = engine ?? {};
  return { title, logline, differentiation };
}

/**
 * An edit is stored with this text, which says what it was made on. Choosing another candidate or
 * receiving other fields for this one changes the text, so an old edit isn't laid over an engine
 * it wasn't written for.
 */
function engineSource(): string {
  return JSON.stringify([desk.stitch.selected, selectedFields()]);
}

/** The chosen engine's fields, as the author has changed them so far. */
export function engineFields(): EngineFields {
  return editOf(desk.memory.engineEdit, engineSource()) ?? selectedFields();
}

export function fillFields(root: ParentNode): void {
  for (const field of root.querySelectorAll<Field>("[data-field]")) {
    const value = TEXT_FIELDS[field.dataset.field ?? ""]?.read() ?? "";
    // Written only on a difference, so filling again after a redraw doesn't disturb a field that
    // is already right.
    if (field.value !== value) field.value = value;
  }
}

export function fieldTyped({ dataset, value }: Field): void {
  TEXT_FIELDS[dataset.field ?? ""]?.write(value);
}

/** Something was picked. Says whether the page looks different now. */
export function choiceMade({ dataset, value }: Field): boolean {
  const { choice = "" } = dataset;
  // "compare-engine-b" gives the kind "engine" and the side "b"; any other choice leaves both
  // undefined and goes on to the switch. The sides are kept on the desk and not in the remembered
  // memory.
  const [, kind, side] = /^compare-(engine|premise)-(a|b)$/.exec(choice) ?? [];
  if (kind && side) {
    desk.compared[kind as "engine" | "premise"][side as "a" | "b"] = value;
    return false;
  }
  const { primary, secondaries } = picks();
  switch (choice) {
    case "channel":
    case "platform":
      remember({ [choice]: value });
      return false;
    case "primary":
      // A report can't be both primary and secondary, so the new primary leaves the secondaries.
      remember({ primary: value, secondaries: secondaries.filter((id) => id !== value) });
      return true;
    case "secondary": {
      const others = secondaries.filter((id) => id !== value);
      // Picking works as a switch, and a shorter list shows that the report was already in. From
      // r1 and r2, picking r2 leaves r1, while picking r3 gives all three.
      remember({ primary, secondaries: others.length < secondaries.length ? others : [...secondaries, value] });
      return true;
    }
    default:
      return false;
  }
}
