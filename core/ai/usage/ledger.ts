/** What a book's AI calls took, by model, month and category: the records, and their text in the usage file. */
import { localDayKey } from "../../text/dates.ts";
import { isRecord, parseJsonRecord } from "../../text/json-record.ts";
import { fnv1a32 } from "../../text/text-hash.ts";
import type { LlmUsage } from "../chat-types.ts";
import { usageCost } from "./prices.ts";

/** In the order in which the file lists them. */
const COUNTERS = [
  "promptTokens",
  "completionTokens",
  "totalTokens",
  "cachedTokens",
  "calls",
  "webSearchCalls",
  "estimatedPromptTokens",
  "systemPromptTokens",
] as const;

export type UsageCounters = Record<(typeof COUNTERS)[number], number>;

interface SystemVariant {
  calls: number;
  systemTokens: number;
}

export interface UsageBucket extends UsageCounters {
  /** By hash of the system prompt: calls that share one share the provider's cache. */
  systemVariants?: Map<string, SystemVariant>;
}

export interface LabelBucket extends UsageBucket {
  /** Yuan, summed at the prices of each day. */
  cost: number;
}

type ModelBuckets = Map<string, UsageBucket>;

export interface UsageLedger {
  updatedAt: string;
  models: ModelBuckets;
  /** By month key. */
  months: Map<string, ModelBuckets>;
  /** By category. */
  labels: Map<string, LabelBucket>;
  /** Prompt version of the latest call. */
  promptVersion?: string;
  /** Calls by prompt version. */
  promptVersions: Map<string, number>;
}

export interface UsageOptions {
  /** The provider searched the web. */
  webSearch?: boolean;
  /** Searches that we made for this call. */
  webSearchCalls?: number;
  estimatedPromptTokens?: number;
  systemPromptTokens?: number;
  systemHash?: string;
  category?: string;
  promptVersion?: string;
}

const FILE_VERSION = 1;
/** A system prompt that changes with every chapter would otherwise add to the file for ever. */
const MAX_SYSTEM_VARIANTS = 50;

export function emptyUsageLedger(time = new Date()): UsageLedger {
  return {
    updatedAt: time.toISOString(),
    models: new Map(),
    months: new Map(),
    labels: new Map(),
    promptVersions: new Map(),
  };
}

/** Tells system prompts apart in the usage file. */
export function systemPromptHash(text: string): string {
  return fnv1a32(text).toString(16).padStart(8, "0");
}

/** The calendar month on the author's clock: "2026-03". */
export function usageMonthKey(date = new Date()): string {
  return localDayKey(date).slice(0, "2026-03".length);
}

export function sumCounters(buckets: Iterable<UsageCounters>): UsageCounters {
  const sum = emptyCounters();
  for (const bucket of buckets) for (const counter of COUNTERS) sum[counter] += bucket[counter];
  return sum;
}

export function modelsCost(models: Iterable<readonly [model: string, bucket: UsageBucket]>): number {
  let cost = 0;
  for (const [model, bucket] of models) cost += usageCost(model, bucket);
  return cost;
}

export function monthUsageCost(ledger: UsageLedger, monthKey: string): number {
  return modelsCost(ledger.months.get(monthKey) ?? []);
}

function emptyCounters(): UsageCounters {
  return Object.fromEntries(COUNTERS.map((counter) => [counter, 0])) as UsageCounters;
}

function wholeNumber(value = 0): number {
  return Math.max(0, Math.floor(value)) || 0;
}

/** With one call more of this system prompt; beyond the limit the oldest that served a single call go. */
function addVariant(variants: ReadonlyMap<string, SystemVariant>, hash: string, systemTokens: number) {
  const { calls = 0, systemTokens: earlier = 0 } = variants.get(hash) ?? {};
  const result = new Map(variants).set(hash, { calls: calls + 1, systemTokens: earlier + systemTokens });
  for (const [other, variant] of result) {
    if (result.size <= MAX_SYSTEM_VARIANTS) break;
    if (variant.calls === 1 && other !== hash) result.delete(other);
  }
  return result;
}

/** The bucket with one call more. */
function addUsageToBucket(
  bucket: UsageBucket | undefined,
  usage: LlmUsage,
  webSearchCalls = 0,
  estimatedPromptTokens = 0,
  systemPromptTokens = 0,
  systemHash = "",
): UsageBucket {
  const { promptTokens, completionTokens, totalTokens, cachedTokens } = usage;
  const call = { promptTokens, completionTokens, totalTokens, cachedTokens, calls: 1 };
  const added = { ...call, webSearchCalls, estimatedPromptTokens, systemPromptTokens };
  const variants = bucket?.systemVariants;
  const systemVariants =
    systemHash && systemPromptTokens > 0 ? addVariant(variants ?? new Map(), systemHash, systemPromptTokens) : variants;
  return { ...sumCounters(bucket ? [bucket, added] : [added]), ...(systemVariants && { systemVariants }) };
}

