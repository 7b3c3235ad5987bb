import { EventEmitter } from "node:events";
import type { BrowserPipe } from "./browser-pipe";
import { type ChannelRegistry, PageConnection } from "./channels";
import { BROWSER_ORIGIN, toBrowserUrl } from "./origin";
import type { AppWindow, AppWindowEvents, Rectangle, WindowOptions } from "./ports";

export interface BrowserWindowParts {
  readonly browser: BrowserPipe;
  readonly registry: ChannelRegistry;
  readonly cookie: { readonly name: string; readonly value: string };
  readonly injectedScript: string;
  readonly openEntry: (url: string) => void;
}

let lastId = 0;

/** The application's window: one page of a browser that runs for it alone. */
export class BrowserWindow implements AppWindow {
  readonly contents: PageConnection;
  private readonly events = new EventEmitter();
  private closeRequest: () => Promise<boolean> = async () => true;
  private loaded = false;

  private constructor(
    private readonly parts: BrowserWindowParts,
    private readonly targetId: string,
    private readonly sessionId: string,
  ) {
    this.contents = new PageConnection(++lastId, parts.registry);
  }

  static async open(parts: BrowserWindowParts, _options: WindowOptions): Promise<BrowserWindow> {
    const { browser } = parts;
    await browser.send("Target.setDiscoverTargets", { discover: true });
    const targetId = await firstPage(browser);
    const { sessionId } = await browser.send("Target.attachToTarget", { targetId, flatten: true });
    const window = new BrowserWindow(parts, targetId, sessionId);
    await window.prepare();
    return window;
  }

  private async prepare(): Promise<void> {
    const { browser, cookie, injectedScript } = this.parts;
    browser.on("Target.targetDestroyed", ({ targetId }) => {
      if (targetId === this.targetId) this.end();
    });
    browser.exited.then(() => this.end());
    this.onPage("Page.loadEventFired", () => {
      if (this.loaded) return;
      this.loaded = true;
      this.events.emit("readyToShow");
    });
    this.onPage("Page.frameNavigated", ({ frame }) => {
      if (frame.parentId) return;
      if (frame.unreachableUrl) this.events.emit("loadFailed");
      this.events.emit("navigated");
    });
    this.onPage("Inspector.targetCrashed", () => {
      this.events.emit("processGone");
      this.page("Page.reload").catch(() => {});
    });
    await Promise.all([
      this.page("Page.enable"),
      this.page("Inspector.enable"),
      browser.send("Storage.setCookies", {
        cookies: [{ ...cookie, url: `${BROWSER_ORIGIN}/`, httpOnly: true, sameSite: "Strict" }],
      }),
      this.page("Page.addScriptToEvaluateOnNewDocument", { source: injectedScript }),
    ]);
  }

  async load(url: string): Promise<void> {
    if (!this.loaded) this.parts.openEntry(toBrowserUrl(url));
    else await this.page("Page.navigate", { url: toBrowserUrl(url) });
  }

  async show(): Promise<void> {
    await this.page("Page.bringToFront");
  }

  async bounds(): Promise<Rectangle | null> {
    const { bounds } = await this.parts.browser.send("Browser.getWindowForTarget", { targetId: this.targetId });
    return { x: bounds.left, y: bounds.top, width: bounds.width, height: bounds.height };
  }

  onCloseRequest(handler: () => Promise<boolean>): void {
    this.closeRequest = handler;
  }

  on<Name extends keyof AppWindowEvents>(event: Name, listener: AppWindowEvents[Name]): () => void {
    this.events.on(event, listener);
    return () => this.events.off(event, listener);
  }

  async requestClose(): Promise<void> {
    if (await this.closeRequest()) await this.close();
  }

  async close(): Promise<void> {
    await this.parts.browser.send("Browser.close").catch(() => {});
    await this.parts.browser.exited;
  }

  private end(): void {
    if (this.contents.isDestroyed()) return;
    this.contents.destroy();
    this.events.emit("closed");
  }

  // biome-ignore lint/suspicious/noExplicitAny: the protocol's answers are typed where they are read.
  private page(method: string, params: Record<string, unknown> = {}): Promise<any> {
    return this.parts.browser.send(method, params, this.sessionId);
  }

  // biome-ignore lint/suspicious/noExplicitAny: as above
  private onPage(event: string, listener: (params: any) => void): void {
    this.parts.browser.on(event, (params, sessionId) => {
      if (sessionId === this.sessionId) listener(params);
    });
  }
}

async function firstPage(browser: BrowserPipe): Promise<string> {
  return new Promise((resolve, reject) => {
    const off = browser.on("Target.targetCreated", ({ targetInfo }) => {
      if (targetInfo.type === "page") done(targetInfo.targetId);
    });
    const done = (targetId: string) => {
      off();
      resolve(targetId);
    };
    browser
      .send("Target.getTargets")
      .then(({ targetInfos }: { targetInfos: { type: string; targetId: string }[] }) => {
        const page = targetInfos.find((info) => info.type === "page");
        if (page) done(page.targetId);
      })
      .catch(reject);
    browser.exited.then(() => reject(new Error("The browser ended before its window was there.")));
  });
}
