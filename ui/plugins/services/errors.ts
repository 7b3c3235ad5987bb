/*
 * Turns failures from storage, the vault and the workspace into errors with a code that plug-ins
 * may see. `toPluginError` goes from known classes to looser signs, and the first match wins. What
 * matches nothing becomes “internal”. `pluginError` builds the results, and other services use it
 * to refuse input.
 */
import { isErrorNamed } from "../../../shared/fs/errors";
import { PLUGIN_ERRORS, type PluginErrorCode } from "../../records/plugin-api/error-codes";
import { PluginStorageError } from "../../records/plugin-services/storage-document";
import { VaultReadError } from "../../vault/data-layer/operations/assets";
import { WorkspacePolicyError } from "../../vault/data-layer/workspace/workspace-context";
import { WorkspaceScopeError } from "../../vault/data-layer/workspace-scope";
import { PluginContributionError, PluginHostError } from "../contracts/errors";

/** What a plug-in is told of a failure: a code of the contract, and nothing of the application's own words. */
export function toPluginError(error: unknown): Error {
  if (error instanceof PluginHostError || error instanceof PluginContributionError) return error;
  if (error instanceof PluginStorageError) {
    // A code that ends in “-limit” means too much data; the others count as wrong input.
    const isTooMuch = /-limit$/.test(error.code);
    return pluginError(isTooMuch ? "size-limit" : "invalid-input", error.message);
  }
  if (error instanceof WorkspaceScopeError) {
    return pluginError("workspace-unavailable", "The active workspace changed during the plugin operation.");
  }
  if (error instanceof VaultReadError) return assetError(error);
  if (isErrorNamed(error, "AbortError")) return pluginError("cancelled");
  if (error instanceof WorkspacePolicyError) return pluginError("permission-denied");
  // Goes by the wording alone, so it must stay below the checks by class, whose messages might
  // hold the same words.
  if (error instanceof Error && /not found/i.test(error.message)) {
    return pluginError("not-found", "The requested note was not found.");
  }
  return pluginError("internal", "The plugin data operation failed.", error);
}

function assetError({ code, message }: VaultReadError): PluginHostError {
  switch (code) {
    case "cancelled":
    case "size-limit":
      return pluginError(code, message);
    case "invalid-path":
    case "type-mismatch":
      return pluginError("invalid-input", message);
    // All other codes get the same words, so a plug-in can't tell them apart.
    default:
      return pluginError("not-found", "The requested indexed asset is unavailable.");
  }
}

export function pluginError(
  code: PluginErrorCode,
  message: string = PLUGIN_ERRORS[code].message,
  cause?: unknown,
): PluginHostError {
  // Without a cause no options are passed, so the error gets no empty `cause` property.
  return new PluginHostError(code, message, cause === undefined ? undefined : { cause });
}
