/** Limits that the file systems of every platform keep, in UTF-8 bytes. */
export const MAX_PATH_BYTES = 4096;
export const MAX_COMPONENT_BYTES = 255;

export type PortableComponentProblem = "reserved-character" | "trailing-space-or-dot" | "reserved-device-name";

const RESERVED_CHARACTER = /[<>:"|?*\\\u0000-\u001f\u007f]/;
/** Windows keeps these names for devices, whatever extension follows them. */
const DEVICE_NAME = /^(con|prn|aux|nul|(com|lpt)[1-9¹²³])(\..*)?$/is;

/**
 * The path when every device can store and exchange it, else null. This is the rule of what travels between
 * devices and of what is admitted into shared folders; a person's own files may carry any name their system
 * allows, so nothing that opens or saves a local file asks here.
 */
export function validateVaultRelativePath(path: unknown, allowRoot = false): string | null {
  if (typeof path !== "string") return null;
  if (path === "") return allowRoot ? path : null;
  if (path !== path.normalize("NFC") || path !== path.trim()) return null;
  // Drive prefixes need no test of their own: no component may hold a colon.
  if (path.startsWith("/") || path.includes("\\") || utf8Length(path) > MAX_PATH_BYTES) return null;
  for (const component of path.split("/")) {
    // "." and ".." end with a dot, which is no portable name.
    if (component === "" || portableComponentProblem(component) || utf8Length(component) > MAX_COMPONENT_BYTES) {
      return null;
    }
  }
  return path;
}

/** Brings a typed or imported path into canonical form. It may still be no valid path. */
export function normalizeVaultPath(path: string): string {
  return path
    .normalize("NFC")
    .trim()
    .replace(/^\/+/, "")
    .replace(/\/{2,}/g, "/");
}

/**
 * The folder that a setting or a type names, if it lies in the vault and is shown there; else null. Settings travel with
 * a vault that may come from a stranger, and people's folders may carry any name their system allows.
 */
export function folderInVault(value: unknown, allowRoot = false): string | null {
  if (typeof value !== "string") return null;
  const path = normalizeVaultPath(value).replace(/(?<!\/)\/+$/, "");
  if (path === "") return allowRoot ? path : null;
  // Names that begin with a dot are hidden, or lead elsewhere.
  return path.includes("\\") || path.includes("\0") || /(?:^|\/)\./.test(path) ? null : path;
}

export function normalizeVaultFilename(name: string): string {
  return name.normalize("NFC");
}

/**
 * A path put together from link text, without "." and ".." and without a leading "/". Empty when nothing
 * remains or when it would leave the vault.
 */
export function normalizePathSegments(path: string): string {
  const kept: string[] = [];
  for (const segment of path.split("/")) {
    if (segment === "" || segment === ".") continue;
    if (segment !== "..") kept.push(segment);
    else if (kept.pop() === undefined) return "";
  }
  return kept.join("/");
}

/** Why some file system that a vault may be synced to can't store this name, or null. */
export function portableComponentProblem(component: string): PortableComponentProblem | null {
  if (RESERVED_CHARACTER.test(component)) return "reserved-character";
  if (component.endsWith(" ") || component.endsWith(".")) return "trailing-space-or-dot";
  if (DEVICE_NAME.test(component)) return "reserved-device-name";
  return null;
}

export function isPortableVaultPath(path: string): boolean {
  return path.split("/").every((component) => portableComponentProblem(component) === null);
}

/** The name itself when it is portable, else the portable name closest to it. */
export function suggestPortableName(name: string): string {
  if (portableComponentProblem(name) === null) return name;
  const cleaned = name.replace(new RegExp(RESERVED_CHARACTER, "g"), "-").replace(/(?<![ .])[ .]+$/, "");
  if (cleaned === "") return "-";
  return DEVICE_NAME.test(cleaned) ? cleaned.replace(/^[^.]*/, "$&_") : cleaned;
}

export function joinPath(folder: string, name: string): string {
  return folder === "" ? name : `${folder}/${name}`;
}

export function splitPath(path: string): { readonly subdir: string; readonly filename: string } {
  return { subdir: folderOf(path), filename: fileNameOf(path) };
}

/** The folder in which a file or folder lies; empty for the vault's root. */
export function folderOf(path: string): string {
  return path.slice(0, Math.max(0, path.lastIndexOf("/")));
}

export function fileNameOf(path: string): string {
  return path.slice(path.lastIndexOf("/") + 1);
}

const MARKDOWN_ENDING = /\.(?:md|markdown)$/i;

/** Whether a file holds Markdown, as notes do. */
export function isMarkdownPath(path: string): boolean {
  return MARKDOWN_ENDING.test(path);
}

export function withoutMarkdownEnding(path: string): string {
  return path.replace(MARKDOWN_ENDING, "");
}

/**
 * What a vault leaves out whatever its rules say: hidden files and folders, in which this application and others
 * keep their own state, and the folders that development tools and file managers fill.
 */
const NEVER_SHOWN = /(?:^|\/)(?:\.|(?:node_modules|\$recycle\.bin|system volume information)(?:\/|$))/i;

export function isHiddenVaultPath(path: string): boolean {
  return NEVER_SHOWN.test(path);
}

/**
 * The file that some cloud services have here in name only: "a/Plan.md" for "a/.Plan.md.icloud", which stands for it while
 * its content lies elsewhere. Null for all else.
 */
export function fileOfStub(path: string): string | null {
  const [, folder = "", name] = /^(.*\/)?\.([^/]+)\.icloud$/.exec(path) ?? [];
  return name === undefined ? null : folder + name;
}

/** Whether a path is the folder or lies below it. Everything lies below the vault's root. */
export function isInFolder(path: string, folder: string): boolean {
  return folder === "" || path === folder || path.startsWith(`${folder}/`);
}

/**
 * How many bytes a text takes in UTF-8; a lone surrogate counts as the three of its replacement character. Counting
 * takes a tenth of the time that encoding does for something as short as a path.
 */
export function utf8Length(text: string): number {
  let bytes = text.length;
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index);
    if (unit < 0x80) continue;
    if (unit < 0x800) bytes += 1;
    else if (unit >= 0xd800 && unit <= 0xdbff && (text.charCodeAt(index + 1) & 0xfc00) === 0xdc00) {
      bytes += 2;
      index += 1;
    } else bytes += 2;
  }
  return bytes;
}
