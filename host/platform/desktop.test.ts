/*
 * Drives a real browser window through the host's own interface and, beside it, through
 * Playwright, which looks at the page from the inside. One desktop, window and page serve all the
 * tests, so each finds the page as the one before left it. A second server on another port plays
 * the foreign sites. Tests that close the driver's connection or lose the page must attach again
 * and replace `browser` and `page`, or the tests after them would talk to a dead connection.
 */
import { once } from "node:events";
import { createServer, type Server } from "node:http";
import path from "node:path";
import type { Browser, Dialog, Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { VAULT_IPC } from "../../shared/bridge/channels";
import { registerAppProtocol } from "../application-scheme";
import type { BrowserWindow } from "./browser-window";
import { startDesktop } from "./desktop";
import type { AppWindow, Desktop, NavigationPolicy, PrivateScheme, WindowOptions } from "./ports";
import { attachToWindow, buildHost, pageTitles, temporaryFolder, testEnvironment } from "./testing";

/**
 * The inline script must be refused and `/page.js` must run; each leaves a mark on `window` that
 * tells. The two links serve the test of second windows.
 */
const START_PAGE = `<!doctype html><html lang="en"><title>Start</title>
  <a target="_blank" href="https://aside.example/">aside</a><a href="mailto:someone@away.example">away</a>
  <script>window.inlineRan = true</script><script src="/page.js"></script></html>`;

/**
 * A function, because the server listens on port 0 and its real port is known only once it does.
 */
const foreignOrigin = () => `http://127.0.0.1:${(foreign.address() as { port: number }).port}`;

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
  // Tells its parent whether it sees a bridge, and which referrer the request came with. The
  // `typeof` runs in the frame, while the referrer is written in here, so a frame answers
  // "undefined no referrer", for example.
  foreign = createServer(({ headers, url }, response) => {
    response.setHeader("Content-Type", "text/html");
    if (url?.endsWith("/sign-in")) {
      // This header cuts the tie between a popup and its opener; a page would then see its popup
      // as closed although it is open.
      response.setHeader("Cross-Origin-Opener-Policy", "same-origin");
      response.end("<title>Sign in</title>");
      return;
    }
    const said = `typeof quimbelNative + " ${headers.referer ?? "no referrer"}"`;
    response.end(`<script>parent.postMessage(${said}, "*")</script>`);
  }).listen(0, "127.0.0.1");
  await once(foreign, "listening");
  const options: WindowOptions = {
    bounds: { x: 5_000, y: 0, width: 900, height: 700 },
    defaultSize: { width: 800, height: 600 },
    minimumSize: { width: 720, height: 520 },
    // False as soon as there is a display, so the old place at x = 5000 counts as out of sight and
    // the default size has to be taken.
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
  const scheme: PrivateScheme = {
    // Wraps the handler on its way to the desktop, so that a test can change single answers by
    // their address.
    handle: (answer) =>
      desktop.scheme.handle(async (request) => {
        const response = await answer(request);
        // The application's policy would keep foreign frames out before they could try anything.
        if (request.url.endsWith("?open")) response.headers.delete("Content-Security-Policy");
        return response;
      }),
  };
  registerAppProtocol(scheme, path.join(host.folder, "app"), null);
  // Matches only addresses under `/embed/`, so that `/page` on the same server shows what happens
  // without the rule.
  desktop.requestHeaders.set(["http://127.0.0.1:*/embed/*"], "Referer", "https://product.example/");
  // The same options as `firstWindow`: this first call takes over the browser that was started
  // early with those.
  window = await desktop.createWindow({ ...options, standIn: foreignOrigin() });
  window.setNavigationPolicy(policy);
  // Listens before loading, as the event could otherwise pass unheard.
  const ready = new Promise<void>((resolve) => window.on("readyToShow", resolve));
  await window.load("app://quimbel/");
  await ready;
  ({ browser, page } = await attachToWindow(userData));
});

// After the reset each decision gives undefined, which counts as a refusal. A test that wants a
// yes has to say so itself.
beforeEach(() => {
  for (const decide of Object.values(policy)) decide.mockReset();
});

// The question marks let this run also when `beforeAll` failed halfway. The folders go last, once
// the browser no longer writes to them.
afterAll(async () => {
  await browser?.close();
  await desktop?.close();
  foreign?.close();
  for (const cleanup of cleanups.reverse()) await cleanup();
});

