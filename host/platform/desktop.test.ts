import { once } from "node:events";
import { createServer, type Server } from "node:http";
import path from "node:path";
import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { VAULT_IPC } from "../../shared/bridge/channels";
import { registerAppProtocol } from "../application-scheme";
import { startDesktop } from "./desktop";
import type { AppWindow, Desktop, NavigationPolicy, WindowOptions } from "./ports";
import { attachToWindow, buildHost, temporaryFolder, testEnvironment } from "./testing";

const START_PAGE = `<!doctype html><html lang="en"><title>Start</title>
  <a target="_blank" href="https://aside.example/">aside</a><a href="mailto:someone@away.example">away</a>
  <script>window.inlineRan = true</script><script src="/page.js"></script></html>`;

let desktop: Desktop;
let window: AppWindow;
let browser: Browser;
let page: Page;
let foreign: Server;
let userData: string;
const cleanups: (() => Promise<unknown> | unknown)[] = [];
const policy = {
  mayNavigate: vi.fn<NavigationPolicy["mayNavigate"]>(),
  mayOpenPopup: vi.fn<NavigationPolicy["mayOpenPopup"]>(),
  mayPopupNavigate: vi.fn<NavigationPolicy["mayPopupNavigate"]>(),
  popupAskedForWindow: vi.fn(),
};

beforeAll(async () => {
  const [host, temporary] = await Promise.all([
    buildHost({ "index.html": START_PAGE, "page.js": "window.scriptRan = true" }),
    temporaryFolder(),
  ]);
  cleanups.push(host.remove, temporary.remove);
  userData = temporary.path;
  foreign = createServer((_request, response) => {
    response.setHeader("Content-Type", "text/html");
    response.end("<script>parent.postMessage('foreign ' + typeof quimbelNative, '*')</script>");
  }).listen(0, "127.0.0.1");
  await once(foreign, "listening");
  const options: WindowOptions = {
    bounds: { x: 5_000, y: 0, width: 900, height: 700 },
    defaultSize: { width: 800, height: 600 },
    minimumSize: { width: 720, height: 520 },
    isVisible: (_bounds, displays) => displays.length === 0,
  };
  const started = await startDesktop({
    userData,
    bridgeScript: path.join(host.folder, "host/window-bridge.js"),
    env: testEnvironment,
    firstWindow: options,
  });
  if (!started) throw new Error("Somebody else runs in the test's own folder.");
  desktop = started;
  registerAppProtocol(desktop.scheme, path.join(host.folder, "app"), null);
  window = await desktop.createWindow(options);
  window.setNavigationPolicy(policy);
  const ready = new Promise<void>((resolve) => window.on("readyToShow", resolve));
  await window.load("app://quimbel/");
  await ready;
  ({ browser, page } = await attachToWindow(userData));
}, 20_000);

beforeEach(() => {
  for (const decide of Object.values(policy)) decide.mockReset();
});

afterAll(async () => {
  await browser?.close();
  await desktop?.close();
  foreign?.close();
  for (const cleanup of cleanups.reverse()) await cleanup();
});

