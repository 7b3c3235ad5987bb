/*
 * Gives sync access to the files of a shared workspace, going through the editor's session where a
 * note is open. Editors register one session per note. `withSharedBodySession` then holds back
 * that session's saves, takes the note's lock, reads the file and hands over an access object
 * whose bytes join the file's header with the editor's body.
 */
import { sha256Hex } from "../../../../shared/json/digest";
import { patchNoteFile } from "../../../note/text/note-file";
import type { SharedBodyAccess } from "../../../sync/records/synced-vault";
import { notePath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import type { FeedOperations } from "../operations/lifecycle";
import type { FileBackedBodySession } from "./body-sessions";
import { parseNoteFile } from "./note-files";

type SharedBodyOperations = Pick<
  FeedOperations,
  "registerSharedBodySession" | "withSharedBodySession" | "_sharedBodySessions"
>;

/** Lets sync work on the files of shared notes that are open, without the editor and the file growing apart. */
export function sharedBodySessions(data: DataLayerInternals): SharedBodyOperations {
  const sessions = new Map<string, FileBackedBodySession>();
  data.workspace.onReset((reset) => {
    if (reset === "context") sessions.clear();
  });
  return {
    _sharedBodySessions: sessions,
    registerSharedBodySession(noteId, session) {
      if (data.workspace.context.kind !== "shared-workspace") throw new Error("Shared workspace required");
      if (sessions.has(noteId)) throw new Error("Shared note already has a session");
      sessions.set(noteId, session);
      return () => {
        // After a reset another session may be registered for the note, and a late call of this
        // function must not remove it.
        if (sessions.get(noteId) === session) sessions.delete(noteId);
      };
    },
    async withSharedBodySession(path, work) {
      const meta = data.index.getNoteMetaByPath(path);
      if (!meta) return work(null);
      const session = sessions.get(meta.id);
      // A closed note has no body to merge with, but its file is still locked during the work.
      if (!session) return data._lockedWrite(meta.id, () => work(null));
      const { context } = data.workspace;
      const assertSame = () => {
        if (data.workspace.context !== context || sessions.get(meta.id) !== session) {
          throw new Error("Shared session changed");
        }
      };
      return session.withPersistencePaused(() =>
        data._lockedWrite(meta.id, async () => {
          const file = parseNoteFile(await data.fs.read(notePath(meta)));
          // Pausing, locking and reading all take time, in which the workspace or the session may
          // have been replaced.
          assertSame();
          return work(accessTo(path, session, file, assertSame));
        }),
      );
    },
  };
}

function accessTo(
  path: string,
  session: FileBackedBodySession,
  file: ReturnType<typeof parseNoteFile>,
  assertSame: () => void,
): SharedBodyAccess {
  // Header and raw text come from the file, while the body is asked of the session at each call,
  // so typing done meanwhile is included.
  let { rawText, frontmatter } = file;
  const current = () => new TextEncoder().encode(patchNoteFile(rawText, frontmatter, session.getBody()));
  return {
    path,
    getCurrentBytes() {
      assertSame();
      return current();
    },
    isDirtySinceBase: (hash) => sha256Hex(current()) !== hash,
    applyMergedBytes(bytes) {
      assertSame();
      const merged = parseNoteFile(bytes);
      // Replaced before the body is applied, so that bytes asked for later build on the merged
      // header and not on the old one.
      ({ rawText, frontmatter } = merged);
      session.applyBody(merged.content);
    },
  };
}
