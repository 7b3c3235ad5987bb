import { readFileSync } from "node:fs";
import { browserArguments } from "./browser-arguments";
import { BrowserPipe } from "./browser-pipe";
import { prepareProfile } from "./browser-profile";
import { BrowserWindow, type HeaderRule } from "./browser-window";
import { ChannelRegistry } from "./channels";
import { BrowserDownloads } from "./downloads";
import { browserProfile, findBrowser } from "./find-browser";
import { endLeftoverBrowser } from "./leftover-browser";
import { createApplicationMenu } from "./menu";
import { createNotifier } from "./notifier";
import { BROWSER_ORIGIN } from "./origin";
import { startPageServer } from "./page-server";
import { PLATFORM_CHANNELS } from "./platform-channels";
import type { Desktop, WindowOptions } from "./ports";
import { createPowerEvents } from "./power-events";
import { runProgram } from "./run-program";
import { claimInstance } from "./single-instance";
import { createFolderPicker, createShell } from "./system-programs";

export interface DesktopOptions {
  /** The application's own folder among the user's. The browser's profile lies in it. */
  readonly userData: string;
  /** The file with the script that gives the page its bridge. */
  readonly bridgeScript: string;
  readonly env: NodeJS.ProcessEnv;
  /** What the first window will be. Its browser starts at once, while the host gets ready for it. */
  readonly firstWindow: WindowOptions;
}

const MAX_BROWSER_STARTS = 3;

/**
 * Everything the host needs of the desktop, built on the system's own browser. Gives `null` when the
 * application already runs on this user-data folder; its window has then been brought to the front.
 */
export async function startDesktop(settings: DesktopOptions): Promise<Desktop | null> {
  const { userData, bridgeScript, env, firstWindow } = settings;
  const claim = await claimInstance(userData);
  if (!claim) return null;
  const channels = new ChannelRegistry();
  const server = await startPageServer();
  const power = createPowerEvents();
  const headerRules: HeaderRule[] = [];
  const downloads = new BrowserDownloads();
  let window: BrowserWindow | null = null;
  let browser: BrowserPipe | null = null;
  let toolsId: string | null = null;
  const currentWindow = () => window;

  async function startBrowser(options: WindowOptions): Promise<BrowserPipe> {
    const executable = findBrowser(env);
    if (!executable) {
      throw new Error("No Chromium-based browser was found. Install one, or name its path in QUIMBEL_BROWSER.");
    }
    const profile = browserProfile(executable, userData);
    await endLeftoverBrowser(profile);
    prepareProfile(profile);
    server.closeEntry();
    browser = new BrowserPipe(executable, browserArguments(server.port, profile, options, env), env);
    downloads.follow(browser);
    return browser;
  }
  let early: Promise<BrowserPipe> | null = startBrowser(firstWindow);
  early.then(server.prepareSockets, () => {});

  server.onSocket((socket) => (window ? window.attachSocket(socket) : socket.terminate()));
  channels.on(PLATFORM_CHANNELS.windowChanged, (_event, focused) => {
    window?.handleWindowChange(focused === true).catch(() => {});
  });
  channels.on(PLATFORM_CHANNELS.quit, () => window?.requestClose());
  channels.on(PLATFORM_CHANNELS.openWindow, (_event, url, frameName) => {
    window?.handleWindowRequest(String(url), String(frameName));
  });

  const closeWindow = async () => {
    await early?.catch(() => {});
    window?.letGo();
    if (browser) {
      await browser.send("Browser.close").catch(() => {});
      await browser.exited;
    }
  };

  return {
    channels,
    scheme: { handle: (handler) => server.setHandler(handler) },
    requestHeaders: { set: (urlPatterns, name, value) => void headerRules.push({ urlPatterns, name, value }) },
    folderPicker: createFolderPicker(),
    downloads,
    shell: createShell(),
    notifier: createNotifier(channels, currentWindow, runProgram),
    menu: createApplicationMenu(channels, currentWindow),
    power,
    developerTools: {
      async toggle() {
        if (toolsId && browser) {
          const targetId = toolsId;
          toolsId = null;
          const closed = await browser.send("Target.closeTarget", { targetId }).catch(() => null);
          // The user may have closed them by hand since; then this call opens them again.
          if (closed) return;
        }
        toolsId = (await window?.openDeveloperTools()) ?? null;
      },
    },
    async createWindow({ hasLocalModels = false, standIn = null, ...options }) {
      const page = {
        origin: BROWSER_ORIGIN,
        address: server.bridgeAddress,
        platform: process.platform,
        hasLocalModels,
        standIn,
      };
      const parts = {
        registry: channels,
        bytes: server.bytes,
        cookie: server.cookie,
        injectedScript: `{const QUIMBEL_BRIDGE=${JSON.stringify(page)};${readFileSync(bridgeScript, "utf8")}\n}`,
        openEntry: server.openEntry,
        headerRules,
      };
      for (let attempt = 1; ; attempt += 1) {
        const started = await (early ?? startBrowser(options));
        early = null;
        try {
          window = await BrowserWindow.open({ ...parts, browser: started }, options);
          window.on("closed", () => started.send("Browser.close").catch(() => {}));
          return window;
        } catch (error) {
          // A host that was killed while it started leaves a browser that takes the profile only now, before this one
          // could. The next one sees it out.
          if (!started.hasEnded || attempt === MAX_BROWSER_STARTS) throw error;
        }
      }
    },
    onActivate: (listener) => claim.onActivate(listener),
    closeWindow,
    async close() {
      power.stop();
      await closeWindow();
      server.close();
      claim.release();
    },
  };
}
