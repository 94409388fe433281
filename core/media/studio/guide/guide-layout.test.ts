/*
 * Checks the tour's geometry with plain numbers, without a page: scrolling and light on a phone,
 * the card's place in a wide window.
 */
import { expect, test } from "vitest";
import { cardPlace, scrollDistance, spotlight } from "./guide-layout.ts";

const PHONE = { width: 390, height: 800 };
const part = (top: number, bottom: number) => ({ left: 20, right: 370, top, bottom });

// A card of 200 leaves 10 to 586 free, 576 in all. The part at 700 should start at 248, hence 452.
test.each([
  ["what can be seen stays where it is", part(100, 300), "end", 0],
  ["what lies below is centred above the card", part(700, 800), "end", 700 - (10 + (586 - 10 - 100) / 2)],
  ["of a tall part the end shows, where its buttons are", part(0, 1000), "end", 1000 - 586],
  ["or its beginning", part(300, 1300), "start", 290],
] as const)("on a phone %s", (_, box, align, distance) => {
  expect(scrollDistance(box, PHONE, align, 200)).toBe(distance);
});

test("the light never falls under the card, and the card stays in the window", () => {
  expect(spotlight(part(100, 700), PHONE, 586)).toEqual({ left: 12, right: 378, top: 92, bottom: 576 });
  // Below, the card would end at 874, past 788, so it goes above: 600 - 14 - 160 = 426.
  const window = { width: 1200, height: 800 };
  expect(cardPlace({ left: 1000, right: 1180, top: 600, bottom: 700 }, { width: 340, height: 160 }, window)).toEqual({
    left: 848,
    top: 426,
  });
});
