import { validateVaultRelativePath } from "../../../shared/fs/paths";
import { isSynced } from "../records/path-kinds";
import type { SuppressionReason } from "../safety/set-aside";
import type { FileSyncEngineOptions } from "./internals";

/**
 * Why this device takes no file at a path of the server, or null. The server is believed in nothing: neither does a path
 * lead out of the vault, nor to what belongs to this device alone.
 */
export function refusalOfPath(
  { vault, isIgnored }: Pick<FileSyncEngineOptions, "vault" | "isIgnored">,
  path: string,
): SuppressionReason | null {
  if (validateVaultRelativePath(path) === null || !isSynced(path)) return "invalid-revision";
  if (isIgnored?.(path)) return "custom-ignore";
  return vault.fs.canRepresentPath?.(path) === false ? "unrepresentable-path" : null;
}
