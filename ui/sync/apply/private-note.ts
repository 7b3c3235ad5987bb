import { fileChangedError } from "../../../shared/fs/errors";
import { isMarkdownPath } from "../../../shared/fs/paths";
import { decodeUtf8 } from "../../note/text/decode-utf8";
import { parseFrontmatter } from "../../note/text/frontmatter-reader";
import { patchNoteFile } from "../../note/text/note-file";
import type { ApplyResult, RemoteApplyContext } from "../../records/sync/apply";
import type { ManifestEntry } from "../../records/sync/manifest";
import { checkNoteAdmission } from "../../vault/fs/admission";
import { agreedBytes } from "../safety/kept-bytes";
import { isOutdated, LocalFiles } from "./local-files";
import { noteIdIn, partLeftIn } from "./note-identity";

/** Whether its owner has said that nobody else may see it. */
export function isHiddenNote(path: string, bytes: Uint8Array): boolean {
  if (!isMarkdownPath(path)) return false;
  const admission = checkNoteAdmission(bytes);
  return !admission.ok && admission.code === "private-note";
}

/**
 * Whether a note never goes to those who share its folder. Such a note keeps its name, whatever they do: a program that
 * still writes to the old one would write private words into the file that has it then.
 */
export function isPrivateNote({ addressing }: Pick<RemoteApplyContext, "addressing">, path: string, bytes: Uint8Array) {
  return addressing === "by-file" && isMarkdownPath(path) && !checkNoteAdmission(bytes).ok;
}

/**
 * The owner has published a private note on another device, and a shared folder carries it from now on. Here it isn't
 * private any more either, with whatever was written meanwhile. One that was made private only here stays so. Gives what
 * has to be looked at first, if the file isn't as this device thought.
 */
export async function publishHere(
  context: RemoteApplyContext,
  entry: ManifestEntry,
): Promise<Extract<ApplyResult, { kind: "retry" }> | null> {
  const { path } = entry;
  const base = path === null ? null : await agreedBytes(context, entry);
  if (path === null || !base || !isHiddenNote(path, base)) return null;
  const isDone = await rewrite(context, path, (bytes) => {
    // Somebody has moved it, and has a new file there. Nobody has said so yet.
    if (entry.noteId !== null && noteIdIn(path, bytes) !== entry.noteId) throw fileChangedError();
    if (isReplaced(path, base, bytes)) return bytes;
    const shown = withoutMark(bytes);
    return isHiddenNote(path, shown) ? bytes : shown;
  });
  return isDone ? null : { kind: "retry", look: [path] };
}

/**
 * The owner has made a note private on another device. Here its file says so, too, from now on: whatever else happens to
 * it, nothing of it leaves. False if something else lies there, or the file isn't as this device thought.
 */
export async function hideHere(context: RemoteApplyContext, path: string, noteId: string | null): Promise<boolean> {
  let isThere = false;
  const isDone = await rewrite(context, path, (bytes) => {
    isThere = isMarkdownPath(path) && noteIdIn(path, bytes) === noteId;
    return isThere && !isHiddenNote(path, bytes) ? withMark(bytes) : bytes;
  });
  return isDone && isThere;
}

/** Takes that back, since the owner had only made it private for a moment. */
export async function showHere(context: RemoteApplyContext, path: string, noteId: string | null): Promise<void> {
  await rewrite(context, path, (bytes) => (noteIdIn(path, bytes) === noteId ? withoutMark(bytes) : bytes));
}

/** Gives a note another text in its turn. False if the file changed or went meanwhile. */
export async function rewrite(
  context: RemoteApplyContext,
  path: string,
  change: (bytes: Uint8Array) => Uint8Array | Promise<Uint8Array>,
): Promise<boolean> {
  const local = new LocalFiles(context);
  try {
    await context.vault.inTurn([path], async (open) => {
      const before = await local.read(path, open.get(path));
      const after = await change(before.bytes);
      if (after === before.bytes) return;
      await local.write(path, before, after);
      await context.vault.changed(local.changes);
    });
    return true;
  } catch (error) {
    if (isOutdated(error)) return false;
    throw error;
  }
}

/**
 * Whether what lies in a private note's place without its mark is that note, and not another one. Somebody may have given
 * it an id meanwhile, or written more.
 */
export function isPublished(path: string, hidden: Uint8Array, shown: Uint8Array): boolean {
  const [noteId, otherId] = [noteIdIn(path, hidden), noteIdIn(path, shown)];
  if (noteId !== null) return noteId === otherId;
  return partLeftIn(shown, hidden) > 0.5;
}

/**
 * Whether a private note seems to have got its id since this version, but is another one in its place: most of its words are new.
 * What its owner publishes isn't that.
 */
export function isReplaced(path: string, before: Uint8Array, hidden: Uint8Array): boolean {
  return noteIdIn(path, hidden) !== noteIdIn(path, before) && partLeftIn(hidden, before) <= 0.5;
}

/** A note's text, whose header says that nobody else may see it. The other way round: `withoutMark`. */
export function withMark(bytes: Uint8Array): Uint8Array {
  return withHeader(bytes, (data) => ({ ...data, private: true }));
}

export function withoutMark(bytes: Uint8Array): Uint8Array {
  return withHeader(bytes, ({ private: _, ...rest }) => rest);
}

type Header = ReturnType<typeof parseFrontmatter>["data"];

function withHeader(bytes: Uint8Array, change: (data: Header) => Header): Uint8Array {
  const patched = (text: string) => {
    const { data, content } = parseFrontmatter(text.replace(/^\ufeff/, ""));
    return patchNoteFile(text, change(data), content);
  };
  const text = decodeUtf8(bytes);
  if (text !== null) return new TextEncoder().encode(patched(text));
  // With two bytes for each letter. In all other encodings, a mark has the same letters, and the rest stays as it is.
  if (bytes[0]! >= 0xfe) return bytes;
  const letters = Array.from(bytes, (byte) => String.fromCharCode(byte)).join("");
  return Uint8Array.from(patched(letters), (letter) => letter.charCodeAt(0));
}
