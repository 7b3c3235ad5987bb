import { canonicalizeNetworkAddress, isPublicNetworkAddress } from "../../../../shared/plugin-network/address";
import { PLUGIN_NETWORK_LIMITS } from "../../../../shared/plugin-network/limits";
import {
  type DesktopNetworkResponse,
  type DesktopPluginNetworkTransport,
  PluginTransportError,
} from "../../../platform/desktop/plugin-network-transport";
import { PluginNetworkError } from "./network-error";
import type { SendNetworkRequest } from "./transport";

/** What the host must do by itself before a secret is entrusted to it. */
const CAPABILITIES = ["publicAddressesOnly", "tlsValidation", "manualRedirects", "cookieIsolation"];

/** Sends requests through the host, and checks the proof that comes with each answer. */
export function createNativeSender(transport: DesktopPluginNetworkTransport): SendNetworkRequest {
  if (!CAPABILITIES.every((name) => transport.capabilities[name])) {
    const message = "The registered native transport cannot prove safe connect-time admission.";
    throw unavailable("native-transport-incapable", message);
  }
  return async (request) => {
    const response = await transport.request(request).catch((error: unknown) => {
      if (!(error instanceof PluginTransportError)) throw error;
      throw new PluginNetworkError(error.code, error.reason, error.message);
    });
    verifyNativeTransportProof(response, new URL(request.url).hostname);
    return response;
  };
}

/**
 * Throws unless the answer came from a public address of the host, over a connection that was checked and measured.
 * Behind a proxy only the host's certificate tells who has answered.
 */
export function verifyNativeTransportProof(
  { security, nativeLimits }: Pick<DesktopNetworkResponse, "security" | "nativeLimits">,
  hostname: string,
): void {
  const { resolvedAddresses, connectedAddress, viaProxy, tlsHostname, tlsValidated } = security;
  if (resolvedAddresses.length === 0 || !resolvedAddresses.every(isPublicNetworkAddress)) {
    throw unavailable("native-resolution-denied", "The native transport could not prove a public DNS resolution.");
  }
  const peer = canonicalizeNetworkAddress(connectedAddress);
  const isKnown = resolvedAddresses.some((address) => canonicalizeNetworkAddress(address) === peer);
  if (!viaProxy && (peer === null || !isKnown)) {
    throw unavailable("native-peer-mismatch", "The native transport could not prove the connected peer address.");
  }
  if (tlsValidated !== true || tlsHostname !== hostname) {
    throw unavailable("native-tls-unverified", "The native transport could not prove TLS hostname validation.");
  }
  const limits = ["requestBodyBytes", "transferBytes", "decodedResponseBytes"] as const;
  if (!limits.every((name) => nativeLimits[name] === PLUGIN_NETWORK_LIMITS[name])) {
    throw unavailable("native-stream-limits-unverified", "The native transport could not prove streaming byte limits.");
  }
}

function unavailable(reason: string, message: string): PluginNetworkError {
  return new PluginNetworkError("transport-unavailable", reason, message);
}
