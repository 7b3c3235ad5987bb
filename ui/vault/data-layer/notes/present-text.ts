/*
 * Finds whoever has the present text of a Markdown file and carries changes to it. `_text` gives
 * an `OpenText` when an editor session is registered for an unlocked note, and otherwise a
 * `ClosedText`; callers use both in the same way. A change to a note with an id waits for its
 * turn, starts from the body that `join` returns, is written by `_doUpdate` and is then reported
 * back through `written`. A file without an id takes the shorter way through `reviseWithoutId`.
 * All registrations sit in one `OpenFiles` map, which a reset of the workspace context empties.
 */
import { fileChangedError } from "../../../../shared/fs/errors";
import { withOwnLineEnds } from "../../../note/text/line-ends";
import type { NoteFrontmatter } from "../../../note/text/records";
import { createIndexChangeBatch } from "../../index/change-batch";
import { fileKeyOf, pathOfFileKey } from "../../index/path-rules";
import type { FileKey } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import type { NoteRevision } from "../operations/notes";
import type { PresentText, TextAuthor, TextChange, TextOperations } from "../operations/texts";
import { reviseBareFile } from "./bare-files";
import type { FileBackedBodySession } from "./body-sessions";
import { inFileTurns } from "./file-turns";
import { requireNote } from "./note-store";
import { OpenFiles } from "./open-files";

