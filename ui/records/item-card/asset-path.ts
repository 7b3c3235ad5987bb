import { normalizeVaultPath } from "../../../shared/fs/paths";

/**
 * The path of a vault file as a card names it, or the empty text when a value is no such path: no card reaches
 * outside the vault.
 */
export function cardAssetPath(value: unknown): string {
  const path = typeof value === "string" ? normalizeVaultPath(value) : "";
  if (/[\\\u0000-\u001f\u007f]/.test(path)) return "";
  return path.split("/").some((segment) => segment === "" || segment === "." || segment === "..") ? "" : path;
}
