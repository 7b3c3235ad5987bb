import type { DesktopNetworkRequest } from "../../../platform/desktop/plugin-network-transport";

export interface TransportResponse {
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
  /** Whoever leaves it early lets go of the rest. */
  readonly body: AsyncIterable<Uint8Array> | Iterable<Uint8Array>;
  /** Lets go of a body that nobody has begun to read. */
  discard?(): void;
}

/** Sends one request, with no cookies, and follows no redirect. */
export type SendNetworkRequest = (request: DesktopNetworkRequest) => Promise<TransportResponse>;

/** What carries the requests to an approved origin. Throws when nothing does. */
export type ChooseTransport = (origin: string) => SendNetworkRequest;
