import { fileNameOf } from "../../../shared/fs/paths";
import type { MovedText, SeenFile } from "../../records/sync/apply";
import type { ManifestEntry } from "../../records/sync/manifest";
import { isMovableText } from "../../records/sync/path-kinds";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { partLeftIn } from "../apply/note-identity";
import { isHiddenNote } from "../apply/private-note";
import { acceptedContent } from "./accepted-content";
import type { EngineInternals } from "./internals";

/** Where more files have one name, such as a README in each folder, nobody looks which of them has gone. */
const MAX_NAMESAKES = 16;

/** A new file at a path, as far as it may be a text without an id that somebody has moved there. */
export function textAt({ vault }: EngineInternals, path: string, noteId: string | null): MovedText | undefined {
  if (noteId !== null || !isMovableText(path)) return undefined;
  return { name: fileNameOf(path), read: () => readOrNull(vault.fs, path) };
}

/** The files that may have been a text before somebody moved it and wrote in it. */
export function namesakesOf({ manifest }: EngineInternals, text: MovedText | undefined): readonly ManifestEntry[] {
  const known: ManifestEntry[] = [];
  for (const entry of text ? manifest.withName(text.name) : []) {
    if (known.length === MAX_NAMESAKES) return [];
    if (isWithOthers(entry)) known.push(entry);
  }
  return known;
}

/** The same by the number that the storage has for it, whatever name it had. */
export function textsWithNumberOf({ manifest }: EngineInternals, { text, inode }: SeenFile): readonly ManifestEntry[] {
  return text ? [...manifest.withInode(inode)].filter(isWithOthers) : [];
}

/** What only its owner has never goes on as a file that has other words, and may be for everybody. */
function isWithOthers({ serverRevId, staysAt, conflict, mark, isWithdrawn }: ManifestEntry): boolean {
  return serverRevId !== null && staysAt !== null && !conflict && mark !== "secret" && !isWithdrawn;
}

/**
 * Which of these files, which have gone, a new text is: the one that had its name, or has its number, and most of its words.
 * Taken for another file, it would lack what others write in the old one just then.
 */
export async function textMovedFrom(
  engine: EngineInternals,
  { text, inode }: SeenFile,
  gone: readonly ManifestEntry[],
): Promise<ManifestEntry | null> {
  const bytes = text && gone.length > 0 ? await text.read() : null;
  for (const entry of bytes ? gone : []) {
    const before = await acceptedContent(engine, entry.file, entry.serverRevId);
    if (!before || isHiddenNote(text!.name, before) !== isHiddenNote(text!.name, bytes!)) continue;
    // Some storages give the number of a deleted file to the next one.
    const isLikely = inode !== undefined && inode === entry.inode && hasName(entry, text!.name);
    if (partLeftIn(bytes!, before) > (isLikely ? 0 : 0.5)) return entry;
  }
  return null;
}

function hasName({ path, serverPath }: ManifestEntry, name: string): boolean {
  return fileNameOf(path ?? serverPath ?? "") === name;
}
