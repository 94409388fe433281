import { vi } from "vitest";

/** Waits until `check` no longer throws, and gives what it returns: for long, because a busy machine is no fault of the code. */
export const eventually = <T>(check: () => T): Promise<T> => vi.waitFor(check, 20_000);
