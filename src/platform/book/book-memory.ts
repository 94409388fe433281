/** What the program remembers of single books while it runs, such as the choices made on a page. Nothing of it is stored. */

const memories: Map<string, unknown>[] = [];

/** A memory by book folder. It forgets a book whose folder is deleted or filled anew. */
export function bookMemory<Value>(): Map<string, Value> {
  const memory = new Map<string, Value>();
  memories.push(memory);
  return memory;
}

export function clearBookMemory(root: string): void {
  for (const memory of memories) memory.delete(root);
}
