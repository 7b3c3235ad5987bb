import { MAX_COMPONENT_BYTES, MAX_PATH_BYTES, utf8Length, validateVaultRelativePath } from "../../../shared/fs/paths";
import { identityDigits, isTime } from "./version-name";

/** Why the application kept a file: a person deleted it, or something else was written in its place. */
export type KeptCopyCause = "deleted" | "replaced";

/** What the name of a copy in a safety trash tells. */
export type SafetyTrashEntryName =
  | { readonly version: "legacy"; readonly timestamp: number; readonly originalPath: string }
  | {
      readonly version: "kept-v1";
      readonly timestamp: number;
      readonly originalPath: string;
      readonly cause: KeptCopyCause;
      /** The first digits of the SHA-256 of what was written in its place: `contentMark`. */
      readonly replacedBy?: string;
    }
  | {
      readonly version: "sync-preimage-v1";
      readonly timestamp: number;
      readonly originalPath: string;
      /** "spi1:" and 64 hexadecimal digits. */
      readonly itemId: string;
    }
  | {
      readonly version: "sync-conflict-report-v1";
      readonly timestamp: number;
      readonly originalPath: string;
      /** "scr1:" and 64 hexadecimal digits. */
      readonly conflictReportId: string;
    };

/** By so many digits of their SHA-256 the names of copies tell contents apart. */
export function contentMark(sha256: string): string {
  return sha256.slice(0, 16);
}

/** The original path is too long for a copy to be named after it. */
export class SafetyTrashNameTooLongError extends Error {
  override readonly name = "SafetyTrashNameTooLongError";
  constructor() {
    super("The path is too long to keep a copy under it.");
  }
}

/**
 * The name of a copy, relative to the trash folder: one file named after the whole path, or, when that gets too
 * long, a folder of its own that holds the file at its path.
 */
export function formatSafetyTrashEntryName(name: SafetyTrashEntryName): string {
  const { timestamp, originalPath } = name;
  if (typeof timestamp !== "number" || !Number.isFinite(timestamp)) {
    throw new TypeError("Invalid safety-trash timestamp.");
  }
  let prefix = String(timestamp);
  if (name.version === "kept-v1") {
    const { cause, replacedBy } = name;
    prefix += `__${KEPT_MARKER}__${replacedBy === undefined ? cause : `${cause}-${replacedBy}`}`;
  } else if (name.version !== "legacy") {
    const digits =
      name.version === "sync-preimage-v1"
        ? identityDigits("spi1", name.itemId)
        : identityDigits("scr1", name.conflictReportId);
    if (!isTime(timestamp) || validateVaultRelativePath(originalPath) === null || !digits) {
      throw new TypeError("Invalid deterministic safety-trash identity.");
    }
    prefix += `__${MARKERS[name.version]}__${digits}`;
  }
  const flat = `${prefix}__${encodeURIComponent(originalPath)}`;
  if (flat.length <= MAX_COMPONENT_BYTES) return flat;
  const nested = `${prefix}${ENTRY_FOLDER_SUFFIX}/${originalPath}`;
  const fits =
    utf8Length(nested) <= MAX_PATH_BYTES - TRASH_FOLDER_BYTES &&
    originalPath.split("/").every((component) => utf8Length(component) <= MAX_COMPONENT_BYTES);
  if (!fits) throw new SafetyTrashNameTooLongError();
  return nested;
}

/** Null for a file that is no kept copy. */
export function parseSafetyTrashEntryName(name: string): SafetyTrashEntryName | null {
  if (name.includes("/")) {
    const nested = parseNestedSafetyTrashEntryName(name);
    if (!nested) return null;
    const [time = "", marker, digits, ...rest] = nested.prefix.split("__");
    if (marker === undefined) return legacyName(time, nested.originalPath);
    return rest.length > 0 ? null : markedName(time, marker, digits, nested.originalPath);
  }
  const cut = name.indexOf("__");
  if (cut < 0) return null;
  const time = name.slice(0, cut);
  const rest = name.slice(cut + 2);
  try {
    // No encoded path begins with "@", so a marker is never mistaken for one.
    const marked = /^(@[a-z0-9]+)__(.*?)__(.*)$/s.exec(rest);
    if (marked) return markedName(time, marked[1] ?? "", marked[2], decodeURIComponent(marked[3] ?? ""));
    return legacyName(time, decodeURIComponent(rest));
  } catch {
    return null;
  }
}

/** Splits the name of a file that lies in an entry folder. */
export function parseNestedSafetyTrashEntryName(
  name: string,
): { readonly prefix: string; readonly originalPath: string } | null {
  const cut = name.indexOf("/");
  const folder = name.slice(0, Math.max(0, cut));
  const originalPath = name.slice(cut + 1);
  if (!isEntryFolder(folder) || originalPath === "") return null;
  return { prefix: folder.slice(0, -ENTRY_FOLDER_SUFFIX.length), originalPath };
}

/** Whether a folder of the trash holds one kept copy. */
export function isEntryFolder(name: string): boolean {
  return name.length > ENTRY_FOLDER_SUFFIX.length && name.endsWith(ENTRY_FOLDER_SUFFIX) && !name.includes("/");
}

const KEPT_MARKER = "@kept";
const MARKERS = { "sync-preimage-v1": "@spi1", "sync-conflict-report-v1": "@scr1" } as const;
const ENTRY_FOLDER_SUFFIX = ".entry";
/** Room for the trash folder itself in the path of a copy. */
const TRASH_FOLDER_BYTES = 64;

function legacyName(time: string, originalPath: string): SafetyTrashEntryName | null {
  const timestamp = parseMilliseconds(time);
  return timestamp === null ? null : { version: "legacy", timestamp, originalPath };
}

function markedName(
  time: string,
  marker: string,
  digits: string | undefined,
  originalPath: string,
): SafetyTrashEntryName | null {
  const timestamp = parseMilliseconds(time);
  const kept = marker === KEPT_MARKER ? /^(deleted|replaced)(?:-([0-9a-f]{16}))?$/.exec(digits ?? "") : null;
  if (kept && timestamp !== null) {
    const [, cause, replacedBy] = kept;
    return {
      version: "kept-v1",
      timestamp,
      originalPath,
      cause: cause as KeptCopyCause,
      ...(replacedBy !== undefined && { replacedBy }),
    };
  }
  if (!isTime(timestamp) || !/^[0-9a-f]{64}$/.test(digits ?? "")) return null;
  if (validateVaultRelativePath(originalPath) === null) return null;
  if (marker === MARKERS["sync-preimage-v1"]) {
    return { version: "sync-preimage-v1", timestamp, originalPath, itemId: `spi1:${digits}` };
  }
  if (marker === MARKERS["sync-conflict-report-v1"]) {
    return { version: "sync-conflict-report-v1", timestamp, originalPath, conflictReportId: `scr1:${digits}` };
  }
  return null;
}

function parseMilliseconds(text: string): number | null {
  const value = text.trim() === "" ? Number.NaN : Number(text);
  return Number.isFinite(value) ? value : null;
}
