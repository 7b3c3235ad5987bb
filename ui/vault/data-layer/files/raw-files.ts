/*
 * Reads and writes vault files by path, for callers that deal in bytes instead of notes. Each
 * operation asks the workspace policy or a read check first, and writes of whole files are also
 * kept away from ink notes and what belongs to them. Writes run through the data layer's locks and
 * synced mutations, and the index is told afterwards. Reads with a limit also make sure that the
 * file stayed the same throughout.
 */
import { isErrorNamed } from "../../../../shared/fs/errors";
import { normalizeVaultPath } from "../../../../shared/fs/paths";
import { hashOf } from "../../../../shared/json/digest";
import { decodeNoteText, decodeUtf8 } from "../../../note/text/decode-utf8";
import { noteTypeOf } from "../../../note/types/type-names";
import { isInkSidecarPath } from "../../../records/ink/note-paths";
import { isNotePath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import { parseNoteFile } from "../notes/note-files";
import { VaultReadError } from "../operations/assets";
import type { RawFileOperations } from "../operations/raw-files";
import { ATTACHED_SIDECAR_SUFFIXES } from "../vault-files";
import { isPlainFile, isSameFile } from "../writing/file-comparison";
import { ifStill, untilReplaced } from "../writing/replacing";

/** A larger file fits into no window's memory beside everything else. */
export const MAX_BOUNDED_READ = 256 * 1024 * 1024;

/** Reads and writes files by their paths. */
export function rawFileOperations(data: DataLayerInternals): RawFileOperations {
  return {
    async readFile(path, options) {
      data._assertDerivedPathRead(path, "read");
      // Without options the whole file is read, with no limit on its size.
      return options ? readBounded(data, path, options.maxBytes, options.signal) : data.fs.read(path);
    },
    async statFile(path) {
      data.workspace.policy.assertCanRead(path, "read");
      const stat = await data.fs.stat(path);
      // Whoever looks for a free name may well hear that nothing is there.
      if (stat) data._assertDerivedPathRead(path, "read");
      return stat;
    },
    async writeFile(path, bytes) {
      data.workspace.policy.assertCanMutate(path, "update");
      data._assertRawInkFileMutation(path, bytes);
      data._assertSharedIncomingNoteIdentity(path, bytes, "update");
      const write = () => {
        // Asked again when the write's turn has come, because the path may have become an ink
        // note's while it waited.
        data._assertRawInkFileMutation(path, bytes);
        return data.fs.write(path, bytes);
      };
      await data._lockedVaultConfigWrite(path, () => data._mutateSynced([path], write));
      data.index.notifyVaultFileChanged(path);
    },
    async allowWriting(path) {
      data.workspace.policy.assertCanMutate(path, "update");
      await data.fs.allowWriting?.(path);
    },
    saveAsUtf8: (path) => saveAsUtf8(data, path),
    async keepLastWords(path, words) {
      // Clearing the words needs no right to change the file; storing some does.
      if (words) data.workspace.policy.assertCanMutate(path, "update");
      await data.fs.keepLastWords?.(path, words);
    },
    async writeFileNew(path, bytes, madeOf) {
      data.workspace.policy.assertCanMutate(path, "create");
      data._assertRawInkFileMutation(path, bytes);
      // Comes before the file exists, so if this fails nothing is written.
      if (madeOf !== undefined) await data.keepAsSecret(path, madeOf, bytes);
      await data._mutateSynced([path], () => data.fs.writeNew(path, bytes));
      data.index.notifyVaultFileChanged(path, "created");
    },
    onVaultFileChange: (path, listener) => data.index.subscribeVaultFile(path, listener),
    _assertRawInkFileMutation: (path, bytes) => assertNoInkFile(data, path, bytes),
  };
}

async function saveAsUtf8(data: DataLayerInternals, path: string): Promise<void> {
  const { fs, index, workspace } = data;
  const write = () =>
    untilReplaced(path, async () => {
      workspace.policy.assertCanMutate(path, "update");
      // Read inside the step, so that a repeated attempt converts what the file holds then and not
      // an older text.
      const old = await fs.read(path);
      // Bytes that already are valid UTF-8 are left as they are, with no copy kept and no write.
      if (decodeUtf8(old) !== null) return;
      const bytes = new TextEncoder().encode(decodeNoteText(old));
      // The condition ties the write to the bytes just read, so a change by another program in
      // between isn't overwritten with a conversion of the older text.
      const [replacedBy, condition] = await Promise.all([hashOf(bytes), ifStill(old)]);
      const reason = "save-as-utf8";
      // The old bytes are handed over before the write. If keeping them fails, the file stays
      // unconverted.
      await data.preserveSyncPreimage({
        path,
        bytes: old,
        source: reason,
        reason,
        retention: "safety-trash",
        replacedBy,
      });
      await data._mutateSynced([path], () => fs.write(path, bytes, condition));
    });
  const note = index.getNoteMetaByPath(path);
  // A note is locked by its id, like its other writes, and any other file by its path.
  await (note ? data._lockedWrite(note.id, write) : data._lockedVaultConfigWrite(path, write));
  index.notifyVaultFileChanged(path);
}

async function readBounded(
  data: DataLayerInternals,
  path: string,
  maxBytes: number,
  signal?: AbortSignal,
): Promise<Uint8Array> {
  // Limits such as 0, 1.5 or NaN are refused, and so is anything above 268,435,456 bytes.
  if (!Number.isSafeInteger(maxBytes) || maxBytes < 1 || maxBytes > MAX_BOUNDED_READ) {
    throw new VaultReadError("size-limit", "The file byte limit is invalid.");
  }
  /** To be called after each wait: file, workspace and caller may all be others by then. */
  const check = () => {
    signal?.throwIfAborted();
    data._assertDerivedPathRead(path, "read");
  };
  const tooLarge = () => new VaultReadError("size-limit", "The file exceeds the preview byte limit.");
  check();
  const before = await data.fs.stat(path);
  check();
  if (!isPlainFile(before)) throw new VaultReadError("unavailable", "The file is unavailable.");
  if (before.size > maxBytes) throw tooLarge();
  const bytes = await data.fs.readBounded(path, maxBytes, signal).catch((error: unknown) => {
    signal?.throwIfAborted();
    // The file can grow after the stat, so a RangeError from the bounded read is reported like a
    // file that was too large from the start. Other errors keep their own form.
    throw isErrorNamed(error, "RangeError") ? tooLarge() : error;
  });
  check();
  const after = await data.fs.stat(path);
  check();
  // The stats must agree and the length must fit the first one, or the bytes could be a mixture of
  // two states of the file.
  if (!isSameFile(before, after) || bytes.length !== before.size) {
    throw new VaultReadError("unavailable", "The file changed or became unavailable during the read.");
  }
  return bytes;
}

const INK_REFUSAL = "Use the ink note API to change an ink wrapper or its owned files.";

function assertNoInkFile(data: DataLayerInternals, given: string, bytes?: Uint8Array): void {
  // All checks below work on the normalized path, so another spelling of the same path is treated
  // alike.
  const path = normalizeVaultPath(given);
  if (path.includes("\0") || path.split("/").some((name) => name === "." || name === "..")) {
    throw new Error("Invalid raw file path.");
  }
  const isInk = (notePath: string) => data.index.getNoteMetaByPath(notePath)?.type === "ink";
  const suffix = ATTACHED_SIDECAR_SUFFIXES.find((ending) => path.toLowerCase().endsWith(ending));
  // For a path made of `notes/a` and a known suffix the stem is `notes/a`, and the notes looked up
  // are `notes/a.md` and `notes/a.markdown`. The suffix matches in any case, while the stem keeps
  // its own.
  const stem = suffix && path.slice(0, -suffix.length);
  if (isInkSidecarPath(path) || isInk(path) || (stem && (isInk(`${stem}.md`) || isInk(`${stem}.markdown`)))) {
    throw new Error(INK_REFUSAL);
  }
  // Looks into the bytes as well, since a new ink note isn't in the index yet and its path alone
  // would not give it away.
  if (bytes && isNotePath(path) && noteTypeOf(parseNoteFile(bytes).frontmatter) === "ink") {
    throw new Error(INK_REFUSAL);
  }
}
