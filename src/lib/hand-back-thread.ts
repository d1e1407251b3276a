/**
 * Lets the page draw and answer its user before a long piece of work goes on. A timer would do the same, but
 * browsers stretch nested timers to 4 ms, and to a second in tabs that nobody looks at.
 */
export function handBackThread(): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });
}
