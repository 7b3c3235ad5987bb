import { exposeBridge } from "../window-bridge";
import { createPageTransport } from "./page-transport";

/** Filled in by the host when it injects this script. */
declare const QUIMBEL_BRIDGE: { readonly origin: string; readonly address: string; readonly platform: string };

// The script runs in every frame before the frame's own scripts; only the application's window gets a bridge.
if (window === window.top && location.origin === QUIMBEL_BRIDGE.origin) {
  exposeBridge(createPageTransport(QUIMBEL_BRIDGE.address, QUIMBEL_BRIDGE.platform), (name, value) => {
    Object.defineProperty(globalThis, name, { value, enumerable: true });
  });
}
