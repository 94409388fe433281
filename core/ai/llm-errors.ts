/** What can go wrong with a model request, told so that a caller knows what to do and the author what to change. */
import { failureText } from "../text/failure-text.ts";
import { isRecord, parseJsonRecord } from "../text/json-record.ts";
import { collapseBlanks } from "../text/one-line.ts";
import { cutToLength } from "../text/word-count.ts";
import type { StreamResult } from "./chat-types.ts";

export type LlmErrorKind = "auth" | "rate_limit" | "network" | "server" | "bad_request" | "aborted";

/** The one failure that AI calls raise. Its message is a complete sentence for the author. */
export class LlmError extends Error {
  override readonly name = "LlmError";
  readonly kind: LlmErrorKind;
  /** The HTTP status, when the failure came with a response. */
  readonly status: number | undefined;

  constructor(message: string, kind: LlmErrorKind, status?: number) {
    super(message);
    this.kind = kind;
    this.status = status;
  }
}

const NO_CREDIT = 402;

/** Longest server message that is shown, in characters. */
const SERVER_MESSAGE_MAX = 300;

/** What the author can do about a failure, appended to its message. */
const LLM_ERROR_HINTS: Readonly<Record<Exclude<LlmErrorKind, "aborted">, string>> = {
  auth: "，请到设置页检查 API Key",
  rate_limit: "，请求太频繁或额度不足，请稍后再试",
  network: "，请检查网络连接后重试",
  server: "，服务端暂时不可用，请稍后重试",
  bad_request: "，请检查设置页的 baseUrl 与模型名",
};

/** In the server's words: then neither waiting nor other settings help. */
const REFUSED_CONTENT_RE =
  /content.?filter|content exists risk|inspection|inappropriate|(?<!case.)sensitive|不合规|违规|敏感/i;

export function cancelledError(): LlmError {
  return new LlmError("已取消", "aborted");
}

/** Reasons that a reply ended for, and that lie with the provider's machines. */
const SERVER_TROUBLE_REASONS = ["insufficient_system_resource", "network_error"];

/** Of a reply without any text that counts. Where nothing came at all, the reason that it ended for tells why. */
export function emptyReplyError({ text, finishReason = "stop" }: StreamResult): LlmError {
  const message = "模型没有返回任何内容";
  if (text.trim() || finishReason === "stop") return new LlmError(message, "bad_request");
  const cause = finishReason === "length" ? "输出额度全用在思考上" : finishReason;
  const kind = SERVER_TROUBLE_REASONS.includes(finishReason) ? "server" : "bad_request";
  return new LlmError(`${message}（${cause}）`, kind);
}

/** Of an answer that no model gave, such as the web page of an address that is not the service's, or a proxy's refusal. */
export function foreignAnswerError(body: string): LlmError {
  const what = "服务端返回的不是模型的回复";
  const answer = parseJsonRecord(body);
  if (!answer) return new LlmError(what, "bad_request");
  const code = Number(answer.code);
  const kind = code >= 400 && code < 600 ? errorKindForStatus(code) : "bad_request";
  return new LlmError(`${what}。 服务端信息：${extractServerMessage(body)}`, kind);
}

/** An `LlmError` unchanged; anything else counts as a failure of the network. */
export function toLlmError(error: unknown): LlmError {
  return error instanceof LlmError ? error : new LlmError(failureText(error, "请求没有完成"), "network");
}

/** The text for the author of any failure of an AI task. */
export function formatLlmError(error: unknown): string {
  if (!(error instanceof LlmError) || error.kind === "aborted") return failureText(error, "未知错误");
  // The hint goes on with a comma, so the sentence must not have ended, nor have given the same advice.
  const message = error.message.replace(/。$/, "").replace(/，请(?:检查密钥设置|稍后重试)(?=。 服务端信息：|$)/, "");
  // Without credit the key is still in order.
  if (error.status === NO_CREDIT) return message.includes("充值") ? message : `${message}，账户余额不足，请充值后重试`;
  if (REFUSED_CONTENT_RE.test(message)) return `${message}，内容没有通过供应商的审核，请换个写法或换个模型再试`;
  return message + LLM_ERROR_HINTS[error.kind];
}

export function errorKindForStatus(status: number): LlmErrorKind {
  if (status === 401 || status === NO_CREDIT || status === 403) return "auth";
  if (status === 429) return "rate_limit";
  if (status === 408) return "network";
  return status >= 500 ? "server" : "bad_request";
}

/** What the codes of providers say, the first that fits; where there is no HTTP status, they are all there is. */
const KINDS_OF_CODES: readonly (readonly [LlmErrorKind, RegExp])[] = [
  ["rate_limit", /rate.?limit|too.?many|throttl|quota|overload/i],
  ["auth", /api.?key|auth|permission|forbidden|denied|balance|arrear|overdue|billing/i],
  ["bad_request", /invalid|not.?found|unsupported|context.?length|too.?long|parameter|bad.?request/i],
];

/** Of an error that came inside an answer: its code or its type decides. One that says nothing is the server's. */
export function errorKindForBody(body: string): LlmErrorKind {
  const { error } = parseJsonRecord(body) ?? {};
  const { code, status, type } = isRecord(error) ? error : { code: undefined, status: undefined, type: undefined };
  for (const value of [code, status, type]) {
    if (/^[45]\d\d$/.test(String(value))) return errorKindForStatus(Number(value));
    const known = KINDS_OF_CODES.find(([, pattern]) => typeof value === "string" && pattern.test(value));
    if (known) return known[0];
  }
  return "server";
}

/** The server's own words from the body of an error response: a known field of its JSON, or else the whole text. */
export function extractServerMessage(body: string): string {
  const trimmed = body.trim();
  const candidates = messageFields(trimmed);
  const message = candidates.find((value): value is string => typeof value === "string" && value.trim() !== "");
  return cutToLength(message?.trim() ?? collapseBlanks(trimmed), SERVER_MESSAGE_MAX);
}

function messageFields(body: string): unknown[] {
  const { error, message } = parseJsonRecord(body) ?? {};
  return [isRecord(error) ? error.message : undefined, message, error];
}

export function describeHttpError(status: number, body: string): string {
  const server = extractServerMessage(body);
  return httpErrorText(status) + (server && ` 服务端信息：${server}`);
}

function httpErrorText(status: number): string {
  switch (errorKindForStatus(status)) {
    case "auth":
      return status === NO_CREDIT
        ? "账户余额不足（402），请充值后重试。"
        : `API Key 无效或无权限（${status}），请检查密钥设置。`;
    case "rate_limit":
      return "请求过于频繁，已被限流（429）。";
    case "network":
      return "网关等待超时（408），上游响应过慢，请稍后重试。";
    case "server":
      return `供应商服务端错误（${status}）。`;
    default:
      return `请求被拒绝（${status}）。`;
  }
}
