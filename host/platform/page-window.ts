import { UPDATE_IPC } from "../../shared/bridge/channels";
import type { BridgeTransport } from "../../shared/bridge/transport";
import type { PageTransport } from "./page-transport";
import { PLATFORM_CHANNELS } from "./platform-channels";

/** Browser shortcuts that would open or leave something the application doesn't have, or close the whole window. */
const BROWSER_KEYS = new Set(["a", "b", "d", "e", "g", "h", "j", "m", "n", "o", "p", "s", "t", "u", "w", "delete"]);
/** Of these the browser only wants the ones with Shift. Without it they belong to the text that has the focus. */
const BROWSER_SHIFT_KEYS = new Set(["a", "b", "m", "delete"]);
/** Help, the next match of the browser's own search, its toolbar and its caret in pages. */
const BROWSER_FUNCTION_KEYS = new Set(["F1", "F3", "F6", "F7"]);

/** Makes the page behave as an application's window: no tabs, no second window, no page menu keys. */
export function installWindowBehaviour(
  transport: PageTransport,
  opensPopup: (url: string, frameName: string) => boolean,
): void {
  reportWindowChanges(transport);
  redirectNewWindows(transport, opensPopup);
  keepDroppedFiles();
  limitMiddleClickPaste();

  // Asking wins the host the time to let the interface save; the user never sees the question.
  addEventListener("beforeunload", (event) => {
    if (transport.hears(UPDATE_IPC.prepareToQuit)) event.preventDefault();
  });

  // Listens last, so a shortcut of the interface's own comes first.
  addEventListener("keydown", (event) => {
    const accelerator = transport.platform === "darwin" ? event.metaKey : event.ctrlKey;
    const key = event.key.toLowerCase();
    const isBrowserKey = BROWSER_KEYS.has(key) && (event.shiftKey || !BROWSER_SHIFT_KEYS.has(key));
    if (BROWSER_FUNCTION_KEYS.has(event.key) || (accelerator && !event.altKey && isBrowserKey)) event.preventDefault();
    // macOS ends the browser itself by these keys; elsewhere it doesn't know them.
    const quits = key === "q" && event.ctrlKey && !event.altKey && !event.shiftKey && !event.metaKey;
    if (quits && transport.platform !== "darwin" && !event.defaultPrevented) transport.send(PLATFORM_CHANNELS.quit);
  });
}

function reportWindowChanges(transport: BridgeTransport): void {
  let last = "";
  const report = () => {
    const focused = document.hasFocus();
    const now = [focused, screenX, screenY, outerWidth, outerHeight].join();
    if (now === last) return;
    last = now;
    transport.send(PLATFORM_CHANNELS.windowChanged, focused);
  };
  let resting: ReturnType<typeof setTimeout> | undefined;
  addEventListener("resize", () => {
    clearTimeout(resting);
    resting = setTimeout(report, 200);
  });
  // No event tells that a window was moved, but the pointer comes back into the page afterwards.
  for (const type of ["load", "focus", "blur", "pointerover"]) addEventListener(type, report, { passive: true });
  // Another program takes the focus from a frame of the page, such as a video, without a word to the page.
  let looking: ReturnType<typeof setInterval> | undefined;
  addEventListener("blur", () => {
    clearInterval(looking);
    if (document.hasFocus()) looking = setInterval(report, 1000);
  });
  addEventListener("focus", () => clearInterval(looking));
}

/** A file that is dropped where nothing takes it would open in a window of its own. */
function keepDroppedFiles(): void {
  const refuse = (event: DragEvent) => {
    if (event.defaultPrevented || !event.dataTransfer?.types.includes("Files")) return;
    const target = event.composedPath()[0];
    if (target instanceof HTMLInputElement && target.type === "file") return;
    // An editor accepts whatever is held over it and decides when it is dropped.
    if (event.type === "dragover" && target instanceof HTMLElement && target.isContentEditable) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = "none";
  };
  addEventListener("dragover", refuse);
  addEventListener("drop", refuse);
}

/**
 * On Linux the browser answers a middle click by pasting the last selection into whatever has the focus, also when the
 * click opened a file of a list. It may do so only where text was pressed that can be edited and nothing else took
 * the press.
 */
function limitMiddleClickPaste(): void {
  let isInText = false;
  const start = () => {
    isInText = false;
  };
  addEventListener("mousedown", start, true);
  addEventListener("mousedown", (event) => {
    const target = event.composedPath()[0];
    isInText = !event.defaultPrevented && target instanceof Element && isEditable(target);
  });
  addEventListener("mouseup", (event) => event.button === 1 && !isInText && event.preventDefault(), true);
}

function isEditable(element: Element): boolean {
  return element instanceof HTMLElement && (element.isContentEditable || element.matches("input, textarea"));
}

/** The browser would give each new page a window of its own, and the host would close it again. */
function redirectNewWindows(transport: BridgeTransport, opensPopup: (url: string, frameName: string) => boolean): void {
  const request = (url: string, frameName: string) => transport.send(PLATFORM_CHANNELS.openWindow, url, frameName);
  const openWindow = window.open.bind(window);
  window.open = (target, frameName = "", features) => {
    const url = target === undefined || target === "" ? "" : new URL(target, document.baseURI).href;
    if (opensPopup(url, frameName)) return openWindow(url, frameName, features);
    if (url !== "") request(url, frameName);
    return null;
  };
  const follow = (event: MouseEvent) => {
    if (event.defaultPrevented || event.button > 1) return;
    const link = event.composedPath().find((node): node is HTMLAnchorElement => node instanceof HTMLAnchorElement);
    if (!link?.href || link.hasAttribute("download")) return;
    const aside = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
    const sameWindow = ["", "_self", "_top", "_parent"].includes(link.target);
    const ownPlace = link.hash !== "" && link.href.replace(/#.*$/s, "") === location.href.replace(/#.*$/s, "");
    if (sameWindow && !aside && ownPlace) return;
    event.preventDefault();
    request(link.href, "");
  };
  addEventListener("click", follow);
  addEventListener("auxclick", follow);
}
