import { createServer } from "node:http";
import { type AddressInfo, connect } from "node:net";
import { type Browser, firefox } from "playwright-core";

export const inFirefox = process.env.BROWSER === "firefox";

/** Starts a Firefox in which every name leads to one port here. It takes no rules for that, but a proxy. */
export async function launchFirefox(executablePath: string, port: number): Promise<Browser> {
  const proxy = createServer().on("connect", (_request, visitor, head) => {
    const world = connect(port, "127.0.0.1", () => {
      visitor.write("HTTP/1.1 200 Connection established\r\n\r\n");
      world.write(head);
      world.pipe(visitor).pipe(world);
    });
    world.on("error", () => visitor.destroy()).on("close", () => visitor.destroy());
    visitor.on("error", () => world.destroy()).on("close", () => world.destroy());
  });
  await new Promise<void>((resolve) => proxy.listen(0, "127.0.0.1", resolve));
  const { port: proxyPort } = proxy.address() as AddressInfo;
  const browser = await firefox.launch({
    channel: "moz-firefox",
    executablePath,
    firefoxUserPrefs: {
      "network.proxy.type": 1,
      "network.proxy.ssl": "127.0.0.1",
      "network.proxy.ssl_port": proxyPort,
      "dom.events.testing.asyncClipboard": true, // pages may read the clipboard unasked
    },
  });
  leaveColoursAlone(browser);
  return browser.on("disconnected", () => proxy.close());
}

interface Session {
  send(command: string, parameters: unknown): Promise<unknown>;
}

/** Playwright tells each page its colour scheme, and fails, since Firefox has no such command: all pages are light. */
function leaveColoursAlone(browser: Browser): void {
  type Insides = { _connection: { toImpl(browser: Browser): { _browserSession: Session } } };
  const session = (browser as unknown as Insides)._connection.toImpl(browser)._browserSession;
  const ofAllPages: Session = Object.getPrototypeOf(session);
  const { send } = ofAllPages;
  ofAllPages.send = function (command, parameters) {
    if (command === "emulation.setMediaFeaturesOverride") return Promise.resolve({});
    return send.call(this, command, parameters);
  };
}

/**
 * Runs in each page. Playwright's `fill` sets the value of a field in Firefox behind React's back: the text goes in as
 * if typed instead.
 */
export function fillAsTyped(): void {
  const insertText = (text: string) => void document.execCommand("insertText", false, text);
  Object.defineProperty(globalThis, "__pw_bidiInsertText", { get: () => insertText, set: () => {} });
}

/** What a script has thrown. Firefox also calls it an error of the page when a picture or a connection fails. */
export function hasStack({ stack }: Error): boolean {
  return stack !== undefined && /\n +at /.test(stack);
}
