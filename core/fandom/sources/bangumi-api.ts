/** Requests to the Bangumi database, by whichever of its addresses answers: the official one is not always within reach. */
import { BANGUMI_API, bangumiRequest } from "../../ai/settings/lookup-sources.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { trimEndOf } from "../../text/trim-end.ts";
import { failedRecently, writeFandomSourceRecord } from "./source-record.ts";
import { askSource, noteFailure, REQUEST_TIMEOUT_MS, SourceRefusal, type SourceVisit } from "./source-visit.ts";

export interface BangumiVisit extends SourceVisit {
  /** "" without one. */
  mirror: string;
  /** The address that answered last. */
  current?: string | undefined;
}

export function bangumiMirror(ctx: SourceVisit["ctx"]): string {
  const mirror = trimEndOf(getSettings(ctx).bangumiMirror.trim(), "/");
  return mirror === BANGUMI_API ? "" : mirror;
}

/** The addresses that may be asked now. */
export function bangumiBases({ mirror, failed }: Pick<BangumiVisit, "mirror" | "failed">): string[] {
  return [BANGUMI_API, mirror].filter((base) => base && !failedRecently(failed, base));
}

/** The answer as parsed JSON. Only the first address that works is asked again; until there is one, all are asked at once. */
export async function bangumiGet(
  visit: BangumiVisit,
  path: string,
  { timeoutMs = REQUEST_TIMEOUT_MS, recordFailures = true } = {},
): Promise<unknown> {
  const ask = async (base: string) => {
    try {
      return { base, answer: await askSource(visit, bangumiRequest(base, path), { timeoutMs, refusals: [404] }) };
    } catch (error) {
      if (recordFailures && !(error instanceof SourceRefusal)) await noteFailure(visit, base);
      throw error;
    }
  };
  if (visit.current !== undefined) {
    try {
      return (await ask(visit.current)).answer;
    } catch (error) {
      if (error instanceof SourceRefusal || visit.signal.aborted) throw error;
      visit.current = undefined;
    }
  }
  const bases = bangumiBases(visit);
  if (bases.length === 0) throw new Error("Bangumi 基址都在失败冷却期内");
  const { base, answer } = await Promise.any(bases.map(ask)).catch((failure: AggregateError) => {
    const refusal = failure.errors.find((error) => error instanceof SourceRefusal);
    throw refusal ?? new Error("Bangumi 官方与镜像都不可用");
  });
  visit.current = base;
  await writeFandomSourceRecord(visit.ctx, { bangumi: base });
  return answer;
}
