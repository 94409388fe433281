/** Draws a whole number below the given one. */
export type Random = (below: number) => number;

/** Small and the same everywhere, so that a failing sequence can be run again. */
export function randomFrom(seed: number): Random {
  let state = seed;
  return (below) => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}
