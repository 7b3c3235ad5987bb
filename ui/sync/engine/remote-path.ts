import { validateVaultRelativePath } from "../../../shared/fs/paths";
import type { SuppressionReason } from "../safety/set-aside";
import type { EngineInternals } from "./internals";

/**
 * Why this device takes no file at a path of the server, or null. The server is believed in nothing: neither does a path
 * lead out of the vault, nor to what belongs to this device alone.
 */
export function refusalOfPath(
  { vault, ignoreRules, remote }: Pick<EngineInternals, "vault" | "ignoreRules" | "remote">,
  path: string,
): SuppressionReason | null {
  if (validateVaultRelativePath(path) === null) return "invalid-revision";
  const reason = remote.refusalOf(path);
  if (reason) return reason;
  if (ignoreRules.has(path) || remote.isOfAnother?.(path)) return "custom-ignore";
  return vault.fs.canRepresentPath?.(path) === false ? "unrepresentable-path" : null;
}
