/** Shows the author one version after another until he takes one or turns it down. */
import type { DiffChoice } from "../../../src/platform/interaction.ts";

export type Decision<Version, Choice> = { version: Version; choice: Exclude<Choice, "regenerate"> };

/**
 * `create` answers nothing when no version came about, and has told the author why. When that happens to a further
 * version, the last one is shown again: the open comparison waits for something, and the version is paid for.
 */
export async function offerVersions<Version, Choice = DiffChoice>(
  create: () => Promise<Version | undefined>,
  /** `isFurther` when the author has asked for another one: he sees something, whatever it says. */
  offer: (version: Version, isFurther: boolean) => Promise<Choice>,
): Promise<Decision<Version, Choice> | undefined> {
  let version = await create();
  for (let isFurther = false; version !== undefined; isFurther = true) {
    const choice = await offer(version, isFurther);
    if (choice !== "regenerate") return { version, choice: choice as Exclude<Choice, "regenerate"> };
    version = (await create()) ?? version;
  }
  return undefined;
}
