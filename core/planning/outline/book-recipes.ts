/** The plot engine's recipes for a book, with what its readers said taken into account. */
import type { Project } from "../../../src/platform/book/project.ts";
import type { PlotWeights } from "../../craft/plot/plot-types.ts";
import { MAX_RECIPES, planVolumeRecipes, type VolumeRecipe } from "../../craft/plot/volume-recipes.ts";
import { loadReaderFeedback } from "../plot-engine/reader-feedback-file.ts";

export async function feedbackWeights(project: Project): Promise<PlotWeights> {
  return (await loadReaderFeedback(project)).weights;
}

/**
 * The recipe of one volume, counted from 1. A book of more volumes than there are recipes has none for its later ones: the
 * last two of the list are a showdown and an ending, which are not due yet.
 */
export function volumeRecipe(
  volumeNo: number,
  totalVolumes: number,
  genre: string,
  weights: PlotWeights,
): VolumeRecipe | undefined {
  if (totalVolumes > MAX_RECIPES && volumeNo > MAX_RECIPES - 2) return undefined;
  return planVolumeRecipes({ totalVolumes, genre, weights })[volumeNo - 1];
}
