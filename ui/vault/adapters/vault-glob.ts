/**
 * A pattern of vault paths: "*" stands for characters of one name, "**" for any, "?" for one. It holds anywhere below a
 * folder, unless it begins with "/"; with "/" at its end it means a folder with all it holds.
 */
export function compileVaultGlob(pattern: string): RegExp {
  const isFolder = pattern.endsWith("/");
  const isAnchored = pattern.startsWith("/");
  const names = pattern.replace(/\/+$/, "").slice(isAnchored ? 1 : 0);
  const expression = names
    .replace(/[.+^${}()|[\]\\]/g, "\\$&")
    .replace(/\*+|\?/g, (sign) => (sign === "?" ? "[^/]" : sign === "*" ? "[^/]*" : ".*"));
  return new RegExp(`${isAnchored ? "^" : "(?:^|/)"}${expression}${isFolder ? "(?:/.*)?" : ""}$`, "s");
}
