import { isMissingEntryError } from "../../../shared/fs/errors";
import { isMarkdownPath } from "../../../shared/fs/paths";
import { decodeUtf8 } from "../../note/text/decode-utf8";
import { parseFrontmatter } from "../../note/text/frontmatter-reader";
import { patchNoteFile } from "../../note/text/note-file";
import { checkNoteAdmission } from "../../vault/fs/admission";
import type { ApplyResult, RemoteApplyContext } from "../records/apply";
import type { ManifestEntry } from "../records/manifest";
import { isOutdated, LocalFiles } from "./local-files";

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

/** The same for whatever lies at a path now. */
export async function hasPrivateNoteAt(
  context: Pick<RemoteApplyContext, "addressing" | "vault">,
  path: string,
): Promise<boolean> {
  if (context.addressing !== "by-file" || !isMarkdownPath(path)) return false;
  try {
    return isPrivateNote(context, path, await context.vault.fs.read(path));
  } catch (error) {
    if (isMissingEntryError(error)) return false;
    throw error;
  }
}

/**
 * The owner has published a private note on another device, and a shared folder carries it from now on. Here it isn't
 * private any more either, with whatever was written meanwhile. One that was made private only here stays so. Gives what
 * has to be looked at first, if the file isn't as this device thought.
 */
export async function publishHere(
  context: RemoteApplyContext,
  { path, baseBytesRef }: Pick<ManifestEntry, "path" | "baseBytesRef">,
): Promise<Extract<ApplyResult, { kind: "retry" }> | null> {
  const base = path === null || baseBytesRef === null ? null : await context.revisions.getBaseBytes(baseBytesRef);
  if (path === null || base?.kind !== "known" || !base.bytes || !isHiddenNote(path, base.bytes)) return null;
  const local = new LocalFiles(context);
  try {
    await context.vault.inTurn([path], async (open) => {
      const before = await local.read(path, open.get(path));
      const after = withoutMark(before.bytes);
      if (!isHiddenNote(path, before.bytes) || isHiddenNote(path, after)) return;
      await local.write(path, before, after);
      await context.vault.changed(local.changes);
    });
    return null;
  } catch (error) {
    if (isOutdated(error)) return { kind: "retry", look: [path] };
    throw error;
  }
}

function withoutMark(bytes: Uint8Array): Uint8Array {
  const text = decodeUtf8(bytes);
  if (text === null) return bytes;
  const { data, content } = parseFrontmatter(text.replace(/^\ufeff/, ""));
  const { private: _, ...rest } = data;
  return new TextEncoder().encode(patchNoteFile(text, rest, content));
}

/**
 * Whether a file keeps its name, whatever the others call theirs: besides private notes all that was never sent from
 * where its owner collects what comes in.
 */
export async function keepsItsName(
  context: Pick<RemoteApplyContext, "addressing" | "vault" | "isPersonal">,
  { path, serverRevId }: Pick<ManifestEntry, "path" | "serverRevId">,
): Promise<boolean> {
  if (path === null) return false;
  return (serverRevId === null && context.isPersonal?.(path) === true) || hasPrivateNoteAt(context, path);
}
