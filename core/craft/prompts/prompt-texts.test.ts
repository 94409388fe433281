import { expect, test } from "vitest";

const MODULES = import.meta.glob<Record<string, unknown>>(["./*.ts", "../../market/**/prompts/*.ts", "!./*.test.ts"], {
  eager: true,
});

const TEXTS = Object.values(MODULES)
  .flatMap((module) => Object.entries(module))
  .filter((entry): entry is [string, string] => typeof entry[1] === "string");

/** `join` and templates take anything: a function or a missing value would go to the model as it prints. */
test("no prompt carries a piece of the program", () => {
  expect(TEXTS.length).toBeGreaterThan(40);
  const broken = TEXTS.filter(([, text]) => /undefined|NaN|\[object|=>|function|\$\{|^\s|\s$|[ \t]\n|\n{3}/.test(text));
  expect(broken.map(([name]) => name)).toEqual([]);
});
