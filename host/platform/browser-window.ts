import { EventEmitter } from "node:events";
import type { WebSocket } from "ws";
import type { BrowserEventListener, BrowserPipe } from "./browser-pipe";
import { type ByteStore, type ChannelRegistry, PageConnection } from "./channels";
import { BROWSER_ORIGIN, isAppPage, toAppUrl, toBrowserUrl } from "./origin";
import type { AppWindow, AppWindowEvents, NavigationPolicy, Rectangle, WindowOptions } from "./ports";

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
const HEARTBEAT_MS = 10_000;
const REQUEST_MS = 500;

type Leaving =
  /** Nobody wants to leave: the next attempt asks the application first. */
  | "no"
  | "asking"
  | "allowed"
  /** The application could not save: the browser's own question decides. */
  | "ask-user";

let lastId = 0;

/** The application's window: the one page of a browser that runs for it alone. */
export class BrowserWindow implements AppWindow {
  readonly contents: PageConnection;
  /** Settles when the window is gone. */
  readonly closed: Promise<void>;
  private readonly events = new EventEmitter();
  private readonly targetId: string;
  private readonly sessionId: string;
  private policy: NavigationPolicy | null = null;
  private askBeforeLeaving: () => Promise<boolean> = async () => true;
  private leaving: Leaving = "no";
  /** What the top-level page is about to load, while the browser asks it for leave. */
  private destination: { readonly url: string; readonly reload: boolean } | null = null;
  private entered = false;
  private shown = false;
  private focused = false;
  private lastBounds: Rectangle | null = null;
  private crashes: number[] = [];
  /** A page is there whose socket hasn't come yet, or the other way round. */
  private awaitsSocket = false;
  private earlySocket: WebSocket | null = null;
  private lastWindowRequest = { url: "", frameName: "" };
  private heartbeat: NodeJS.Timeout | undefined;
  private unanswered = false;

  private constructor(
    private readonly parts: BrowserWindowParts,
    private readonly options: WindowOptions,
    target: PageTarget,
  ) {
    this.targetId = target.targetId;
    this.sessionId = target.sessionId;
    this.contents = new PageConnection(++lastId, parts.registry, parts.bytes);
    this.closed = new Promise((resolve) => this.events.once("closed", resolve));
  }

