/** One request of a plug-in. The host accepts exactly these members, so a missing body is `null`. */
export interface PluginNetworkTransportRequest {
  readonly requestId: string;
  readonly url: string;
  readonly method: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: Uint8Array | null;
  readonly timeoutMs: number;
}

export interface PluginNetworkTransportResponse {
  /** 0 when the answer had none. */
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
  /** The decoded body in the order of arrival. */
  readonly bodyChunks: readonly Uint8Array[];
  /** Body bytes as they came off the connection, before decoding. */
  readonly transferBytes: number;
  readonly limitsEnforced: true;
  readonly security: {
    readonly resolvedAddresses: readonly string[];
    readonly connectedAddress: string;
    /** The connection was made by the proxy of the system, which found the host by its name. */
    readonly viaProxy?: boolean;
    readonly tlsHostname: string;
    readonly tlsValidated: boolean;
  };
}

export type PluginNetworkErrorCode = "invalid-input" | "transport-unavailable" | "size-limit" | "timeout" | "cancelled";

export type PluginNetworkReply =
  | { readonly ok: true; readonly response: PluginNetworkTransportResponse }
  | { readonly ok: false; readonly error: { readonly code: PluginNetworkErrorCode; readonly reason: string } };

export interface PluginNetworkBridge {
  request(request: PluginNetworkTransportRequest): Promise<PluginNetworkReply>;
  cancel(requestId: string): Promise<void>;
}
