/*
 * Checks that the ids of dismissed findings get the new chapter numbers, in each form an id can
 * have, and that the list keeps its order.
 */
import { expect, test } from "vitest";
import { renumberIssueIds } from "./issue-numbers.ts";

test("dismissed findings follow their chapters, those of a chapter that is gone go with it", () => {
  const numbers = new Map([
    [1, 2],
    [2, null],
    [11, 12],
  ]);
  // Only the chapter changes, not other numbers: `pacing:climaxRun:1:11` keeps its 1 although
  // chapter 1 becomes 2.
  const moved = {
    "health:1:人设:0abc12": "health:2:人设:0abc12",
    "knowledge:11:林青:8:30": "knowledge:12:林青:8:30",
    "lint:wordCountOver:1:0:0": "lint:wordCountOver:2:0:0",
    "phrase:negativePivot:11:1:1": "phrase:negativePivot:12:1:1",
    "degeneration:engineering:1:4:2:本章": "degeneration:engineering:2:4:2:本章",
    "pacing:climaxRun:1:11": "pacing:climaxRun:1:12",
    "pacing:noLowland:1": "pacing:noLowland:1",
    "timeline:gap:11-1k2": "timeline:gap:12-1k2",
    "timeline:backward:1-11": "timeline:backward:2-12",
    "timeline:age:张三:1-5": "timeline:age:张三:2-5",
    "drift:1:2": "drift:1:2",
  };
  // A finding about two chapters goes as soon as one is gone: 2 is, 11 is not.
  const gone = ["health:2:人设:0abc12", "timeline:season:2-11"];
  expect(renumberIssueIds([...gone, ...Object.keys(moved)], numbers)).toEqual(Object.values(moved));
  const still = ["health:7:人设:0abc12"];
  // Chapter 7 isn't in the map. `toBe` asks for the very same array, not an equal copy.
  expect(renumberIssueIds(still, numbers)).toBe(still);
});
