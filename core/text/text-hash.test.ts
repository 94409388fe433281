import { expect, test } from "vitest";
import { fnv1a32, shortHash36 } from "./text-hash.ts";

test("hashes are what the ids in stored books were made with", () => {
  expect([fnv1a32(""), fnv1a32("a"), fnv1a32("对白")]).toEqual([2166136261, 0xe40c292c, 3041173547]);
  for (let i = 0; i < 2000; i++) expect(shortHash36(`对白|${i}`)).toMatch(/^[0-9a-z]{6}$/);
});
