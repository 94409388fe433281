/** Requests that the host hasn't answered yet, by what they are about. A control rests while its own request is out. */

const requests = new Map<string, string>();
let sequence = 0;

/** Gives the id under which the host will answer. */
export function beginBusy(key: string): string {
  const reqId = `r${Date.now().toString(36)}-${++sequence}`;
  requests.set(reqId, key);
  return reqId;
}

export function endBusy(reqId: string): void {
  requests.delete(reqId);
}

export function isBusy(key: string): boolean {
  return [...requests.values()].includes(key);
}

export function anyBusy(): boolean {
  return requests.size > 0;
}
