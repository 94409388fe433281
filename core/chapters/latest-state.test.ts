import { expect, test } from "vitest";
import { parseCharacterState } from "../project/ledgers/character-state.ts";
import { characterRoster } from "./latest-state.ts";

test("of a crowd, whom the chapter's plan names is listed before whoever was there the last time", () => {
  const people = Array.from({ length: 200 }, (_, at) => ({
    name: `路人${at + 1}号`,
    fields: [{ label: "位置", value: "城门外的茶棚" }],
  }));
  const crowd = people.map(({ name }) => name).join("、");
  const listed = parseCharacterState(characterRoster(people, [], ["路人200号递上密信。", crowd]));
  expect(listed[0]?.name).toBe("路人200号");
  expect(listed.length).toBeLessThan(people.length);
});
