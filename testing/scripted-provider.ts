/**
 * A chat-completions service on this machine that answers from a script: whole replies, streams cut at chosen bytes,
 * refusals, slow headers, connections that die. It speaks real HTTP, so a client under test is the whole client.
 */
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";

interface ScriptedUsage {
  prompt: number;
  completion: number;
  cached?: number;
}

interface Timing {
  /** Waits this long before the response headers. */
  headersAfterMs?: number;
}

/** A streamed reply. Without further wishes it is well formed and complete. */
interface StreamedReply extends Timing {
  text: string;
  /** "stop" unless given; null leaves it out. */
  finishReason?: string | null;
  usage?: ScriptedUsage;
  /** The body in place of the one made from the fields above. */
  raw?: string;
  /** Byte offsets at which the body is cut into separate writes. */
  cuts?: readonly number[];
  /** Waits this long between two writes. */
  pauseMs?: number;
  /** After the last write: end the response ("end", the default), break the connection, or keep it open in silence. */
  ending?: "end" | "break" | "silence";
}

/** A refusal. */
interface ErrorReply extends Timing {
  status: number;
  body?: string | object;
}

export type ScriptedReply = string | StreamedReply | ErrorReply;

/** What a client sent. */
export interface RecordedRequest {
  method: string;
  path: string;
  headers: IncomingMessage["headers"];
  /** The parsed JSON body of a chat request. */
  // biome-ignore lint/suspicious/noExplicitAny: tests read whatever field they check.
  body: any;
  /** The client gave the reply up before it was complete. */
  abandoned: boolean;
}

type Script = readonly ScriptedReply[] | ((request: RecordedRequest, index: number) => ScriptedReply);

export interface ScriptedProvider {
  baseUrl: string;
  /** Every chat request so far. */
  requests: RecordedRequest[];
  /** Every key check so far. */
  keyChecks: RecordedRequest[];
  /** Every query to the search service so far. */
  searches: RecordedRequest[];
  /** Answers the search service: a list of hits, or a refusal. Nothing is found at first. */
  search(request: RecordedRequest): readonly unknown[] | ErrorReply;
  /** Status with which key checks are answered; 200 at first. */
  keyStatus: number;
  /** Replaces what is left of the script. */
  answer(script: Script): void;
  dispose(): Promise<void>;
}

const CORS = {
  "access-control-allow-origin": "*",
  "access-control-allow-headers": "*, authorization",
  "access-control-allow-methods": "GET, POST",
};

/** A text as the events in which a model writes it, a few characters at a time. */
function eventStream(reply: StreamedReply): string {
  const characters = [...reply.text];
  const events: unknown[] = [
    { choices: [{ index: 0, delta: { role: "assistant", content: "" }, finish_reason: null }] },
  ];
  for (let start = 0; start < characters.length; start += 8) {
    const content = characters.slice(start, start + 8).join("");
    events.push({ choices: [{ index: 0, delta: { content }, finish_reason: null }] });
  }
  const { finishReason = "stop", usage } = reply;
  if (finishReason !== null) events.push({ choices: [{ index: 0, delta: {}, finish_reason: finishReason }] });
  if (usage) {
    const counts = {
      prompt_tokens: usage.prompt,
      completion_tokens: usage.completion,
      total_tokens: usage.prompt + usage.completion,
      prompt_tokens_details: { cached_tokens: usage.cached ?? 0 },
    };
    events.push({ choices: [], usage: counts });
  }
  const lines = events.map((event) => `data: ${JSON.stringify(event)}\n\n`);
  // A stream that stops without its reason has been cut off: the end frame is missing too.
  return lines.join("") + (finishReason === null ? "" : "data: [DONE]\n\n");
}

function splitAt(bytes: Buffer, cuts: readonly number[]): Buffer[] {
  const offsets = [0, ...cuts, bytes.length];
  return offsets.slice(1).map((end, i) => bytes.subarray(offsets[i], end));
}

async function send(response: ServerResponse, scripted: ScriptedReply): Promise<void> {
  const reply = typeof scripted === "string" ? { text: scripted } : scripted;
  if (reply.headersAfterMs) await sleep(reply.headersAfterMs, undefined, { ref: false });
  if ("status" in reply) {
    const body = typeof reply.body === "object" ? JSON.stringify(reply.body) : reply.body;
    response.writeHead(reply.status, CORS).end(body);
    return;
  }
  response.writeHead(200, { ...CORS, "content-type": "text/event-stream; charset=utf-8" });
  const writes = splitAt(Buffer.from(reply.raw ?? eventStream(reply)), reply.cuts ?? []);
  for (const bytes of writes) {
    if (response.destroyed) return;
    response.write(bytes);
    // Even without a pause the writes must leave one by one, or the client sees them joined.
    if (writes.length > 1 || reply.ending === "break") await sleep(reply.pauseMs ?? 1);
  }
  if (reply.ending === "break") response.destroy();
  else if (reply.ending !== "silence") response.end();
}

/** Starts the service on a free port. A request beyond the end of the script is refused as a client's fault. */
export async function startScriptedProvider(script: Script = []): Promise<ScriptedProvider> {
  let current = script;
  let answered = 0;
  const nextReply = (request: RecordedRequest): ScriptedReply => {
    const index = answered++;
    const reply = typeof current === "function" ? current(request, index) : current[index];
    return reply ?? { status: 400, body: `the script has no reply number ${index + 1}` };
  };

  const server = createServer(async (incoming, response) => {
    if (incoming.method === "OPTIONS") {
      response.writeHead(204, CORS).end();
      return;
    }
    const body = await text(incoming).catch(() => undefined);
    // The client left before it had said everything.
    if (body === undefined) return;
    const request: RecordedRequest = {
      method: incoming.method ?? "",
      path: incoming.url ?? "",
      headers: incoming.headers,
      body: body && JSON.parse(body),
      abandoned: false,
    };
    response.on("close", () => {
      request.abandoned = !response.writableFinished;
    });
    if (request.method === "GET" && request.path.endsWith("/models")) {
      provider.keyChecks.push(request);
      response.writeHead(provider.keyStatus, CORS).end(JSON.stringify({ data: [] }));
    } else if (request.method === "POST" && request.path.endsWith("/chat/completions")) {
      provider.requests.push(request);
      await send(response, nextReply(request));
    } else if (request.method === "POST" && request.path.endsWith("/v1/tools/search")) {
      provider.searches.push(request);
      const found = provider.search(request);
      if ("status" in found) await send(response, found);
      else response.writeHead(200, CORS).end(JSON.stringify({ results: found }));
    } else {
      response.writeHead(404, CORS).end();
    }
  });
  server.listen(0, "127.0.0.1");
  await once(server, "listening");

  const provider: ScriptedProvider = {
    baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    requests: [],
    keyChecks: [],
    searches: [],
    search: () => [],
    keyStatus: 200,
    answer(next) {
      current = next;
      answered = 0;
    },
    async dispose() {
      const closed = once(server, "close");
      server.close();
      server.closeAllConnections();
      await closed;
    },
  };
  return provider;
}
