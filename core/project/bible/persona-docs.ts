/** What describes the book to a model, whatever it is asked to do. */

import type { Premise } from "./premise.ts";

export interface PersonaDocs {
  premise: Premise;
  characters: string;
  world: string;
  synopsis?: string;
  /** The source-work archive of a fan-fiction book. */
  fandom?: string;
  /** The style sample; empty for tasks that write no prose. */
  style: string;
  /** Read in place of the premise's genre while there is no premise yet. An empty text counts too. */
  genreHint?: string;
}
