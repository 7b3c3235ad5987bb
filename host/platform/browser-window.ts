import { EventEmitter } from "node:events";
import type { WebSocket } from "ws";
import type { BrowserPipe } from "./browser-pipe";
import { type ByteStore, type ChannelRegistry, PageConnection } from "./channels";
import { limitPages } from "./frame-limits";
import { LeaveGuard } from "./leave-guard";
import { BROWSER_ORIGIN, isAppPage, toAppUrl, toBrowserUrl } from "./origin";
import { PageSession } from "./page-session";
import { Popups } from "./popups";
import type { AppWindow, AppWindowEvents, NavigationPolicy, Rectangle, WindowOptions } from "./ports";
import { PICTURE_ANSWERS, type PictureAnswer, passPicture } from "./web-pictures";

export interface BrowserWindowParts {
  readonly browser: BrowserPipe;
  readonly registry: ChannelRegistry;
  readonly bytes: ByteStore;
  readonly cookie: { readonly name: string; readonly value: string };
  readonly injectedScript: string;
  /** Sends the page, which waits at the server's door, to its first address. */
  readonly openEntry: (url: string) => void;
  readonly headerRules: readonly HeaderRule[];
}

export interface HeaderRule {
  readonly urlPatterns: readonly string[];
  readonly name: string;
  readonly value: string;
}

/** What the application's pages may do without asking. */
const PERMISSIONS = ["notifications", "clipboard-read", "clipboard-write", "persistent-storage"];
/** A page that keeps dying is left to the browser's own error page. */
const MAX_CRASHES = 3;
const CRASH_WINDOW_MS = 60_000;
const HEARTBEAT_MS = 2000;
/** Nobody waits much longer before ending an application that hangs. */
const PATIENCE_MS = 5000;

let lastId = 0;

/** The application's window: the one page of a browser that runs for it alone. */
export class BrowserWindow implements AppWindow {
  readonly contents: PageConnection;
  private readonly events = new EventEmitter();
  private readonly guard: LeaveGuard;
  private readonly popups: Popups;
  private policy: NavigationPolicy | null = null;
  private entered = false;
  private shown = false;
  private focused = false;
  private lastBounds: Rectangle | null = null;
  private crashes: number[] = [];
  /** A page is there whose socket hasn't come yet, or the other way round. */
  private awaitsSocket = false;
  private earlySocket: WebSocket | null = null;
  private heartbeat: NodeJS.Timeout | undefined;
  /** What became of the last question whether the page still answers. */
  private response: "given" | "awaited" | "late" = "given";

  private constructor(
    private readonly parts: BrowserWindowParts,
    private readonly options: WindowOptions,
    private readonly page: PageSession,
  ) {
    this.contents = new PageConnection(++lastId, parts.registry, parts.bytes);
    this.guard = new LeaveGuard(page, (url) => this.policy?.mayNavigate(toAppUrl(url)));
    this.popups = new Popups(page, () => this.policy);
  }

