import { validateVaultRelativePath } from "../../../shared/fs/paths";

/**
 * The path itself when a file of a plug-in's package can lie there on every device, else null. The manifest is
 * no such file, and none may carry its name.
 */
export function canonicalPluginPath(value: unknown): string | null {
  const path = validateVaultRelativePath(value);
  return path?.split("/").includes("manifest.json") ? null : path;
}
