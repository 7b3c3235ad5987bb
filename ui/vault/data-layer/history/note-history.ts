/*
 * Writes a note's text, or that of a file beside it, into the note's history. Callers either hand
 * over the text or let it be read from the file at that moment, so the call has to finish before
 * the file is replaced or removed. Each write passes the retention days from the settings.
 */
import { decodeNoteText } from "../../../note/text/decode-utf8";
import { normalizeVersionHistoryRetentionDays } from "../../../records/history/constants";
import { notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import type { SnapshotRule } from "../operations/notes";
import { pathBesideNote } from "../vault-files";

// Keeps what a note held before it is replaced or removed.

export function versionRetentionDays(data: DataLayerInternals): number {
  return normalizeVersionHistoryRetentionDays(data.deps.settings?.get("history.retentionDays"));
}

/** Works without the note's file, and after the note is gone. */
export function keepNoteVersion(data: DataLayerInternals, noteId: string, text: string, source: string): Promise<void> {
  // No rule applies here: a failed write always reaches the caller.
  return data.history.writeHistorySnapshot(noteId, text, source, { retentionDays: versionRetentionDays(data) });
}

export function snapshotNote(
  data: DataLayerInternals,
  noteId: string,
  meta: NoteMeta,
  source: string,
  text?: string,
  rule?: SnapshotRule,
): Promise<void> {
  return keep(rule, async () => {
    // Only a missing text leads to a read; an empty string is kept as it is. The read happens
    // inside keep, so the rule covers its failure too.
    const kept = text ?? (await currentText(data, meta));
    await data.history.writeHistorySnapshot(noteId, kept, source, { retentionDays: versionRetentionDays(data) });
  });
}

export function snapshotNoteForSession(
  data: DataLayerInternals,
  noteId: string,
  meta: NoteMeta,
  source: string,
  sessionId: string,
  text?: string,
  rule?: SnapshotRule,
): Promise<void> {
  return keep(rule, async () => {
    const kept = text ?? (await currentText(data, meta));
    // The session is part of the file name as well: source "edit" in session "s1" gives the tag
    // "edit--s1".
    await data.history.snapshotOncePerSession(noteId, kept, source, sessionId, {
      filenameTag: `${source}--${sessionId}`,
      retentionDays: versionRetentionDays(data),
    });
  });
}

/** Keeps what a file beside a note holds. One that isn't there loses nothing. */
export async function snapshotSidecar(
  data: DataLayerInternals,
  noteId: string,
  meta: NoteMeta,
  source: string,
  suffix: string,
  tag: string,
): Promise<void> {
  const path = pathBesideNote(notePath(meta), suffix);
  if (!(await data.fs.stat(path))) return;
  // The key joins note and suffix, so files with different endings beside one note don't share it.
  // The text is decoded like a note's.
  await data.history.writeHistorySnapshot(noteId, decodeNoteText(await data.fs.read(path)), source, {
    dedupKey: `${noteId}:${suffix}`,
    filenameTag: `${tag}-${source}`,
    retentionDays: versionRetentionDays(data),
  });
}

async function currentText(data: DataLayerInternals, meta: NoteMeta): Promise<string> {
  return decodeNoteText(await data.fs.read(notePath(meta)));
}

/**
 * Without a rule a snapshot is required, and its error stops a caller that awaits it before
 * overwriting. With requireSnapshot false the error is dropped and the caller goes on without a
 * copy.
 */
async function keep({ requireSnapshot = true }: SnapshotRule = {}, write: () => Promise<void>): Promise<void> {
  try {
    await write();
  } catch (error) {
    if (requireSnapshot) throw error;
  }
}
