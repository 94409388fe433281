/** Requests that the host hasn't answered yet, by what they are about. A control rests while its own request is out. */

interface Request {
  key: string;
  /** Takes back what the page did on the strength of it. */
  refused?: () => void;
}

const requests = new Map<string, Request>();
let sequence = 0;

/** Gives the id under which the host will answer. */
export function beginBusy(key: string): string {
  const reqId = `r${Date.now().toString(36)}-${++sequence}`;
  requests.set(reqId, { key });
  return reqId;
}

/** Another task may hold the host, of which this page knows nothing. */
export function whenRefused(reqId: string, act: () => void): void {
  const request = requests.get(reqId);
  if (request) request.refused = act;
}

export function endBusy(reqId: string, isRefused = false): void {
  const request = requests.get(reqId);
  requests.delete(reqId);
  if (isRefused) request?.refused?.();
}

export function isBusy(key: string): boolean {
  return [...requests.values()].some((request) => request.key === key);
}

export function anyBusy(): boolean {
  return requests.size > 0;
}