  /** Takes over the first page of a browser that has just started. */
  static async open(parts: BrowserWindowParts, options: WindowOptions): Promise<BrowserWindow> {
    const { browser } = parts;
    let window: BrowserWindow | null = null;
    const first = new Promise<PageTarget>((resolve, reject) => {
      browser.on("Target.attachedToTarget", ({ sessionId, targetInfo, waitingForDebugger }) => {
        const target = { sessionId, targetId: targetInfo.targetId, openerId: targetInfo.openerId, waitingForDebugger };
        if (window) window.handleNewPage(target);
        else resolve(target);
      });
      browser.exited.then(({ error }) => reject(error ?? new Error("The browser ended before its window opened.")));
    });
    await Promise.all([
      browser.send("Target.setDiscoverTargets", { discover: true }),
      // New pages wait until it is decided whether they may live.
      browser.send("Target.setAutoAttach", {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: "page" }],
      }),
    ]);
    const target = await first;
    window = new BrowserWindow(parts, options, target);
    await window.prepare(target);
    return window;
  }

  setNavigationPolicy(policy: NavigationPolicy): void {
    this.policy = policy;
  }

  async load(url: string): Promise<void> {
    if (this.entered) {
      await this.page("Page.navigate", { url: toBrowserUrl(url) });
      return;
    }
    this.entered = true;
    this.parts.openEntry(toBrowserUrl(url));
  }

  async show(): Promise<void> {
    const { windowId, bounds } = await this.windowState();
    if (bounds.windowState === "minimized") await this.setBounds(windowId, { windowState: "normal" });
    await this.page("Page.bringToFront");
  }

  isFocused(): boolean {
    return this.focused;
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
    this.askBeforeLeaving = handler;
  }

  async requestClose(): Promise<void> {
    const kept = new Promise<void>((resolve) => this.events.once("kept", resolve));
    this.leave(() => this.page("Page.close"));
    await Promise.race([this.closed, kept]);
  }

  /** Loads the page anew once the application has saved. */
  reload(ignoreCache: boolean): void {
    this.leave(() => this.page("Page.reload", { ignoreCache }));
  }

  /** Presses keys in the page as the user would; the browser's own shortcuts work too. */
  async pressKeys(keys: KeyChord): Promise<void> {
    const { key, code, keyCode, modifiers = 0, command } = keys;
    const event = { key, code, windowsVirtualKeyCode: keyCode, nativeVirtualKeyCode: keyCode, modifiers };
    await this.page("Input.dispatchKeyEvent", { type: "rawKeyDown", ...event, commands: command ? [command] : [] });
    await this.page("Input.dispatchKeyEvent", { type: "keyUp", ...event });
  }

  async toggleFullScreen(): Promise<void> {
    const { windowId, bounds } = await this.windowState();
    await this.setBounds(windowId, { windowState: bounds.windowState === "fullscreen" ? "normal" : "fullscreen" });
  }

  async minimize(): Promise<void> {
    await this.setBounds((await this.windowState()).windowId, { windowState: "minimized" });
  }

  async openDeveloperTools(): Promise<string> {
    return (await this.parts.browser.send("Target.openDevTools", { targetId: this.targetId })).targetId;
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

  private async prepare(target: PageTarget): Promise<void> {
    const { browser, cookie, injectedScript, headerRules } = this.parts;
    browser.on("Target.targetDestroyed", ({ targetId }) => {
      if (targetId === this.targetId) this.end(false);
    });
    browser.exited.then(({ code }) => this.end(code !== 0));
    this.onPage("Page.loadEventFired", () => this.handleLoad());
    this.onPage("Page.frameRequestedNavigation", ({ frameId, url, reason }) => {
      if (frameId !== this.targetId) return;
      const destination = { url, reload: reason === "reload" };
      this.destination = destination;
      // Some requests lead nowhere, and nothing tells: a mail address, a download. The question comes at once.
      setTimeout(() => {
        if (this.destination === destination) this.destination = null;
      }, REQUEST_MS).unref();
    });
    this.onPage("Page.frameStartedNavigating", ({ frameId, url, navigationType }) => {
      if (frameId !== this.targetId || /sameDocument/i.test(navigationType)) return;
      this.destination = { url, reload: /^reload/.test(navigationType) };
    });
    this.onPage("Page.frameNavigated", ({ frame }) => {
      if (!frame.parentId) this.handleNavigation(frame);
    });
    this.onPage("Page.javascriptDialogOpening", ({ type, hasBrowserHandler }) => {
      if (type === "beforeunload") this.handleLeaveQuestion(hasBrowserHandler);
    });
    this.onPage("Page.javascriptDialogClosed", ({ result }) => {
      if (this.leaving !== "ask-user" || result) return;
      this.leaving = "no";
      this.events.emit("kept");
    });
    this.onPage("Page.windowOpen", ({ url, windowName }) => {
      this.lastWindowRequest = { url, frameName: windowName };
    });
    this.onPage("Fetch.requestPaused", (request) => this.handleRequest(request));
    this.onPage("Inspector.targetCrashed", () => this.handleCrash());

    // Everything is asked at once and answered in this order, so the page may go on after the first four.
    const patterns = headerRules.flatMap((rule) => rule.urlPatterns).map((urlPattern) => ({ urlPattern }));
    const guarded = Promise.all([
      this.page("Page.enable"),
      this.page("Fetch.enable", { patterns: [{ resourceType: "Document" }, ...patterns] }),
      this.page("Page.addScriptToEvaluateOnNewDocument", { source: injectedScript }),
      browser.send("Storage.setCookies", {
        cookies: [{ ...cookie, url: `${BROWSER_ORIGIN}/`, httpOnly: true, sameSite: "Strict" }],
      }),
    ]);
    const comforts = [
      this.page("Inspector.enable"),
      this.place(),
      ...PERMISSIONS.map((name) =>
        browser.send("Browser.setPermission", { permission: { name }, setting: "granted", origin: BROWSER_ORIGIN }),
      ),
    ];
    for (const comfort of comforts) comfort.catch(() => {});
    await guarded;
    if (target.waitingForDebugger) await this.page("Runtime.runIfWaitingForDebugger");
    this.heartbeat = setInterval(() => this.checkResponse(), HEARTBEAT_MS);
    this.heartbeat.unref();
  }

  /** Brings the window back where it can be seen, when its old place lies on a screen that is gone. */
  private async place(): Promise<void> {
    const { bounds, defaultSize, isVisible } = this.options;
    const { windowId, bounds: actual } = await this.windowState();
    this.lastBounds = { x: actual.left, y: actual.top, width: actual.width, height: actual.height };
    if (!bounds) return;
    const { screenInfos } = await this.page("Emulation.getScreenInfos");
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

  private handleNavigation(frame: { url: string; unreachableUrl?: string }): void {
    this.destination = null;
    this.leaving = "no";
    if (frame.unreachableUrl) {
      this.events.emit("loadFailed");
    } else if (!isAppPage(frame.url)) {
      // `about:blank` and `blob:` addresses pass by the request check.
      this.page("Page.navigate", { url: `${BROWSER_ORIGIN}/` }).catch(() => {});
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
    if (frameId === this.targetId && !isAppPage(request.url)) {
      if (!this.policy?.mayNavigate(toAppUrl(request.url))) {
        this.page("Fetch.failRequest", { requestId, errorReason: "Aborted" }).catch(() => {});
        return;
      }
    }
    const rules = this.parts.headerRules.filter((rule) => rule.urlPatterns.some((p) => matches(p, request.url)));
    const headers = { ...request.headers };
    for (const { name, value } of rules) headers[name] = value;
    const changed = rules.length > 0 && {
      headers: Object.entries(headers).map(([name, value]) => ({ name, value })),
    };
    this.page("Fetch.continueRequest", { requestId, ...changed }).catch(() => {});
  }

  /** A page beside the window's own lives only as an admitted popup. */
  private async handleNewPage({ targetId, sessionId, openerId }: PageTarget): Promise<void> {
    const { browser } = this.parts;
    const send = (method: string, params = {}) => browser.send(method, params, sessionId).catch(() => {});
    const { url, frameName } = this.lastWindowRequest;
    this.lastWindowRequest = { url: "", frameName: "" };
    const admitted = openerId === this.targetId && url !== "" && this.policy?.mayOpenPopup(toAppUrl(url), frameName);
    if (!admitted) {
      await browser.send("Target.closeTarget", { targetId }).catch(() => {});
      return;
    }
    const offs = [
      browser.on("Fetch.requestPaused", ({ requestId, request, frameId }, session) => {
        if (session !== sessionId) return;
        const allowed = frameId !== targetId || this.policy?.mayPopupNavigate(toAppUrl(request.url));
        if (allowed) send("Fetch.continueRequest", { requestId });
        else send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      }),
      browser.on("Page.windowOpen", (request, session) => {
        if (session === sessionId) this.policy?.popupAskedForWindow(toAppUrl(request.url));
      }),
      browser.on("Target.targetDestroyed", (gone) => {
        if (gone.targetId === targetId) for (const off of offs) off();
      }),
    ];
    await Promise.all([send("Page.enable"), send("Fetch.enable", { patterns: [{ resourceType: "Document" }] })]);
    await send("Runtime.runIfWaitingForDebugger");
  }

  /**
   * The injected script makes the browser ask before the page is left. The question never reaches the user
   * unless the application failed to save: it only wins the time to do so.
   */
  private handleLeaveQuestion(browserCanAsk: boolean): void {
    if (this.leaving === "ask-user" && browserCanAsk) return;
    const accept = this.leaving === "allowed" || this.leaving === "ask-user";
    this.page("Page.handleJavaScriptDialog", { accept }).catch(() => {});
    if (accept) return;
    const { destination } = this;
    this.destination = null;
    if (!destination) this.leave(() => this.page("Page.close"));
    else if (!isAppPage(destination.url)) this.policy?.mayNavigate(toAppUrl(destination.url));
    else if (destination.reload) this.leave(() => this.page("Page.reload"));
    else this.leave(() => this.page("Page.navigate", { url: destination.url }));
  }

  private async leave(go: () => Promise<unknown>): Promise<void> {
    if (this.leaving !== "no") return;
    this.leaving = "asking";
    const saved = await this.askBeforeLeaving().catch(() => false);
    this.leaving = saved ? "allowed" : "ask-user";
    await go().catch(() => {});
  }

  private handleCrash(): void {
    this.leaving = "no";
    this.events.emit("processGone");
    const now = Date.now();
    this.crashes = [...this.crashes.filter((time) => now - time < CRASH_WINDOW_MS), now];
    if (this.crashes.length <= MAX_CRASHES) this.page("Page.reload").catch(() => {});
  }

  private checkResponse(): void {
    // A page that still owes the last answer is reported once, and again only after it has recovered.
    if (this.unanswered) return;
    this.unanswered = true;
    const late = setTimeout(() => this.events.emit("unresponsive"), 3 * HEARTBEAT_MS);
    late.unref();
    const answered = () => {
      clearTimeout(late);
      this.unanswered = false;
    };
    this.page("Runtime.evaluate", { expression: "0" }).then(answered, answered);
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
    return this.parts.browser.send("Browser.getWindowForTarget", { targetId: this.targetId });
  }

  private async setBounds(windowId: number, bounds: Partial<BrowserBounds>): Promise<void> {
    await this.parts.browser.send("Browser.setWindowBounds", { windowId, bounds });
  }

  private page(method: string, params: Record<string, unknown> = {}): ReturnType<BrowserPipe["send"]> {
    return this.parts.browser.send(method, params, this.sessionId);
  }

  private onPage(event: string, listener: (params: Parameters<BrowserEventListener>[0]) => void): void {
    this.parts.browser.on(event, (params, sessionId) => {
      if (sessionId === this.sessionId) listener(params);
    });
  }
}

interface PageTarget {
  readonly targetId: string;
  readonly sessionId: string;
  readonly openerId?: string;
  readonly waitingForDebugger: boolean;
}

interface BrowserBounds {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
  readonly windowState: "normal" | "minimized" | "maximized" | "fullscreen";
}

interface PausedRequest {
  readonly requestId: string;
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
