/** Requests that the host hasn't answered yet, by what they are about. A control rests while its own request is out. */

interface Request {
  key: string;
  done?: (isRefused: boolean) => void;
}

const requests = new Map<string, Request>();
let sequence = 0;

/** Gives the id under which the host will answer. */
export function beginBusy(key: string): string {
  const reqId = `r${Date.now().toString(36)}-${++sequence}`;
  requests.set(reqId, { key });
  return reqId;
}

/** `isRefused`: another task held the host, of which this page knew nothing. */
export function whenDone(reqId: string, act: (isRefused: boolean) => void): void {
  const request = requests.get(reqId);
  if (request) request.done = act;
}

export function endBusy(reqId: string, isRefused = false): void {
  const request = requests.get(reqId);
  requests.delete(reqId);
  request?.done?.(isRefused);
}

export function isBusy(key: string): boolean {
  return [...requests.values()].some((request) => request.key === key);
}

export function anyBusy(): boolean {
  return requests.size > 0;
}
