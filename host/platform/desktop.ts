import { readFileSync } from "node:fs";
import path from "node:path";
import { BrowserPipe } from "./browser-pipe";
import { BrowserWindow } from "./browser-window";
import { ChannelRegistry } from "./channels";
import { findBrowser } from "./find-browser";
import { BROWSER_HOST, BROWSER_ORIGIN } from "./origin";
import { ENTRY_PATH, startPageServer } from "./page-server";
import type { AppWindow, HostChannels, PrivateScheme, WindowOptions } from "./ports";

export interface DesktopOptions {
  readonly userData: string;
  /** The file with the script that gives the page its bridge. */
  readonly bridgeScript: string;
  readonly env: NodeJS.ProcessEnv;
}

export interface Desktop {
  readonly channels: HostChannels;
  readonly scheme: PrivateScheme;
  createWindow(options: WindowOptions): Promise<AppWindow>;
  close(): void;
}

/** Everything the host needs of the desktop, on top of the system's own browser. */
export async function startDesktop({ userData, bridgeScript, env }: DesktopOptions): Promise<Desktop> {
  const registry = new ChannelRegistry();
  const server = await startPageServer();
  return {
    channels: registry,
    scheme: { handle: (handler) => server.setHandler(handler) },
    async createWindow(options) {
      const executable = findBrowser(env);
      if (!executable) throw new Error("No Chromium-based browser was found; QUIMBEL_BROWSER can name one.");
      const browser = new BrowserPipe(executable, browserArguments(server.port, userData, options, env), env);
      const settings = { origin: BROWSER_ORIGIN, address: server.bridgeAddress, platform: process.platform };
      const window = await BrowserWindow.open(
        {
          browser,
          registry,
          cookie: server.cookie,
          injectedScript: `{const QUIMBEL_BRIDGE=${JSON.stringify(settings)};${readFileSync(bridgeScript, "utf8")}\n}`,
          openEntry: server.openEntry,
        },
        options,
      );
      server.onSocket((socket) => window.contents.attach(socket));
      return window;
    },
    close: () => server.close(),
  };
}

function browserArguments(port: number, userData: string, options: WindowOptions, env: NodeJS.ProcessEnv): string[] {
  const { bounds, defaultSize } = options;
  const { width, height } = bounds ?? defaultSize;
  return [
    `--app=${BROWSER_ORIGIN}${ENTRY_PATH}`,
    `--user-data-dir=${path.join(userData, "browser")}`,
    `--host-resolver-rules=MAP ${BROWSER_HOST}:80 127.0.0.1:${port}`,
    // Without it a bar in the window warns of the resolver rule.
    "--test-type",
    "--no-first-run",
    "--no-default-browser-check",
    "--disable-quic",
    "--disable-background-networking",
    "--disable-component-update",
    "--disable-sync",
    "--hide-crash-restore-bubble",
    "--disable-features=HttpsUpgrades",
    `--window-size=${width},${height}`,
    ...(bounds ? [`--window-position=${bounds.x},${bounds.y}`] : []),
    ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
    ...(env["QUIMBEL_HEADLESS"] ? ["--headless=new"] : []),
    ...(env["QUIMBEL_TEST_PORT"] ? ["--remote-debugging-port=0"] : []),
  ];
}
