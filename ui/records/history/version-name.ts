import { MAX_COMPONENT_BYTES, utf8Length, validateVaultRelativePath } from "../../../shared/fs/paths";
import { sha256Hex } from "../../../shared/json/digest";
import { HISTORY_FOLDER } from "./constants";

/** What the file name of a History version tells. Times are whole milliseconds since the epoch. */
export type HistoryVersionName =
  | {
      readonly version: "legacy";
      readonly timestamp: number;
      readonly source: string;
      /** The editing session that the version was kept for. */
      readonly sessionId?: string;
    }
  | {
      readonly version: "sync-preimage-v1";
      readonly timestamp: number;
      readonly source: string;
      /** "spi1:" and 64 hexadecimal digits: the kept file that this version was written from. */
      readonly itemId: string;
    };

/** The sources of a text that a note's file didn't take, and of the one that it was made from: both have one session. */
export const UNSAVED_SOURCE = "unsaved";
export const UNSAVED_BASE_SOURCE = "unsaved-base";
export type UnsavedSource = typeof UNSAVED_SOURCE | typeof UNSAVED_BASE_SOURCE;

/** The folder with the versions of a note. Every path into the History starts here. */
export function historyFolder(noteId: string): string {
  return `${HISTORY_FOLDER}/${noteFolderName(noteId)}`;
}

/** A file name that stands for a note's id. */
export function noteFolderName(noteId: string): string {
  // Ids come from people's files. One that no folder can be named after still gets a name of its own.
  const isName = validateVaultRelativePath(noteId) !== null && !noteId.includes("/");
  return isName ? noteId : `id-${sha256Hex(noteId)}`;
}

/** The name of a JSON file that is kept for a note. Its ending may be what makes an id too long for a name. */
export function noteJsonName(noteId: string): string {
  const name = `${noteFolderName(noteId)}.json`;
  return utf8Length(name) <= MAX_COMPONENT_BYTES ? name : `id-${sha256Hex(noteId)}.json`;
}

export function historyVersionPath(noteId: string, name: string): string {
  return `${historyFolder(noteId)}/${name}`;
}

/** Throws a `TypeError` for anything that wouldn't read back. */
export function formatHistoryVersionName(timestamp: number, source: string): string {
  if (!isTime(timestamp) || Number.isNaN(new Date(timestamp).getTime())) {
    throw new TypeError("Invalid History timestamp.");
  }
  if (typeof source !== "string" || !SOURCE.test(source)) throw new TypeError("Invalid History source.");
  const time = new Date(timestamp).toISOString().replaceAll(":", "-");
  return `${time}__${source}.md`;
}

/** Null for a file that is no version; such files are left alone. */
export function parseHistoryVersionName(name: string): HistoryVersionName | null {
  const parts = /^(.+?)__(.+)\.md$/s.exec(name);
  if (!parts) return null;
  const [, time = "", source = ""] = parts;
  const preimage = /^(.*)~spv1~([0-9a-f]{64})$/s.exec(time);
  const timestamp = parseTime(preimage?.[1] ?? time);
  if (timestamp === null) return null;
  if (preimage) return { version: "sync-preimage-v1", timestamp, source, itemId: `spi1:${preimage[2]}` };
  const cut = source.indexOf("--");
  return cut > 0
    ? { version: "legacy", timestamp, source: source.slice(0, cut), sessionId: source.slice(cut + 2) }
    : { version: "legacy", timestamp, source };
}

/** Turns any label into one that can stand in a version's name. */
export function historySourceToken(label: string): string {
  const safe = label.normalize("NFC").replace(/[<>:"|?*\\/\p{Cc}\p{Cs}]/gu, "-") || "-";
  let token = safe;
  while (utf8Length(token) > MAX_TOKEN_BYTES) token = [...token].slice(0, -1).join("");
  return token;
}

/** The hexadecimal digits of an identity such as "spi1:…", or null. */
export function identityDigits(prefix: string, identity: unknown): string | null {
  if (typeof identity !== "string" || !identity.startsWith(`${prefix}:`)) return null;
  const digits = identity.slice(prefix.length + 1);
  return /^[0-9a-f]{64}$/.test(digits) ? digits : null;
}

export function isTime(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

const SOURCE = /^[^/\\\u0000-\u001f\u007f]+$/;
/** Leaves room for the time and the ending, and some to spare. */
const MAX_TOKEN_BYTES = MAX_COMPONENT_BYTES - 120;

function parseTime(text: string): number | null {
  // Only the written form counts: a lenient reader finds a date in names such as "Plan 2", and what has a date
  // is deleted one day.
  if (!/^(\d{4}|\+\d{6})-\d\d-\d\dT\d\d-\d\d-\d\d(\.\d+)?Z$/.test(text)) return null;
  const time = Date.parse(text.replace(/T(\d\d)-(\d\d)-/, "T$1:$2:"));
  return Number.isNaN(time) ? null : time;
}