/** The ledger with one call more; the given one stays as it is. */
export function accumulateUsage(
  ledger: UsageLedger,
  modelId: string,
  usage: LlmUsage,
  time: Date,
  options: UsageOptions = {},
): UsageLedger {
  const model = modelId.trim();
  if (!model || Math.max(usage.totalTokens, usage.promptTokens, usage.completionTokens) <= 0) return ledger;
  const add = (bucket: UsageBucket | undefined) =>
    addUsageToBucket(
      bucket,
      usage,
      wholeNumber(options.webSearchCalls ?? Number(options.webSearch ?? false)),
      wholeNumber(options.estimatedPromptTokens),
      wholeNumber(options.systemPromptTokens),
      options.systemHash,
    );
  const addModel = (models: ModelBuckets = new Map()): ModelBuckets =>
    new Map(models).set(model, add(models.get(model)));

  const next: UsageLedger = { ...ledger, updatedAt: time.toISOString(), models: addModel(ledger.models) };
  const month = usageMonthKey(time);
  next.months = new Map(ledger.months).set(month, addModel(ledger.months.get(month)));
  const category = options.category?.trim();
  if (category) {
    const label = ledger.labels.get(category);
    const cost = (label?.cost ?? 0) + usageCost(model, usage);
    next.labels = new Map(ledger.labels).set(category, { ...add(label), cost });
  }
  const version = options.promptVersion?.trim();
  if (version) {
    next.promptVersion = version;
    next.promptVersions = new Map(ledger.promptVersions).set(version, (ledger.promptVersions.get(version) ?? 0) + 1);
  }
  return next;
}

// The file

/** The entries of a stored object that can be read, under their names. */
function readEntries<T>(value: unknown, read: (entry: unknown, name: string) => T | undefined): Map<string, T> {
  const result = new Map<string, T>();
  for (const [name, entry] of Object.entries(isRecord(value) ? value : {})) {
    const item = name === "" ? undefined : read(entry, name);
    if (item !== undefined) result.set(name, item);
  }
  return result;
}

function readBucket(value: unknown): UsageBucket | undefined {
  if (!isRecord(value)) return undefined;
  const required = COUNTERS.slice(0, COUNTERS.indexOf("calls") + 1);
  if (required.some((counter) => typeof value[counter] !== "number")) return undefined;
  const counters = COUNTERS.map((counter) => [counter, typeof value[counter] === "number" ? value[counter] : 0]);
  const bucket: UsageBucket = Object.fromEntries(counters);
  bucket.systemPromptTokens = wholeNumber(bucket.systemPromptTokens);
  const systemVariants = readEntries(value.systemVariants, (variant) => {
    const { calls, systemTokens } = isRecord(variant) ? variant : {};
    return typeof calls === "number" && typeof systemTokens === "number" ? { calls, systemTokens } : undefined;
  });
  return systemVariants.size > 0 ? { ...bucket, systemVariants } : bucket;
}

/** Never fails: what can't be read is left out. */
export function parseUsageLedger(text: string): UsageLedger {
  const file = parseJsonRecord(text);
  if (!file) return emptyUsageLedger();
  const { updatedAt, models, months, labels, promptVersion, promptVersions } = file;
  return {
    updatedAt: typeof updatedAt === "string" ? updatedAt : new Date().toISOString(),
    models: readEntries(models, readBucket),
    months: readEntries(months, (entry, month) => {
      const buckets = /^\d{4}-\d{2}$/.test(month) ? readEntries(entry, readBucket) : undefined;
      return buckets?.size ? buckets : undefined;
    }),
    labels: readEntries(labels, (entry) => {
      const bucket = readBucket(entry);
      const cost = isRecord(entry) && typeof entry.cost === "number" ? entry.cost : 0;
      return bucket && { ...bucket, cost };
    }),
    ...(typeof promptVersion === "string" && promptVersion.trim() && { promptVersion: promptVersion.trim() }),
    promptVersions: readEntries(promptVersions, (count) =>
      typeof count === "object" ? undefined : wholeNumber(Number(count)) || undefined,
    ),
  };
}

function mapToObject(_key: string, value: unknown): unknown {
  return value instanceof Map ? Object.fromEntries(value) : value;
}

export function serializeUsageLedger(ledger: UsageLedger): string {
  const { updatedAt, models, months, labels, promptVersion, promptVersions } = ledger;
  const file = { version: FILE_VERSION, updatedAt, models, months, labels, promptVersion, promptVersions };
  return `${JSON.stringify(file, mapToObject, 2)}\n`;
}
