import { canonicalJson } from "../../../shared/json/canonical-json";
import { isPlainObject } from "../../../shared/json/values";
import type { LinkBinding } from "../../note/links/records";
import type { NoteFrontmatter } from "../../note/text/records";
import { LockedNoteError } from "./locked-note-error";
import {
  LOCKED_NOTE_VERSION,
  type LockedNoteHeader,
  type ParsedLockedNote,
  serializeLockedNoteFile,
} from "./locked-note-file";
import { openEnvelope, type SealOptions, sealEnvelope } from "./sealed-envelope";

/** An unlocked key. Whoever gets one wipes it after use. */
export interface LockerKey {
  readonly keyId: string;
  readonly key: Uint8Array;
}

/** What is sealed in a locked note. */
export interface LockedNotePayload {
  /** The whole note with its own header. */
  readonly markdown: string;
  readonly linkBindings?: readonly LinkBinding[];
}

export interface SealLockedNoteInput {
  readonly header: Pick<LockedNoteHeader, "id" | "type" | "title" | "lockedAssets">;
  readonly extraHeader?: NoteFrontmatter;
  readonly payload: LockedNotePayload;
}

/** The text of a locked note's file. */
export async function sealLockedNote(
  { header, extraHeader = {}, payload }: SealLockedNoteInput,
  { keyId, key }: LockerKey,
  options?: SealOptions,
): Promise<string> {
  const { id, type, title, lockedAssets } = header;
  const complete = { id, type, title, lockedAssets, locked: LOCKED_NOTE_VERSION, lockedKey: keyId };
  const { markdown, linkBindings = [] } = payload;
  const content = { v: LOCKED_NOTE_VERSION, markdown, ...(linkBindings.length > 0 && { linkBindings }) };
  const plaintext = new TextEncoder().encode(JSON.stringify(content));
  const ciphertext = await sealEnvelope(key, plaintext, boundHeader(complete), options);
  plaintext.fill(0);
  return serializeLockedNoteFile({ header: complete, extraHeader, ciphertext });
}

/** Gives what was sealed, or throws a `LockedNoteError`. */
export async function openLockedNote(note: ParsedLockedNote, { keyId, key }: LockerKey): Promise<LockedNotePayload> {
  const { header, ciphertext } = note;
  if (header.locked > LOCKED_NOTE_VERSION || !ciphertext) throw new LockedNoteError("unsupported-version");
  if (header.lockedKey !== keyId) throw new LockedNoteError("wrong-locker");
  let plaintext: Uint8Array;
  try {
    plaintext = await openEnvelope(key, ciphertext, boundHeader(header));
  } catch {
    throw new LockedNoteError("tampered");
  }
  const content = readContent(plaintext);
  if (!isPlainObject(content) || content["v"] !== LOCKED_NOTE_VERSION || typeof content["markdown"] !== "string") {
    throw new LockedNoteError("malformed");
  }
  const { markdown, linkBindings } = content;
  return Array.isArray(linkBindings) ? { markdown, linkBindings } : { markdown };
}

/**
 * What ties a sealed text to its note, so that the texts of two notes can't be exchanged. It holds only what never
 * changes while a note is locked: renaming it or moving its files must not make it unreadable.
 */
function boundHeader({ id, locked, lockedKey }: LockedNoteHeader): Uint8Array {
  return new TextEncoder().encode(canonicalJson({ id, locked, lockedKey }));
}

function readContent(plaintext: Uint8Array): unknown {
  try {
    return JSON.parse(new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(plaintext));
  } catch {
    return null;
  } finally {
    plaintext.fill(0);
  }
}
