import { fileChangedError } from "../../../../shared/fs/errors";
import { diffTextToEdits } from "../../../note/text/diff-text";
import type { NoteFrontmatter } from "../../../note/text/records";
import type { IndexChangeBatch } from "../../index/changes";
import { applyTextEdits } from "../../live/text-edits";
import type { DataLayerInternals } from "../internals";
import type { NoteRevision, UpdateOptions } from "../operations/notes";
import type { FileBackedBodySession } from "./body-sessions";

/** Runs `work` in the note's turn, while an editor that has it open saves nothing. Not to be called in a turn. */
export function inBodyTurn<T>(data: DataLayerInternals, noteId: string, work: () => Promise<T>): Promise<T> {
  const session = data._openBodySession(noteId);
  const run = () => data._lockedWrite(noteId, work);
  return session ? session.withPersistencePaused(run) : run();
}

export interface ReviseOptions extends Pick<UpdateOptions, "preloadedNote" | "skipSnapshot" | "syncCommitOptions"> {
  /** Names the change in the feed, and in History without a `source`. */
  readonly origin: string | undefined;
  readonly source?: string;
  readonly sessionId?: string | undefined;
  readonly batch?: IndexChangeBatch | undefined;
}

/**
 * Changes a note from what it holds, with what is typed in an open editor, which then takes the change over. `revise`
 * runs again when another program comes in between. To be called in `inBodyTurn`.
 */
export async function reviseNote(
  data: DataLayerInternals,
  noteId: string,
  { origin, source = origin ?? "manual", sessionId, batch, ...options }: ReviseOptions,
  revise: (body: string, frontmatter: NoteFrontmatter) => NoteRevision | null,
): Promise<void> {
  const session = data._openBodySession(noteId);
  let body = "";
  let newBody: string | undefined;
  await data._doUpdate(noteId, {}, undefined, source, origin, sessionId, batch, {
    ...options,
    revise({ content, frontmatter }) {
      body = session ? joinedBody(session, content) : content;
      const change = revise(body, frontmatter);
      newBody = change?.body;
      return change && { ...change, keepsText: body === content };
    },
  });
  if (newBody === undefined) return;
  session?.applyBody(newBody, body);
  session?.markPersisted?.(newBody);
}

/** The same for a change of the body alone. */
export function reviseBody(
  data: DataLayerInternals,
  noteId: string,
  change: (body: string) => string,
  origin: string,
): Promise<void> {
  return reviseNote(data, noteId, { origin }, (body) => {
    const next = change(body);
    return next === body ? null : { body: next };
  });
}

/** The text of an open note, once it has taken in what its file holds. The watcher may not have told it yet. */
export function joinedBody(session: FileBackedBodySession, fileBody: string): string {
  if (session.takeInFile?.(fileBody) === false) throw fileChangedError();
  return session.getBody();
}

/** Changes the body of a live note in small edits. False when the note isn't live. */
export async function editLiveBody(
  data: DataLayerInternals,
  noteId: string,
  edit: (body: string) => string,
  origin: string,
): Promise<boolean> {
  if (!data.live.openLiveDoc || !data.live.isNoteOpenLive(noteId)) return false;
  const { ydoc, body, release } = await data.live.openLiveDoc(noteId);
  try {
    const text = body.toString();
    ydoc.transact(() => applyTextEdits(body, diffTextToEdits(text, edit(text))), origin);
  } finally {
    release();
  }
  return true;
}
