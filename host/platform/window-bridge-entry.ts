import { decideNavigation } from "../navigation-rules";
import { exposeBridge } from "../window-bridge";
import { toAppUrl } from "./origin";
import { installMenu } from "./page-menu";
import { installNotifications } from "./page-notifications";
import { createPageTransport } from "./page-transport";
import { installWindowBehaviour } from "./page-window";

/** Written before this script by the host that injects it. */
declare const QUIMBEL_BRIDGE: {
  readonly origin: string;
  readonly address: string;
  readonly platform: string;
  readonly hasLocalModels: boolean;
  readonly standIn: string | null;
};

// The browser's menu speaks of pages and their addresses. The interface brings menus of its own.
if (window !== window.top) addEventListener("contextmenu", (event) => event.preventDefault());

// The script runs in every frame before the frame's own scripts; only the application's window gets a bridge.
if (window === window.top && location.origin === QUIMBEL_BRIDGE.origin) {
  const transport = createPageTransport(QUIMBEL_BRIDGE.address, QUIMBEL_BRIDGE.platform);
  exposeBridge(
    transport,
    (name, value) => Object.defineProperty(globalThis, name, { value, enumerable: true }),
    QUIMBEL_BRIDGE,
  );
  installWindowBehaviour(transport, (url, frameName) => {
    return decideNavigation(toAppUrl(url), frameName, QUIMBEL_BRIDGE) === "calendar-oauth-popup";
  });
  installNotifications(transport);
  installMenu(transport);
}
