/**
 * Lets the page draw and answer in the middle of long work. The browser's own way to yield goes on before anything else that
 * waits, such as what the author has just tapped in a panel; a timer waits longer each time. A message takes its turn.
 */
export function yieldToPage(): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });
}
