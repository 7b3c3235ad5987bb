import type { DesktopPluginNetworkTransport } from "./plugin-network-transport";

let registered: DesktopPluginNetworkTransport | null = null;

/** To be called when the application starts, where a host resolves names, connects and checks. */
export function registerNativePluginNetworkTransport(transport: DesktopPluginNetworkTransport): void {
  registered = transport;
}

/** Null where a browser has to do. */
export function getNativePluginNetworkTransport(): DesktopPluginNetworkTransport | null {
  return registered;
}
