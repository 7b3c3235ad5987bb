import path from "node:path";

/**
 * The vault path in the form that the host works with. Unlike the shared rule for typed paths, this one repairs
 * nothing: what isn't a clean path inside the vault is refused. The empty path names the vault's folder.
 */
export function normalizeVaultPath(value: unknown, allowRoot = false): string {
  if (typeof value !== "string") throw new TypeError("Vault path must be a string.");
  if (value.includes("\0")) throw new TypeError("Vault path cannot contain NUL.");
  // Elsewhere a name may hold a backslash, and people's files do.
  if (path.sep === "\\" && value.includes("\\")) throw new TypeError("Vault paths must use POSIX separators.");
  if (path.isAbsolute(value) || path.posix.isAbsolute(value)) throw new TypeError("Vault path must be relative.");
  if (value === "") {
    if (allowRoot) return value;
    throw new TypeError("Vault path must identify an entry.");
  }
  if (value.split("/").some((segment) => segment === "" || segment === "." || segment === "..")) {
    throw new TypeError("Vault path must be normalized and remain inside the vault.");
  }
  return value.normalize("NFC");
}
