import { expect, test } from "vitest";
import { headingNames } from "./heading-names.ts";

test.each([
  ["林青", ["林青"]],
  ["林青（前世）", ["林青（前世）", "林青"]],
  ["林青(甲)（乙）", ["林青(甲)（乙）", "林青(甲)", "林青"]],
  ["（无名）", ["（无名）"]],
])("the heading %s", (heading, names) => expect(headingNames(heading)).toEqual(names));
