import { isErrorNamed } from "../../../../shared/fs/errors";
import type { IVaultFs, VaultCondition } from "../../../../shared/fs/types";
import { writeAndLook } from "../../../../shared/fs/write-and-look";
import { readProperties } from "../../../note/properties/read-properties";
import { decodeOtherText, decodeUtf8, withoutByteOrderMark } from "../../../note/text/decode-utf8";
import { isLockedNoteHeader } from "../../../records/locked-notes/locked-note-file";
import type { NoteFileRead } from "../operations/notes";

/** A plain read or write met a note whose text is sealed. */
export class NoteLockedError extends Error {
  override readonly name = "NoteLockedError";
  readonly code = "locked";

  constructor(readonly path?: string) {
    super("This note is locked.");
  }
}

export type ParsedNote = Pick<NoteFileRead, "frontmatter" | "inner" | "content" | "rawText" | "isUtf8">;

/** Reads a note file and takes it apart. A locked note fails with `NoteLockedError`. */
export async function readNoteFile(fs: Pick<IVaultFs, "read" | "stat">, path: string): Promise<NoteFileRead> {
  const [bytes, stat] = await Promise.all([fs.read(path), fs.stat(path)]);
  return { ...parseOpenNote(bytes, path), lastModified: stat?.modifiedAt ?? 0, size: bytes.length };
}

/** The same for whoever has no use for the file's time, which takes a look of its own. */
export async function readNoteText(fs: Pick<IVaultFs, "read">, path: string): Promise<ParsedNote> {
  return parseOpenNote(await fs.read(path), path);
}

function parseOpenNote(bytes: Uint8Array, path: string): ParsedNote {
  const note = parseNoteFile(bytes);
  if (isLockedNoteHeader(note.frontmatter)) throw new NoteLockedError(path);
  return note;
}

export function parseNoteFile(bytes: Uint8Array): ParsedNote {
  const { text: rawText, isUtf8 } = decode(bytes);
  const { own, inner, content } = readProperties(withoutByteOrderMark(rawText));
  return { frontmatter: own, inner, content, rawText, isUtf8 };
}

/**
 * For whoever is about to write the file. People see its letters as they were probably meant, and only they can tell
 * whether that is so: `saveAsUtf8` is for them to choose.
 */
export function assertUtf8({ isUtf8 }: Pick<ParsedNote, "isUtf8">, path: string): void {
  if (isUtf8) return;
  const message = `This file is no UTF-8 text. If you can read all of its letters, write in it and choose “Save as UTF-8”: ${path}`;
  throw Object.assign(new Error(message), { name: "OtherEncodingError" });
}

export function isOtherEncodingError(error: unknown): boolean {
  return isErrorNamed(error, "OtherEncodingError");
}

export interface VerifiedNoteWrite {
  readonly lastModified: number;
  readonly size: number;
  /** The storage has read the file back and found these very bytes. */
  readonly verified: boolean;
}

/** Writes a note's bytes, checked against their SHA-256 where the storage can do that. */
export async function writeNoteBytesVerified(
  fs: Pick<IVaultFs, "write" | "stat" | "writeVerified">,
  path: string,
  bytes: Uint8Array,
  expectedSha256?: string | null,
  condition?: VaultCondition,
): Promise<VerifiedNoteWrite> {
  if (expectedSha256 && fs.writeVerified) {
    const { sha256, modifiedAt, size } = await fs.writeVerified(path, bytes, expectedSha256, condition);
    if (sha256.toLowerCase() !== expectedSha256.toLowerCase()) {
      throw new Error(`Verified note write hash mismatch for ${path}`);
    }
    return { lastModified: modifiedAt, size, verified: true };
  }
  // The file is written, whatever becomes of the question for its time.
  const stat = (await writeAndLook(fs, path, bytes, condition)) ?? (await fs.stat(path).catch(() => null));
  // Another program may have written since. A size that isn't the file's lets whoever looks next read it.
  return { lastModified: stat?.modifiedAt ?? Date.now(), size: bytes.length, verified: false };
}

function decode(bytes: Uint8Array): { readonly text: string; readonly isUtf8: boolean } {
  const text = decodeUtf8(bytes);
  return { text: text ?? decodeOtherText(bytes), isUtf8: text !== null };
}
