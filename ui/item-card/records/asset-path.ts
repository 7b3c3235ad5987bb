/**
 * The path of a vault file as a card names it: composed letters, single slashes, none at the start. The empty
 * text when a value is no such path, so that no card reaches outside the vault.
 */
export function cardAssetPath(value: unknown): string {
  if (typeof value !== "string") return "";
  const path = value.normalize("NFC").trim().replace(/\/+/g, "/").replace(/^\//, "");
  if (/[\\\u0000-\u001f\u007f]/.test(path)) return "";
  return path.split("/").some((segment) => segment === "" || segment === "." || segment === "..") ? "" : path;
}
