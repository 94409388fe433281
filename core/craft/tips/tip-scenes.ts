/** The kinds of task that craft tips go into. Imports nothing: the studio's page shows a switch for each. */

export const TIP_INJECTION_SCENES = ["write", "review", "outline", "beats", "premise"] as const;

export type TipScene = (typeof TIP_INJECTION_SCENES)[number];

export function isCraftTipScene(value: unknown): value is TipScene {
  return TIP_INJECTION_SCENES.some((scene) => scene === value);
}
