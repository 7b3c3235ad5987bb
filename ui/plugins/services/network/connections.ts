/*
 * Turns a connection id into its declaration, and a declaration into the origin to contact. The
 * origin is either fixed in the manifest or read from a setting at each call, so a changed setting
 * shows at the next resolution. Both ways pass the same host name check, and each failure is a
 * PluginNetworkError with its own reason.
 */
import { parseIpv4, parseIpv6 } from "../../../../shared/plugin-network/address";
import type { PluginManifestV2 } from "../../../records/plugin-api/manifest";
import type { NetworkConnectionDeclaration } from "../../../records/plugin-api/network-connections";
import type { StorageSession } from "../../contracts/sessions";
import { PluginNetworkError } from "./network-error";

/** Whether a name can be one of the public internet. Its addresses are judged when somebody connects. */
export function isPublicHostName(hostname: string): boolean {
  const host = hostname.toLowerCase();
  if (host.length > 253 || host === "localhost" || /\.(?:localhost|local)$/.test(host)) return false;
  if (parseIpv4(host) || parseIpv6(host)) return false;
  // Each label has 1 to 63 characters (1 + 61 + 1) and no hyphen at either end. An empty label
  // fails, so "a..b" and a name with a trailing dot are refused.
  return host.split(".").every((label) => /^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/.test(label));
}

export function findConnectionDeclaration(
  manifest: Pick<PluginManifestV2, "network">,
  connectionId: string,
): NetworkConnectionDeclaration {
  const declaration = manifest.network?.find(({ id }) => id === connectionId);
  if (declaration) return declaration;
  const message = "The named plugin connection is not declared.";
  throw new PluginNetworkError("permission-denied", "connection-undeclared", message);
}

/** The exact origin that a connection leads to now. */
export async function resolveConnectionOrigin(
  declaration: NetworkConnectionDeclaration,
  settings: Pick<StorageSession["settings"], "get">,
): Promise<string> {
  // A fixed origin is returned as the manifest spells it; only its host name is parsed and checked
  // here.
  if (declaration.originSetting === undefined) {
    if (isPublicHostName(new URL(declaration.origin).hostname)) return declaration.origin;
    const message = "The declared connection doesn't lead to the public internet.";
    throw new PluginNetworkError("invalid-input", "destination-denied", message);
  }
  const value = await settings.get(declaration.originSetting).catch(() => {
    const message = "The connection origin setting is unavailable.";
    throw new PluginNetworkError("workspace-unavailable", "origin-setting-unavailable", message);
  });
  // People may paste the address of a page; what they approve is where it lies.
  const url = typeof value === "string" ? URL.parse(value) : null;
  const isPlain = url?.protocol === "https:" && url.username === "" && url.password === "";
  if (isPlain && isPublicHostName(url.hostname)) return url.origin;
  const message = "The connection requires a valid HTTPS origin without credentials.";
  throw new PluginNetworkError("permission-denied", "origin-setting-invalid", message);
}