/** The texts of all Markdown files, whoever has them at the moment. */
export function textOperations(data: DataLayerInternals): TextOperations {
  const open = new OpenFiles<OpenText>(data.index);
  data.workspace.onReset((reset) => {
    if (reset === "context") open.clear();
  });
  const listeners = new Set<(key: FileKey) => void>();
  // A locked note counts as closed here even while its session is registered. `_isOpenInEditor`
  // asks the map itself and still says true.
  const openText = (key: FileKey) => (data.index.getNoteMeta(key)?.locked ? null : (open.get(key) ?? null));
  return {
    _text(key) {
      const present = data.index.currentKeyOf(key);
      return openText(present) ?? new ClosedText(data, present);
    },
    _reviseInTurn: (...args) => reviseInTurn(data, ...args),
    readText: (key) => data._text(key).read(),
    getOpenBody: (key) => openText(key)?.body ?? null,
    _openTexts: () => open.keys().filter((key) => openText(key) !== null),
    _isOpenInEditor: (key) => open.get(key) !== undefined,
    registerFileBackedReferenceSession(key, session) {
      const text = new OpenText(data, key, session);
      open.set(key, text);
      const stop = session.onTakenIn(() => {
        // Goes over a copy, so a listener may remove itself while being called. The key is looked
        // up each time, as the file may have got an id since it was registered.
        for (const listener of [...listeners]) listener(data.index.currentKeyOf(key));
      });
      return () => {
        stop();
        // Removed by entry and not by key: the key may have changed, and a later session under the
        // same key has to stay.
        open.remove(text);
      };
    },
    onTextTakenIn(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    inFileTurns: (...args) => inFileTurns(data, ...args),
  };
}

/** Nobody has the file open: its text is what it holds. */
class ClosedText implements PresentText {
  readonly isOpen: boolean = false;

  constructor(
    private readonly data: DataLayerInternals,
    private readonly key: FileKey,
  ) {}

  async read(): Promise<string | null> {
    return (await this.data.get(this.key))?.content ?? null;
  }

  revise(change: TextChange, by: TextAuthor): Promise<void> {
    const { data } = this;
    // It may have got an id since.
    const key = data.index.currentKeyOf(this.key);
    const path = pathOfFileKey(key);
    if (path !== null) return reviseWithoutId(data, path, change, by);
    // The editor's saves are paused before the lock is taken, as in `keepPresentVersion`. Keep
    // this order everywhere, so that no two writers wait for each other crosswise.
    return this.pause(() =>
      data._lockedWrite(key, async () => {
        // Checked inside the lock, because the note may have changed while this call waited for
        // it.
        data._assertNoteMutation(requireNote(data, key), "update");
        await reviseInTurn(data, key, change, by);
      }),
    );
  }

  pause<T>(work: () => Promise<T>): Promise<T> {
    return work();
  }

  /**
   * False tells the caller that no editor took the change.
   */
  retype(_change: (body: string) => string): boolean {
    return false;
  }

  join(fileBody: string): string {
    return fileBody;
  }

  written(_body: string, _base: string, _isUndoStep = false): void {}
}

/** An editor has the file open, and what was typed there may not be in the file yet. */
class OpenText extends ClosedText {
  override readonly isOpen = true;

  constructor(
    data: DataLayerInternals,
    key: FileKey,
    private readonly session: FileBackedBodySession,
  ) {
    super(data, key);
  }

  get body(): string {
    return this.session.getBody();
  }

  override async read(): Promise<string> {
    return this.body;
  }

  override pause<T>(work: () => Promise<T>): Promise<T> {
    return this.session.withPersistencePaused(work);
  }

  /**
   * True means that an editor has the text, even when `change` returned the same body and nothing
   * was edited.
   */
  override retype(change: (body: string) => string): boolean {
    const { body } = this;
    const next = change(body);
    if (next !== body) this.session.editBody(next);
    return true;
  }

  /**
   * The body is read only after the session has taken in the file, so it holds both. If the
   * session refuses, the error stops the change before there is a revision to write.
   */
  override join(fileBody: string): string {
    // The watcher may not have told the editor yet what another program wrote.
    if (!this.session.takeInFile(fileBody)) throw fileChangedError();
    return this.body;
  }

  /**
   * `base` is the body that the change started from, as `join` returned it, and not what the
   * editor may hold by now.
   */
  override written(body: string, base: string, isUndoStep = false): void {
    this.session.applyBody(body, base, isUndoStep);
  }
}

/** What a change writes, with the line ends that the text has. */
function changeText(change: TextChange, body: string, frontmatter: NoteFrontmatter): NoteRevision | null {
  // Null and a revision without a body pass through as they are; only a new body has line ends to
  // fit.
  const revision = change(body, frontmatter);
  if (revision?.body === undefined) return revision;
  return { ...revision, body: withOwnLineEnds(body, revision.body) };
}

/**
 * Expects the caller to hold the note's turn, as `revise` does with `_lockedWrite`.
 */
async function reviseInTurn(
  data: DataLayerInternals,
  noteId: string,
  change: TextChange,
  { origin, source = origin ?? "manual", sessionId, batch, preloadedNote, ...options }: TextAuthor,
): Promise<void> {
  // Looked up again in the turn, since an editor may have opened or closed the note during the
  // wait.
  const text = data._text(noteId);
  // Whoever had its turn before may have written, moved or locked the note. An editor takes in no old text.
  const isFresh = !text.isOpen && preloadedNote?.meta === data.index.getNoteMeta(noteId);
  // These three are filled in by the callback and read after the write, so an editor hears of a
  // new body only once `_doUpdate` has succeeded.
  let body = "";
  let newBody: string | undefined;
  let isUndoStep = false;
  await data._doUpdate(noteId, {
    ...options,
    source,
    origin,
    sessionId,
    batch,
    ...(preloadedNote && isFresh && { preloadedNote }),
    revise({ content, frontmatter }) {
      body = text.join(content);
      const revision = changeText(change, body, frontmatter);
      newBody = revision?.body;
      isUndoStep = revision?.isUndoStep === true;
      // With "Text" in the file and "Typed. Text" in the editor, `keepsText` is false even if the
      // change touches properties only.
      return revision && { ...revision, keepsText: body === content };
    },
  });
  if (newBody !== undefined) text.written(newBody, body, isUndoStep);
}

async function reviseWithoutId(
  data: DataLayerInternals,
  path: string,
  change: TextChange,
  { origin, source = origin ?? "manual", batch: given }: TextAuthor,
): Promise<void> {
  // A batch made here is also committed here; a given one is left to its owner.
  const batch = given ?? createIndexChangeBatch(origin);
  let [before, after] = ["", ""];
  await reviseBareFile(data, path, { source, batch }, (body, frontmatter) => {
    const revision = changeText(change, body, frontmatter);
    // Without a new body both are equal, and no heading renames are looked for below.
    [before, after] = [body, revision?.body ?? body];
    return revision;
  });
  if (!given) await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
  if (after !== before) await data._followHeadingRenames(fileKeyOf(path), before, after, origin);
}
