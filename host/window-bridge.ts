import { APP_INFO_IPC } from "../shared/bridge/channels";
import type { BridgeTransport } from "../shared/bridge/transport";

/** Gives the page its frozen objects, the only way it has to the host. */
export function exposeBridge(transport: BridgeTransport, expose: (name: string, value: unknown) => void): void {
  const appInfo = Object.freeze({ get: () => transport.invoke(APP_INFO_IPC) });
  expose("quimbelNative", Object.freeze({ appInfo }));
}
