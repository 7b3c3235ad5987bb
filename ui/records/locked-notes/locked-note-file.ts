import { fromBase64, toBase64 } from "../../../shared/base64";
import { parseFrontmatter } from "../../note/text/frontmatter-reader";
import { serializeFrontmatter } from "../../note/text/frontmatter-writer";
import type { FrontmatterValue, NoteFrontmatter } from "../../note/text/records";
import { LockedNoteError } from "./locked-note-error";

/** The version that `locked` names in a file written today. */
export const LOCKED_NOTE_VERSION = 1;

/** What anybody may read of a locked note. */
export interface LockedNoteHeader {
  readonly id: string;
  readonly type: string;
  /** Counts more than the title inside the sealed text: a rename changes only this one. */
  readonly title: string;
  readonly locked: number;
  /** The id of the locker key that sealed the note. */
  readonly lockedKey: string;
  /** Files that the note shows. They stay unencrypted. */
  readonly lockedAssets: readonly string[];
}

export interface ParsedLockedNote {
  readonly header: LockedNoteHeader;
  /** Every other key of the header, kept as it came. */
  readonly extraHeader: NoteFrontmatter;
  /** Null when a newer version wrote the file. */
  readonly ciphertext: Uint8Array | null;
}

/** Whether a header belongs to a locked note. A property called "locked" alone doesn't lock an ordinary one. */
export function isLockedNoteHeader(frontmatter: NoteFrontmatter): boolean {
  const { locked } = frontmatter;
  return Number.isSafeInteger(locked) && (locked as number) >= 1 && Object.hasOwn(frontmatter, "lockedKey");
}

/** Whether a text holds a sealed one, also where its header is damaged, so that it passes for an ordinary note. */
export function holdsSealedText(text: string): boolean {
  return text.includes(ARMOR_BEGIN);
}

/** Takes a locked note's file apart; null for any other text. Throws a `LockedNoteError` for a damaged one. */
export function parseLockedNoteFile(text: string): ParsedLockedNote | null {
  if (!text.startsWith("---")) return null;
  const { data, content } = parseFrontmatter(text);
  if (!isLockedNoteHeader(data)) return null;
  const { id, type, title, locked, lockedKey, lockedAssets } = data;
  if (typeof id !== "string" || id === "" || typeof title !== "string" || typeof lockedKey !== "string") {
    throw new LockedNoteError("malformed", "Locked note header is missing id or title.");
  }
  const header: LockedNoteHeader = {
    id,
    type: typeof type === "string" && type !== "" ? type : "note",
    title,
    locked: locked as number,
    lockedKey,
    lockedAssets: pathsIn(lockedAssets),
  };
  const extraHeader: NoteFrontmatter = Object.create(null);
  for (const [key, value] of Object.entries(data)) if (!HEADER_KEYS.has(key)) extraHeader[key] = value;
  return { header, extraHeader, ciphertext: header.locked > LOCKED_NOTE_VERSION ? null : readArmor(content) };
}

/** The files that a locked note shows: its header lists them, since its words are sealed. */
export function filesOfLockedNote(text: string): readonly string[] {
  const { data } = parseFrontmatter(text);
  return isLockedNoteHeader(data) ? pathsIn(data["lockedAssets"]) : [];
}

function pathsIn(list: unknown): readonly string[] {
  return Array.isArray(list) ? list.filter((path) => typeof path === "string") : [];
}

/** The text of the file. A note of a newer version can't be written again: its sealed text is unknown. */
export function serializeLockedNoteFile({ header, extraHeader, ciphertext }: ParsedLockedNote): string {
  if (!ciphertext) throw new LockedNoteError("unsupported-version", "Cannot serialise a note without ciphertext.");
  const { id, type, title, locked, lockedKey, lockedAssets } = header;
  const frontmatter: Record<string, FrontmatterValue | undefined> = Object.assign(Object.create(null), {
    id,
    type,
    title,
    private: true,
    locked,
    lockedKey,
    ...(lockedAssets.length > 0 && { lockedAssets: [...lockedAssets] }),
  });
  for (const [key, value] of Object.entries(extraHeader)) if (!HEADER_KEYS.has(key)) frontmatter[key] = value;
  const body = [NOTICE, ARMOR_BEGIN, toBase64Lines(ciphertext), ARMOR_END, ""].join("\n");
  return `${serializeFrontmatter(frontmatter)}\n${body}`;
}

const HEADER_KEYS: ReadonlySet<string> = new Set([
  "id",
  "type",
  "title",
  "private",
  "locked",
  "lockedKey",
  "lockedAssets",
]);

const NOTICE = "This note is locked. Open it in Quimbel to read it; changing the text below destroys it.";
// Neither can occur in base64, whatever is sealed.
const ARMOR_BEGIN = "-----BEGIN QUIMBEL LOCKED NOTE-----";
const ARMOR_END = "-----END QUIMBEL LOCKED NOTE-----";
const LINE_LENGTH = 76;

function readArmor(body: string): Uint8Array {
  const begin = body.indexOf(ARMOR_BEGIN);
  const end = body.indexOf(ARMOR_END);
  if (begin < 0 || end < begin) throw new LockedNoteError("malformed", "Locked note has no armored block.");
  try {
    return fromBase64(body.slice(begin + ARMOR_BEGIN.length, end).replace(/\s+/g, ""));
  } catch {
    throw new LockedNoteError("malformed", "Locked note armor is not valid base64.");
  }
}

function toBase64Lines(bytes: Uint8Array): string {
  const text = toBase64(bytes);
  const lines: string[] = [];
  for (let at = 0; at < text.length; at += LINE_LENGTH) lines.push(text.slice(at, at + LINE_LENGTH));
  return lines.join("\n");
}
