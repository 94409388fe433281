/**
 * Shows what an operation leaves behind when the store fails it: runs it from a fresh copy again and again, failing the
 * first store call, then the second, then the third, until a run passes untouched. Each outcome goes to a check.
 */
import { MemoryFileStore, type MemoryFileStoreOptions, type StoreCall } from "./memory-file-store.ts";

interface FaultOutcome<Result> {
  /** The call that failed; absent in the last run, which nothing disturbed. */
  fault: (StoreCall & { kind: FaultKind }) | undefined;
  /** The store afterwards, working again. */
  store: MemoryFileStore;
  result: { ok: true; value: Result } | { ok: false; error: unknown };
}

/**
 * "once": one call fails, the next ones work. "a while": so do the calls after it, as with a file held open or a permission
 * withdrawn. "onwards": every call from there on fails, as when the program dies.
 */
type FaultKind = "once" | "a while" | "onwards";

const FAILING_CALLS: Record<FaultKind, number> = { once: 1, "a while": 3, onwards: Number.POSITIVE_INFINITY };

interface FaultLoopOptions extends MemoryFileStoreOptions {
  /** What the failing calls throw. */
  error?: () => Error;
  kinds?: readonly FaultKind[];
}

const MAX_CALLS = 10_000;

export async function runWithFaults<Result>(
  files: Readonly<Record<string, string>>,
  operation: (store: MemoryFileStore) => Promise<Result>,
  check: (outcome: FaultOutcome<Result>) => void | Promise<void>,
  options: FaultLoopOptions = {},
): Promise<void> {
  const { error = () => new Error("存储故障（测试）"), kinds = ["once", "onwards"], ...storeOptions } = options;
  for (let failing = 1; failing <= MAX_CALLS; failing++) {
    for (const kind of kinds) {
      const store = new MemoryFileStore(files, storeOptions);
      let fault: FaultOutcome<Result>["fault"];
      store.beforeCall = (call) => {
        if (call.number < failing || call.number >= failing + FAILING_CALLS[kind]) return;
        fault ??= { ...call, kind };
        throw error();
      };
      const result = await operation(store).then(
        (value) => ({ ok: true as const, value }),
        (reason: unknown) => ({ ok: false as const, error: reason }),
      );
      store.beforeCall = undefined;
      try {
        await check({ fault, store, result });
      } catch (failure) {
        const where = fault ? `${kind}: call ${fault.number}, ${fault.operation} ${fault.path}` : "undisturbed run";
        throw new Error(`${where}: ${failure instanceof Error ? failure.message : failure}`, { cause: failure });
      }
      if (!fault) return;
    }
  }
  throw new Error(`Still not done after ${MAX_CALLS} failing calls: the operation retries without end.`);
}
