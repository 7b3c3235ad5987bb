import type { PluginNetworkErrorCode } from "../../shared/bridge/plugin-network";

/** Why a request of a plug-in failed. Its code and reason reach the interface, its message doesn't. */
export class PluginNetworkTransportError extends Error {
  override readonly name = "PluginNetworkTransportError";

  constructor(
    readonly code: PluginNetworkErrorCode,
    readonly reason: string,
    message = "The plugin network request was refused.",
  ) {
    super(message);
  }
}

export function transportFailed(): PluginNetworkTransportError {
  return new PluginNetworkTransportError(
    "transport-unavailable",
    "transport-failed",
    "The plugin network transport failed.",
  );
}
