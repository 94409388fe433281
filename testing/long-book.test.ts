/*
 * Holds the generated book to two promises: equal seeds give equal files, and the default options
 * give 2,000 distinct chapter paths with more than six million characters between them. The second
 * test keeps just the paths and a running count.
 */
import { expect, test } from "vitest";
import { longBookFiles } from "./long-book.ts";

test("the same seed gives the same book, another seed another one", () => {
  const book = (seed: number) => [...longBookFiles({ chapters: 3, versions: 1, seed })];
  expect(book(7)).toEqual(book(7));
  expect(book(8)).not.toEqual(book(7));
});

test("the book has the length that long serials have, and no two chapters share a file", () => {
  const paths = new Set<string>();
  let characters = 0;
  for (const { path, text } of longBookFiles()) {
    paths.add(path);
    if (path.startsWith("chapters/")) characters += text.length;
  }
  expect([...paths].filter((path) => path.startsWith("chapters/"))).toHaveLength(2000);
  expect(characters).toBeGreaterThan(6_000_000);
});
