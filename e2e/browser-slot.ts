import { execFileSync } from "node:child_process";
import { fileURLToPath } from "node:url";
import { type Browser, type BrowserContext, chromium, type Page } from "playwright-core";
import * as services from "../src/device/built-in-services";
import { type Door, openDoor } from "../world/doors";
import { addSample } from "../world/sample/sample";
import { StaticSite } from "../world/static-site";
import { World } from "../world/world";
import { fillAsTyped, hasStack, inFirefox, launchFirefox } from "./firefox";
import { patience, type VisitorOptions } from "./journey";

const at = (path: string) => fileURLToPath(new URL(path, import.meta.url));
export const builtClient = at("../dist");

function findBrowser(): string {
  if (!inFirefox && process.env.CHROMIUM) return process.env.CHROMIUM;
  const names = inFirefox ? ["firefox-esr", "firefox"] : ["chromium", "chromium-browser", "google-chrome"];
  for (const name of names) {
    try {
      return execFileSync("which", [name], { encoding: "utf8" }).trim();
    } catch {}
  }
  if (inFirefox) throw new Error("No Firefox found: install it.");
  throw new Error("No Chromium found: install it, or name its path in CHROMIUM.");
}

/**
 * With each new window the browser loads some 400 files for the suggestions of its own address bar, which costs more
 * than many a page that is tested. The rest is what Playwright turns off: this list takes the place of that one.
 */
const UNUSED_FEATURES = [
  "WebUIOmniboxPopup",
  "WebUIOmniboxAimPopup",
  "WebUIOmniboxFullPopup",
  "AimEnabled",
  "AvoidCorsURLLoaderRestartOnRedirect",
  "AvoidUnnecessaryBeforeUnloadCheckSync",
  "DestroyProfileOnBrowserClose",
  "HttpsFirstBalancedModeAutoEnable",
  "HttpsUpgrades",
  "LensOverlay",
  "MediaRouter",
  "NetworkTimeServiceQuerying",
  "OptimizationHints",
  "PaintHolding",
  "PreconnectToSearch",
  "SuppressFullscreenFromUnfocusedView",
  "TcpPortRandomizationWin",
  "ThirdPartyStoragePartitioning",
];

let worlds = 0;
const newWorldFolder = () => at(`../.cache/worlds/${process.pid}-${++worlds}`);

/**
 * Gives each built-in host an address of its own, as outside: browsers open WebSockets to one address one after
 * another. Gives the browser's rules for it.
 */
async function addressRules(door: Door): Promise<string[]> {
  const world = new World(services, door, newWorldFolder());
  world.close();
  const rules = [...world.hosts.keys()].map(async (name, i) => {
    const address = `127.0.1.${i + 1}`;
    return (await door.openAt(address)) ? `MAP ${name} ${address}:${door.port}` : [];
  });
  return (await Promise.all(rules)).flat();
}

async function launchChromium(door: Door): Promise<Browser> {
  return chromium.launch({
    executablePath: findBrowser(),
    args: [
      `--host-resolver-rules=${[...(await addressRules(door)), `MAP * 127.0.0.1:${door.port}`, "EXCLUDE localhost"]}`,
      "--ignore-certificate-errors",
      `--disable-features=${UNUSED_FEATURES}`,
    ],
  });
}

/** A browser in which every name leads to one port here, and the world that answers on that port for now. */
export class BrowserSlot {
  private contexts: { context: BrowserContext; log: string[] }[] = [];
  /** Errors that no code of the page caught. */
  readonly uncaught: string[] = [];

  private constructor(
    private readonly browser: Browser,
    private readonly door: Door,
    private readonly stage: { world?: World },
  ) {}

  static async open(): Promise<BrowserSlot> {
    const stage: { world?: World } = {};
    const door = await openDoor("tls", (name) => stage.world?.hosts.get(name));
    const browser = inFirefox ? await launchFirefox(findBrowser(), door.port) : await launchChromium(door);
    return new BrowserSlot(browser, door, stage);
  }

  /** Puts a new world behind the browser, with the sample's people and repositories and the built client in it. */
  async enter(): Promise<World> {
    const world = new World(services, this.door, newWorldFolder());
    world.add(services.PRODUCT_WEB_URL, new StaticSite(builtClient));
    await addSample(world);
    this.stage.world = world;
    this.door.strangers.clear();
    this.uncaught.length = 0;
    return world;
  }

  async visitor({ extension, phone = false, dark = false }: VisitorOptions = {}): Promise<Page> {
    const context = await this.browser.newContext({
      baseURL: services.PRODUCT_WEB_URL,
      ignoreHTTPSErrors: true,
      viewport: phone ? { width: 390, height: 844 } : { width: 1280, height: 800 },
      hasTouch: phone,
      colorScheme: dark ? "dark" : "light",
      ...(!inFirefox && { isMobile: phone, permissions: ["clipboard-read", "clipboard-write"] }),
    });
    context.setDefaultTimeout(patience);
    const log: string[] = [];
    context.on("console", (message) => log.push(`${message.type()}: ${message.text()}`));
    context.on("weberror", (error) => {
      log.push(`uncaught: ${error.error().stack ?? error.error()}`);
      if (!inFirefox || hasStack(error.error())) this.uncaught.push(String(error.error()));
    });
    context.on("requestfailed", (request) =>
      log.push(`failed: ${request.method()} ${request.url()} ${request.failure()?.errorText}`),
    );
    // tsx puts calls of it into functions, also into those that run in the page.
    await context.addInitScript("globalThis.__name = (named) => named");
    if (inFirefox) await context.addInitScript(fillAsTyped);
    await extension?.install(context);
    this.contexts.push({ context, log });
    return context.newPage();
  }

  /** Closes what the journey opened; before that, hands each page and its log to `inspect`. */
  async leave(inspect?: (page: Page, log: string[]) => Promise<void>): Promise<void> {
    const contexts = this.contexts;
    this.contexts = [];
    for (const { context, log } of contexts) {
      for (const page of inspect ? context.pages() : []) await inspect?.(page, log);
      await context.close();
    }
    this.stage.world?.close();
    this.stage.world = undefined;
  }

  /** Names that the pages asked for and that the world does not play; the browser's own calls home aside. */
  get strangers(): string[] {
    return [...this.door.strangers].filter(
      (name) => !/\.(google(apis)?|mozilla|firefox)\.(com|org|net)$/.test(name),
    );
  }

  async close(): Promise<void> {
    await this.browser.close();
    await this.door.close();
  }
}
