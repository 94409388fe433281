/**
 * Calls on a file, on a folder above it and on anything below it take turns in the order in which they were made; only
 * reads run side by side. A change may take several calls of the device, and nobody must see its halves.
 */

import { isSameOrInside } from "../store-paths.ts";

interface Turn {
  paths: readonly string[];
  ended: Promise<void>;
}

export class PathTurns {
  readonly #reads = new Set<Turn>();
  readonly #changes = new Set<Turn>();

  read<Result>(paths: readonly string[], task: () => Promise<Result>): Promise<Result> {
    return this.#run(this.#reads, [...this.#changes], paths, task);
  }

  change<Result>(paths: readonly string[], task: () => Promise<Result>): Promise<Result> {
    return this.#run(this.#changes, [...this.#changes, ...this.#reads], paths, task);
  }

  #run<Result>(
    turns: Set<Turn>,
    earlier: readonly Turn[],
    paths: readonly string[],
    task: () => Promise<Result>,
  ): Promise<Result> {
    const inTheWay = earlier.filter((turn) => turn.paths.some((a) => paths.some((b) => isSameOrInside(a, b))));
    const result = Promise.all(inTheWay.map(({ ended }) => ended)).then(task);
    const end = () => void turns.delete(turn);
    const turn: Turn = { paths, ended: result.then(end, end) };
    turns.add(turn);
    return result;
  }
}