describe("the window", () => {
  it("opens at its usual size when its old place can't be seen", async () => {
    await vi.waitFor(() => expect(window.bounds()).toMatchObject({ width: 800, height: 600 }));
  });

  it("runs the bundle's scripts and no other", async () => {
    expect(await page.evaluate("[window.scriptRan, window.inlineRan]")).toEqual([true, undefined]);
  });

  it("carries large files through the bridge unharmed", async () => {
    // 251 is prime, so the pattern doesn't line up with blocks of a round size, and a lost or
    // swapped block would show. The last byte is 2,999,999 % 251 = 47.
    const file = new Uint8Array(3_000_000).map((_, index) => index % 251);
    desktop.channels.handle(VAULT_IPC.read, (_event, _identity, name) => ({ name, parts: [file, file.slice(0, 5)] }));
    const heard = await page.evaluate(async () => {
      const { name, parts } = (await quimbelNative!.vault.read("v", "big")) as unknown as {
        name: string;
        parts: Uint8Array[];
      };
      // The buffer's length shows that each part arrives with a buffer of its own: the small one
      // has 5 bytes, not 3,000,000.
      return [name, ...parts.map((part) => [part.length, part.at(-1), part.buffer.byteLength])];
    });
    expect(heard).toEqual(["big", [3_000_000, file.at(-1), 3_000_000], [5, 4, 5]]);
  });

  it("gives no other frame a bridge, and rewrites the headers it was told to", async () => {
    // The ending `?open` makes the wrapper in `beforeAll` drop the content policy.
    await page.goto("http://quimbel.localhost/?open");
    const heard = await page.evaluate(async (origin) => {
      const report = '<script>parent.postMessage(typeof quimbelNative + " inside", "*")</script>';
      const frames = [
        { srcdoc: report },
        { srcdoc: report, sandbox: "allow-scripts" },
        { src: `${origin}/page` },
        { src: `${origin}/embed/video` },
      ];
      const said: unknown[] = [];
      for (const attributes of frames) {
        const frame = document.createElement("iframe");
        for (const [name, value] of Object.entries(attributes)) frame.setAttribute(name, value);
        // Listens before the frame is added, and takes one frame at a time, so that no message is
        // missed and the answers keep the order of `frames`.
        const message = new Promise<MessageEvent>((resolve) => {
          globalThis.addEventListener("message", resolve, { once: true });
        });
        document.body.append(frame);
        said.push((await message).data);
        frame.remove();
      }
      return said;
    }, foreignOrigin());
    expect(heard).toEqual([
      "undefined inside",
      "undefined inside",
      "undefined no referrer",
      "undefined https://product.example/",
    ]);
  });

  it("stays on its page when a script leads elsewhere", async () => {
    // The mark lives in the document and would be gone if another one had taken its place.
    await page.evaluate("window.stillHere = true; location.href = 'https://away.example/'");
    await vi.waitFor(() => expect(policy.mayNavigate).toHaveBeenCalledWith("https://away.example/"));
    expect(await page.evaluate("window.stillHere")).toBe(true);
  });

  it("opens no second window, whichever way the page asks", async () => {
    const opened = await page.evaluate(() => {
      for (const link of document.querySelectorAll("a")) link.click();
      return globalThis.open("/inside", "name");
    });
    expect(opened).toBeNull();
    await vi.waitFor(() => expect(policy.mayOpenPopup).toHaveBeenCalledTimes(3));
    // Links bring an empty frame name. The mail link comes this way too, though it has no target,
    // and the relative address arrives in the application's own scheme.
    expect(policy.mayOpenPopup.mock.calls).toEqual([
      ["https://aside.example/", ""],
      ["mailto:someone@away.example", ""],
      ["app://quimbel/inside", "name"],
    ]);
    expect(browser.contexts()[0]?.pages()).toHaveLength(1);
  });

  it("opens nothing that is dropped beside the places for it", async () => {
    const opened = vi.fn();
    page.context().on("page", opened);
    await page.evaluate(() => {
      document.body.innerHTML = '<p contenteditable="true" style="height: 200px">text</p>';
    });
    const session = await page.context().newCDPSession(page);
    const data = { items: [], files: [import.meta.filename], dragOperationsMask: 1 };
    // 100 lies in the editable paragraph, which is 200 pixels high, and 500 on the bare page below
    // it.
    for (const y of [100, 500]) {
      for (const type of ["dragEnter", "dragOver", "dragOver", "drop"] as const) {
        await session.send("Input.dispatchDragEvent", { type, x: 100, y, data });
      }
    }
    expect(await page.evaluate(() => document.body.textContent)).toBe("text");
    expect(opened).not.toHaveBeenCalled();
  });

  it("opens a sign-in window that goes only where it may, and stays in reach whatever its pages say", async () => {
    policy.mayOpenPopup.mockReturnValue(true);
    policy.mayPopupNavigate.mockReturnValue(true);
    const address = `${foreignOrigin()}/accounts.google.com/sign-in`;
    // One key opens it, the next closes it.
    await page.evaluate((url) => {
      const open = () => {
        const popup = globalThis.open(url, "quimbel-calendar-oauth", "popup,noopener=false");
        const close = () => {
          // The title carries the answer out: by then the driver is gone, and `pageTitles` can
          // still read it.
          document.title = popup?.closed === false ? "It was open" : "It was closed";
          popup?.close();
        };
        // Added while the first key is being handled, so it hears only the next one.
        addEventListener("keydown", close, { once: true });
      };
      addEventListener("keydown", open, { once: true });
    }, address);
    // The keys go through the host's window, since they are needed while no driver is attached.
    // They also give the page the user's gesture that browsers want before a popup.
    const pressKey = () => (window as BrowserWindow).pressKeys({ key: "x", code: "KeyX", keyCode: 88 });
    // The driver would let the new page go before the host has decided.
    await browser.close();
    await pressKey();
    await vi.waitFor(async () => expect(await pageTitles(userData)).toContain("Sign in"));
    expect(policy.mayPopupNavigate).toHaveBeenCalledWith(address);
    await pressKey();
    // The exact list shows both that the popup is gone and that the page saw it open until then.
    await vi.waitFor(async () => expect(await pageTitles(userData)).toEqual(["It was open"]));
    ({ browser, page } = await attachToWindow(userData));
    expect(policy.mayOpenPopup).toHaveBeenCalledWith(address, "quimbel-calendar-oauth");
  });

  it("acts on a menu's item where the user was", async () => {
    const click = vi.fn();
    desktop.menu.set([
      { label: "File", items: [{ label: "Greet", enabled: true, click }] },
      { label: "Edit", items: [{ role: "undo" }, { separator: true }, { role: "selectAll" }] },
    ]);
    await page.evaluate(() => {
      document.body.innerHTML = '<quimbel-menu><button>Menu</button></quimbel-menu><input value="some words">';
      // The input has the focus before the menu opens, and "Select all" must act there although
      // the menu was used in between.
      document.querySelector("input")?.focus();
    });
    const selected = () => page.evaluate(() => String(document.getSelection()));
    const press = async (...keys: string[]) => {
      for (const key of keys) await page.keyboard.press(key);
    };
    await press("F10");
    await page.getByRole("menuitem", { name: "File" }).waitFor();
    await press("e", "ArrowRight", "s", "Enter");
    await vi.waitFor(async () => expect(await selected()).toBe("some words"));
    await press("Alt");
    await page.getByRole("menuitem", { name: "File" }).click();
    await page.getByRole("menuitem", { name: "Greet" }).click();
    await vi.waitFor(() => expect(click).toHaveBeenCalledOnce());
    expect(await page.getByRole("menu").count()).toBe(0);
    const button = page.getByRole("button", { name: "Menu" });
    // Both ways of leaving must give the focus back to the input. End drops the selection first,
    // so that each "!" is added to the words instead of replacing them; two rounds make "some
    // words!!".
    for (const leave of [() => press("Escape"), () => button.click()]) {
      await button.click();
      await page.getByRole("menuitem", { name: "File" }).waitFor();
      await leave();
      expect(await page.getByRole("menu").count()).toBe(0);
      await press("End", "!");
    }
    expect(await page.getByRole("textbox").inputValue()).toBe("some words!!");
  });

  it("stays open when the application could not save and the user wants to stay", async () => {
    const asked = vi.fn(async () => false);
    window.beforeLeave(asked);
    await page.evaluate(() => quimbelNative?.updates.onPrepareToQuit(() => {}));
    // Browsers ask before leaving only on a page that the user has touched.
    await page.mouse.click(5, 5);
    // The first question only tells the host; the second is the user's.
    const questions: Dialog[] = [];
    // With a listener Playwright leaves dialogs open; without one it would dismiss them by itself.
    page.on("dialog", (dialog) => questions.push(dialog));
    // Unlike the driver's plain `page.close()`, this command lets the page ask before it goes.
    await (await page.context().newCDPSession(page)).send("Page.close");
    await vi.waitFor(() => expect(questions).toHaveLength(2));
    await questions[1]?.dismiss();
    expect(asked).toHaveBeenCalledOnce();
    expect(await page.evaluate(() => typeof quimbelNative)).toBe("object");
    // Lets the window go again, or the refusal would still hold in the tests and the cleanup that
    // follow.
    window.beforeLeave(async () => true);
  });

  it("comes back after a crash, with its bridge and its limits", async () => {
    const gone = vi.fn();
    const navigated = vi.fn();
    window.on("processGone", gone);
    window.on("navigated", navigated);
    const session = await page.context().newCDPSession(page);
    // Not awaited, as the page that should answer dies of it; a failure is expected and dropped.
    session.send("Page.crash").catch(() => {});
    await vi.waitFor(() => expect(navigated).toHaveBeenCalledOnce());
    expect(gone).toHaveBeenCalledOnce();
    // The old connection stays with the page that died.
    await browser.close();
    ({ browser, page } = await attachToWindow(userData));
    expect(await page.evaluate(() => typeof quimbelNative?.vault.status)).toBe("function");
    // The policy must be asked for the new page as well, not just for the one that crashed.
    await page.evaluate(() => location.assign("https://away.example/"));
    await vi.waitFor(() => expect(policy.mayNavigate).toHaveBeenCalledWith("https://away.example/"));
  });
});
