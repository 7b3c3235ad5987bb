import { UPDATE_IPC } from "../../shared/bridge/channels";
import type { BridgeTransport } from "../../shared/bridge/transport";
import type { PageTransport } from "./page-transport";
import { PLATFORM_CHANNELS } from "./platform-channels";

/** Browser shortcuts that would open or leave something the application doesn't have. */
const BROWSER_KEYS = new Set(["n", "t", "o", "s", "u", "h", "j", "d"]);

/** Makes the page behave as an application's window: no tabs, no second window, no page menu keys. */
export function installWindowBehaviour(
  transport: PageTransport,
  opensPopup: (url: string, frameName: string) => boolean,
): void {
  reportWindowChanges(transport);
  redirectNewWindows(transport, opensPopup);
  keepDroppedFiles();

  // Asking wins the host the time to let the interface save; the user never sees the question.
  addEventListener("beforeunload", (event) => {
    if (transport.hears(UPDATE_IPC.prepareToQuit)) event.preventDefault();
  });

  // Listens last, so a shortcut of the interface's own comes first.
  addEventListener("keydown", (event) => {
    const accelerator = transport.platform === "darwin" ? event.metaKey : event.ctrlKey;
    if (accelerator && !event.altKey && BROWSER_KEYS.has(event.key.toLowerCase())) event.preventDefault();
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
    if (sameWindow && !aside && link.origin === location.origin) return;
    event.preventDefault();
    request(link.href, "");
  };
  addEventListener("click", follow);
  addEventListener("auxclick", follow);
}