describe("the window", { timeout: 15_000 }, () => {
  it("opens at its usual size when its old place can't be seen", async () => {
    await vi.waitFor(() => expect(window.bounds()).toMatchObject({ width: 800, height: 600 }));
  });

  it("runs the bundle's scripts and no other", async () => {
    expect(await page.evaluate("[window.scriptRan, window.inlineRan]")).toEqual([true, undefined]);
  });

  it("carries large files through the bridge unharmed", async () => {
    const file = new Uint8Array(3_000_000).map((_, index) => index % 251);
    desktop.channels.handle(VAULT_IPC.read, (_event, _identity, name) => ({ name, parts: [file, file.slice(0, 5)] }));
    const heard = await page.evaluate(async () => {
      const { name, parts } = (await quimbelNative!.vault.read("v", "big")) as unknown as {
        name: string;
        parts: Uint8Array[];
      };
      return [name, ...parts.map((part) => [part.length, part.at(-1), part.buffer.byteLength])];
    });
    expect(heard).toEqual(["big", [3_000_000, file.at(-1), 3_000_000], [5, 4, 5]]);
  });

  it("gives no other frame a bridge", async () => {
    const { port } = foreign.address() as { port: number };
    const said = await page.evaluate(async (foreignPort) => {
      const heard: unknown[] = [];
      const frames = [
        { srcdoc: "<p>", sandbox: null },
        { src: `http://quimbel.localhost:${foreignPort}/`, sandbox: null },
        { src: "/", sandbox: null },
      ];
      for (const { srcdoc, src } of frames) {
        const frame = document.createElement("iframe");
        if (srcdoc) frame.srcdoc = srcdoc;
        if (src) frame.src = src;
        await new Promise((resolve) => {
          frame.onload = resolve;
          document.body.append(frame);
        });
        try {
          heard.push(typeof (frame.contentWindow as unknown as { quimbelNative: unknown }).quimbelNative);
        } catch {
          heard.push("out of reach");
        }
        frame.remove();
      }
      return heard;
    }, port);
    expect(said).toEqual(["undefined", "out of reach", "undefined"]);
  });

  it.each(["https://away.example/", "mailto:someone@away.example"])(
    "stays on its page when sent to %s",
    async (url) => {
      await page.evaluate("window.stillHere = true");
      await page.evaluate((address) => location.assign(address), url);
      await vi.waitFor(() => expect(policy.mayNavigate).toHaveBeenCalledWith(url));
      expect(await page.evaluate("window.stillHere")).toBe(true);
    },
  );

  it("opens no second window, whichever way the page asks", async () => {
    const opened = await page.evaluate(() => {
      for (const link of document.querySelectorAll("a")) link.click();
      return globalThis.open("/inside", "name");
    });
    expect(opened).toBeNull();
    await vi.waitFor(() => expect(policy.mayOpenPopup).toHaveBeenCalledTimes(3));
    expect(policy.mayOpenPopup.mock.calls).toEqual([
      ["https://aside.example/", ""],
      ["mailto:someone@away.example", ""],
      ["app://quimbel/inside", "name"],
    ]);
    expect(browser.contexts()[0]?.pages()).toHaveLength(1);
  });

  it("opens a sign-in window that goes only where it may", async () => {
    policy.mayOpenPopup.mockReturnValue(true);
    const state = await page.evaluate(async () => {
      const popup = globalThis.open(
        "https://accounts.google.com/start",
        "quimbel-calendar-oauth",
        "popup,noopener=false",
      );
      return popup && { closed: popup.closed };
    });
    expect(state).toEqual({ closed: false });
    expect(policy.mayOpenPopup).toHaveBeenCalledWith("https://accounts.google.com/start", "quimbel-calendar-oauth");
    await vi.waitFor(() => expect(policy.mayPopupNavigate).toHaveBeenCalledWith("https://accounts.google.com/start"));
    await Promise.all((browser.contexts()[0]?.pages() ?? []).slice(1).map((popup) => popup.close()));
  });

  it("comes back after a crash, with its bridge and its limits", async () => {
    const gone = vi.fn();
    const navigated = vi.fn();
    window.on("processGone", gone);
    window.on("navigated", navigated);
    const session = await page.context().newCDPSession(page);
    session.send("Page.crash").catch(() => {});
    await vi.waitFor(() => expect(navigated).toHaveBeenCalledOnce(), 5_000);
    expect(gone).toHaveBeenCalledOnce();
    // The old connection stays with the page that died.
    await browser.close();
    ({ browser, page } = await attachToWindow(userData));
    expect(await page.evaluate(() => typeof quimbelNative?.vault.status)).toBe("function");
    await page.evaluate(() => location.assign("https://away.example/"));
    await vi.waitFor(() => expect(policy.mayNavigate).toHaveBeenCalledWith("https://away.example/"));
  });
});