  /** Takes over the first page of a browser that has just started. */
  static async open(parts: BrowserWindowParts, options: WindowOptions): Promise<BrowserWindow> {
    const { browser } = parts;
    let window: BrowserWindow | null = null;
    const first = new Promise<PageSession>((resolve, reject) => {
      browser.on("Target.attachedToTarget", ({ sessionId, targetInfo }, attachedBy) => {
        // The frames of a page are that page's business.
        if (attachedBy !== undefined) return;
        const page = new PageSession(browser, sessionId, targetInfo.targetId);
        if (window) window.popups.handle(page, targetInfo.openerId).catch(() => {});
        else resolve(page);
      });
      browser.exited.then(({ error }) => reject(error ?? new Error("The browser ended before its window opened.")));
    });
    const watched = Promise.all([
      browser.send("Target.setDiscoverTargets", { discover: true }),
      // New pages wait until it is decided whether they may live.
      browser.send("Target.setAutoAttach", {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: "page" }],
      }),
    ]);
    // The browser opens its store of cookies for this, which takes longer than to get a page ready.
    const admitted = browser.send("Storage.setCookies", {
      cookies: [{ ...parts.cookie, url: `${BROWSER_ORIGIN}/`, httpOnly: true, sameSite: "Strict" }],
    });
    // A browser that ends fails these calls before anybody waits for its page.
    for (const early of [first, admitted]) early.catch(() => {});
    await watched;
    window = new BrowserWindow(parts, options, await first);
    await Promise.all([window.prepare(), admitted]);
    return window;
  }

  setNavigationPolicy(policy: NavigationPolicy): void {
    this.policy = policy;
  }

  async load(url: string): Promise<void> {
    if (this.entered) {
      await this.page.send("Page.navigate", { url: toBrowserUrl(url) });
      return;
    }
    this.entered = true;
    this.parts.openEntry(toBrowserUrl(url));
  }

  async clearStore(): Promise<void> {
    // Of a single address, the files would go on to have what was deleted.
    await this.page.send("Storage.clearDataForOrigin", { origin: "*", storageTypes: "local_storage" });
  }

  async show(): Promise<void> {
    const { windowId, bounds } = await this.windowState();
    if (bounds.windowState === "minimized") await this.setBounds(windowId, { windowState: "normal" });
    await this.page.send("Page.bringToFront");
  }

  isFocused(): boolean {
    return this.focused;
  }

  isLeaving(): boolean {
    return this.guard.isLeaving;
  }

  hears(channel: string): boolean {
    return this.contents.hears(channel);
  }

  bounds(): Rectangle | null {
    return this.lastBounds;
  }

  on<Name extends keyof AppWindowEvents>(event: Name, listener: AppWindowEvents[Name]): () => void {
    this.events.on(event, listener);
    return () => this.events.off(event, listener);
  }

  beforeLeave(handler: () => Promise<boolean>): void {
    this.guard.onAsk(handler);
  }

  /** Closes as if the user had clicked the window's own button. */
  requestClose(): void {
    this.guard.leave(() => this.page.send("Page.close"));
  }

  /** Lets the page go without another question. */
  letGo(): void {
    this.guard.letGo();
  }

  /** Loads the page anew once the application has saved. */
  reload(ignoreCache: boolean): void {
    this.guard.leave(() => this.page.send("Page.reload", { ignoreCache }));
  }

  /** Presses keys in the page as the user would; the browser's own shortcuts work too. */
  async pressKeys({ key, code, keyCode, modifiers = 0, command }: KeyChord): Promise<void> {
    const event = { key, code, windowsVirtualKeyCode: keyCode, nativeVirtualKeyCode: keyCode, modifiers };
    const commands = command ? [command] : [];
    await this.page.send("Input.dispatchKeyEvent", { type: "rawKeyDown", ...event, commands });
    await this.page.send("Input.dispatchKeyEvent", { type: "keyUp", ...event });
  }

  async toggleFullScreen(): Promise<void> {
    const { windowId, bounds } = await this.windowState();
    await this.setBounds(windowId, { windowState: bounds.windowState === "fullscreen" ? "normal" : "fullscreen" });
  }

  async minimize(): Promise<void> {
    await this.setBounds((await this.windowState()).windowId, { windowState: "minimized" });
  }

  /** Gives the id of the tools' own window. */
  async openDeveloperTools(): Promise<string> {
    return (await this.parts.browser.send("Target.openDevTools", { targetId: this.page.targetId })).targetId;
  }

  /** The page asked for a new window; the policy turns that into something else. */
  handleWindowRequest(url: string, frameName: string): void {
    this.policy?.mayOpenPopup(toAppUrl(url), frameName);
  }

  /** The page says that something about its window has changed. */
  async handleWindowChange(focused: boolean): Promise<void> {
    this.focused = focused;
    const { windowId, bounds } = await this.windowState();
    if (bounds.windowState !== "normal") return;
    const { minimumSize } = this.options;
    const width = Math.max(bounds.width, minimumSize.width);
    const height = Math.max(bounds.height, minimumSize.height);
    this.lastBounds = { x: bounds.left, y: bounds.top, width, height };
    if (width !== bounds.width || height !== bounds.height) await this.setBounds(windowId, { width, height });
  }

  /** Connects a page's socket once the page itself is known, so that `navigated` always comes first. */
  attachSocket(socket: WebSocket): void {
    if (this.awaitsSocket) {
      this.awaitsSocket = false;
      this.contents.attach(socket);
      return;
    }
    this.earlySocket?.terminate();
    this.earlySocket = socket;
    socket.pause();
  }

  private async prepare(): Promise<void> {
    const { page } = this;
    const { browser, injectedScript, headerRules } = this.parts;
    browser.on("Target.targetDestroyed", ({ targetId }) => {
      if (targetId === page.targetId) this.end(false);
    });
    browser.exited.then(({ code }) => this.end(code !== 0));
    page.on("Page.loadEventFired", () => this.handleLoad());
    page.on("Page.frameNavigated", ({ frame }) => {
      if (!frame.parentId) this.handleNavigation(frame);
    });
    page.on("Fetch.requestPaused", (request) => this.handleRequest(request));
    page.on("Inspector.targetCrashed", () => this.handleCrash());

    // Everything is asked at once and answered in this order, so the page may go on after the first commands.
    const patterns = headerRules.flatMap((rule) => rule.urlPatterns).map((urlPattern) => ({ urlPattern }));
    const guarded = Promise.all([
      page.send("Page.enable"),
      page.send("Fetch.enable", { patterns: [{ resourceType: "Document" }, PICTURE_ANSWERS, ...patterns] }),
      page.send("Page.addScriptToEvaluateOnNewDocument", { source: injectedScript }),
      limitPages(browser, page),
      page.send("Runtime.runIfWaitingForDebugger"),
    ]);
    const comforts = [
      page.send("Inspector.enable"),
      this.place(),
      ...PERMISSIONS.map((name) =>
        browser.send("Browser.setPermission", { permission: { name }, setting: "granted", origin: BROWSER_ORIGIN }),
      ),
    ];
    for (const comfort of comforts) comfort.catch(() => {});
    await guarded;
    this.heartbeat = setInterval(() => this.checkResponse(), HEARTBEAT_MS);
    this.heartbeat.unref();
  }

  /** Brings the window back where it can be seen, when its old place lies on a screen that is gone. */
  private async place(): Promise<void> {
    const { bounds, defaultSize, isVisible } = this.options;
    const { windowId, bounds: actual } = await this.windowState();
    this.lastBounds = { x: actual.left, y: actual.top, width: actual.width, height: actual.height };
    if (!bounds) return;
    const { screenInfos } = await this.page.send("Emulation.getScreenInfos");
    const displays: Rectangle[] = screenInfos.map((screen: Record<string, number>) => ({
      x: screen["availLeft"],
      y: screen["availTop"],
      width: screen["availWidth"],
      height: screen["availHeight"],
    }));
    if (isVisible(bounds, displays)) return;
    const main = displays[0] ?? { x: 0, y: 0, ...defaultSize };
    const x = main.x + Math.max(0, Math.round((main.width - defaultSize.width) / 2));
    const y = main.y + Math.max(0, Math.round((main.height - defaultSize.height) / 2));
    await this.setBounds(windowId, { left: x, top: y, ...defaultSize });
    this.lastBounds = { x, y, ...defaultSize };
  }

  private handleLoad(): void {
    if (this.shown) return;
    this.shown = true;
    this.events.emit("readyToShow");
  }

  private handleNavigation(frame: { readonly url: string; readonly unreachableUrl?: string }): void {
    if (frame.unreachableUrl) {
      this.events.emit("loadFailed");
    } else if (!isAppPage(frame.url)) {
      // `about:blank` and `blob:` addresses pass by the request check.
      this.page.send("Page.navigate", { url: `${BROWSER_ORIGIN}/` }).catch(() => {});
    } else {
      this.awaitsSocket = true;
    }
    this.events.emit("navigated");
    const socket = this.earlySocket;
    if (!socket || !this.awaitsSocket) return;
    this.earlySocket = null;
    this.attachSocket(socket);
    socket.resume();
  }

  private handleRequest(paused: PausedRequest): void {
    const { requestId, request, frameId } = paused;
    if (paused.responseHeaders || paused.responseErrorReason) {
      const refuse = () => this.page.send("Fetch.failRequest", { requestId, errorReason: "Failed" });
      // The page may be gone by then.
      passPicture(this.page, paused)
        .catch(refuse)
        .catch(() => {});
      return;
    }
    const leaves = frameId === this.page.targetId && !isAppPage(request.url);
    if (leaves && !this.policy?.mayNavigate(toAppUrl(request.url))) {
      this.page.send("Fetch.failRequest", { requestId, errorReason: "Aborted" }).catch(() => {});
      return;
    }
    const rules = this.parts.headerRules.filter((rule) => rule.urlPatterns.some((p) => matches(p, request.url)));
    const headers = { ...request.headers };
    for (const { name, value } of rules) headers[name] = value;
    const changed = rules.length > 0 && {
      headers: Object.entries(headers).map(([name, value]) => ({ name, value })),
    };
    this.page.send("Fetch.continueRequest", { requestId, ...changed }).catch(() => {});
  }

  private handleCrash(): void {
    this.guard.reset();
    this.response = "given";
    this.events.emit("processGone");
    const now = Date.now();
    this.crashes = [...this.crashes.filter((time) => now - time < CRASH_WINDOW_MS), now];
    if (this.crashes.length <= MAX_CRASHES) this.page.send("Page.reload").catch(() => {});
  }

  private checkResponse(): void {
    // A page that still owes the last answer is reported once, and again only after it has recovered.
    if (this.response !== "given") return;
    this.response = "awaited";
    const late = setTimeout(() => {
      if (this.guard.isQuestionOpen) return;
      this.response = "late";
      this.events.emit("unresponsive");
    }, PATIENCE_MS);
    late.unref();
    const settle = () => {
      clearTimeout(late);
      const wasLate = this.response === "late";
      this.response = "given";
      return wasLate;
    };
    // A page that is gone has not recovered.
    this.page
      .send("Runtime.evaluate", { expression: "0" })
      .then(() => settle() && this.events.emit("responsive"), settle);
  }

  private end(crashed: boolean): void {
    if (this.contents.isDestroyed()) return;
    clearInterval(this.heartbeat);
    this.focused = false;
    this.earlySocket?.terminate();
    this.contents.destroy();
    this.events.emit("closed", crashed);
  }

  private windowState(): Promise<{ windowId: number; bounds: BrowserBounds }> {
    return this.parts.browser.send("Browser.getWindowForTarget", { targetId: this.page.targetId });
  }

  private async setBounds(windowId: number, bounds: Partial<BrowserBounds>): Promise<void> {
    await this.parts.browser.send("Browser.setWindowBounds", { windowId, bounds });
  }
}

interface BrowserBounds {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
  readonly windowState: "normal" | "minimized" | "maximized" | "fullscreen";
}

interface PausedRequest extends PictureAnswer {
  readonly frameId: string;
  readonly request: { readonly url: string; readonly headers: Record<string, string> };
}

export interface KeyChord {
  readonly key: string;
  readonly code: string;
  readonly keyCode: number;
  /** Alt 1, Control 2, Meta 4, Shift 8, added up. */
  readonly modifiers?: number;
  /** The editing command that the keys stand for. */
  readonly command?: string;
}

function matches(pattern: string, url: string): boolean {
  const source = pattern.split("*").map((text) => text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&"));
  return new RegExp(`^${source.join(".*")}$`).test(url);
}
