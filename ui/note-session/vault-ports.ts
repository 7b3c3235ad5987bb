import { messageOf } from "../../shared/error-message";
import { isErrorNamed } from "../../shared/fs/errors";
import type { LastWords } from "../../shared/fs/last-words";
import { jsonEqual } from "../../shared/json/values";
import { copyTextAction } from "../kit/copy-text-action";
import { JoinedToast } from "../kit/joined-toast";
import type { ToastOptions } from "../kit/toast";
import { ownValue, recordFrom } from "../note/properties/plain-data";
import { withoutByteOrderMark } from "../note/text/decode-utf8";
import { parseFrontmatter } from "../note/text/frontmatter-reader";
import { patchNoteFile } from "../note/text/note-file";
import type { FrontmatterValue, NoteFrontmatter } from "../note/text/records";
import { UNSAVED_BASE_SOURCE } from "../records/history/version-name";
import type { NoteRecord, UpdateOptions } from "../vault/data-layer/operations/notes";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { DiskRetry } from "../vault/data-layer/writing/disk-retry";
import { isFromHere } from "../vault/index/changed-by";
import { fileChangesOf } from "../vault/index/file-changes";
import { notePath, pathOfFileKey } from "../vault/index/path-rules";
import type { NoteMeta } from "../vault/index/records";
import { liveBodyText } from "../vault/live/file-bytes";
import type { LiveDocRegistry } from "../vault/live/live-doc-registry";
import { classifyAcquisitionError } from "./classify-error";
import { NoteFileChangedError } from "./errors";
import { HISTORY_INTERVAL_MS, PERSISTENCE_DEBOUNCE_MS, PERSISTENCE_MAX_WAIT_MS } from "./limits";
import type { FileBackedNote, LostText, NoteSessionPorts, UnsavedNote, UnsavedWords } from "./ports";
import { PrivateTexts } from "./private-texts";
import type { NoteSessionIdentity } from "./records";
import { offerRefusedWords, type RefusedNotes } from "./refused-notes";
import {
  dataLayerOf,
  evaluateAuthority,
  followKey,
  ownDataLayerOf,
  subscribeWorkspaceAuthority,
} from "./workspace-authority";

const CAPABILITIES = Object.freeze({ wholeBodyEdits: true, scopedEdits: true });
const nothing = () => {};

/** When an opened note is looked for again that seems to have no file. */
const MOVE_WAITS_MS = [10, 50, 200, 800];

/** Note sessions over the open vault. Without live documents they save by themselves. */
export function createVaultPorts(
  liveDocs: Pick<LiveDocRegistry, "isLive" | "save"> = { isLive: false, save: (save) => save() },
  refused: Pick<RefusedNotes, "add" | "remove"> = { add: nothing, remove: nothing },
): NoteSessionPorts {
  /** Marks this window's own saves in the feed of changes. */
  const origin = `note-session:${crypto.randomUUID()}`;
  /** What is known of a note, to create it again should another program delete it. */
  const lastSeen = new WeakMap<NoteSessionIdentity, SeenNote>();

  /** The files whose last words the host keeps. */
  const lastWordsAt = new WeakMap<NoteSessionIdentity, string>();
  /** What was handed over last: to seal it takes a moment. */
  const latestWords = new WeakMap<NoteSessionIdentity, UnsavedWords | null>();
  /** The files of locked notes as they were read last: their disk may be away as the words are handed over. */
  const sealedFiles = new WeakMap<NoteSessionIdentity, string>();
  const historyIds = new WeakMap<NoteSessionIdentity, string>();
  const privateTexts = new PrivateTexts();
  /** Also of a note that is gone. */
  const metaOf = (identity: NoteSessionIdentity) =>
    ownDataLayerOf(identity).getFile(identity.noteId) ?? lastSeen.get(identity)?.meta;
  const named = <Note extends FailedNote>(note: Note) => ({ ...note, title: metaOf(note.identity)?.title });
  const unsaved = new JoinedToast((notes: readonly UnsavedNote[]) => describeUnsaved(notes.map(named)));
  const kept = new JoinedToast((notes: readonly FailedNote[]) => describeKept(notes.map(named)));

  /** History keeps one version for each of these: a note that is written in all day has more than one. */
  function historySession(identity: NoteSessionIdentity): string {
    const id = historyIds.get(identity) ?? crypto.randomUUID().slice(0, 8);
    historyIds.set(identity, id);
    return `${id}-${Math.floor(Date.now() / HISTORY_INTERVAL_MS).toString(36)}`;
  }

  async function read(noteId: string, identity: NoteSessionIdentity): Promise<FileBackedNote> {
    const data = dataLayerOf(identity);
    let record = await data.getForEditor(noteId);
    // The file of a note that is just being moved lies at a place of which the index hears next.
    for (const wait of MOVE_WAITS_MS) {
      if (record || !data.getFile(noteId)) break;
      await new Promise((resolve) => setTimeout(resolve, wait));
      record = await data.getForEditor(noteId);
    }
    dataLayerOf(identity);
    const meta = data.getFile(noteId);
    if (!record) {
      throw new Error(meta ? "The note's file can't be read." : `Note not found: ${noteId}`);
    }
    const { frontmatter, rawText, content } = record;
    if (privateTexts.takeIn(identity, record) && meta) see(identity, { meta, frontmatter, rawText });
    return { content, frontmatter: propertyValuesOf(record) };
  }

  function see(identity: NoteSessionIdentity, note: ReadNote): void {
    const last = lastSeen.get(identity) ?? null;
    const { meta, frontmatter, rawText } = last ?? note;
    const before = last?.rawText === note.rawText ? last.before : last && { meta, frontmatter, rawText };
    lastSeen.set(identity, { ...note, before });
  }

  /** A text with the note's header. That of a locked note is on no disk unsealed, also once the note is gone. */
  async function textToKeep(
    data: VaultDataLayer,
    identity: NoteSessionIdentity,
    { text: body, replacedBy }: LostText,
  ): Promise<string> {
    const { noteId } = identity;
    const last = lastSeen.get(identity);
    // The other program may have changed the header, too.
    const isReplaced =
      last && liveBodyText(parseFrontmatter(withoutByteOrderMark(last.rawText)).content) === replacedBy;
    const seen = (isReplaced && last.before) || last;
    // The trash names what is left of a note by its header, and other programs' files may have none.
    const text = seen
      ? fileTextOf({ ...seen, frontmatter: { title: seen.meta.title, ...seen.frontmatter } }, body)
      : body;
    const isLocked = data.getFile(noteId)?.locked || seen?.meta.locked;
    return isLocked ? data.sealNoteText(noteId, text) : text;
  }

  /** Another program that read the note before its properties were changed here may write back the old ones. */
  async function keepOverwrittenProperties(data: VaultDataLayer, identity: NoteSessionIdentity): Promise<void> {
    const seen = lastSeen.get(identity);
    const before = seen?.before;
    if (!before || !data.isOwnWrite(identity.noteId, before.meta.lastModified)) return;
    const isLost = ([key, value]: [string, unknown]) =>
      key !== "updated" && value !== null && !jsonEqual(value, ownValue(seen.frontmatter, key));
    if (!Object.entries(before.frontmatter).some(isLost)) return;
    // What the text has lost is kept by its session.
    const { content } = parseFrontmatter(withoutByteOrderMark(seen.rawText));
    await data.keepNoteVersion(identity.noteId, fileTextOf(before, content), "external-change");
  }

  /** Nothing of a locked note leaves this window unsealed. */
  async function sealedWords(data: VaultDataLayer, identity: NoteSessionIdentity, path: string, text: string) {
    const [typed] = await Promise.all([textToKeep(data, identity, { text }), readSealed(data, identity, path)]);
    return { before: sealedFiles.get(identity) ?? "", typed, isSealed: true };
  }

  async function readSealed(data: VaultDataLayer, identity: NoteSessionIdentity, path: string): Promise<void> {
    const file = await data.readFile(path).catch(() => null);
    if (file) sealedFiles.set(identity, new TextDecoder("utf-8", { ignoreBOM: true }).decode(file));
  }

  const write: NoteSessionPorts["updateFileBackedNote"] = async (noteId, body, identity, { isKnown, recreate }) => {
    const data = dataLayerOf(identity);
    const meta = data.getFile(noteId);
    const seen = lastSeen.get(identity);
    if (!meta && recreate && seen) {
      const { type, subdir, locked } = seen.meta;
      if (locked) {
        await data.recreateLockedNote(noteId, notePath(seen.meta), fileTextOf(seen, body));
        return;
      }
      const { frontmatter, rawText } = seen;
      // Whoever shares the folder may have taken the note out of it, and goes on with it there.
      const isOwn = data.workspaceContext.kind === "personal";
      const id = pathOfFileKey(noteId) === null && { id: isOwn ? noteId : undefined };
      // A file that tells no times was not made today.
      const fields = { created: null, updated: null, ...frontmatter, ...id, title: seen.meta.title };
      const replaces = isOwn ? {} : { replaces: noteId };
      await data.create(type, fields, body, subdir, origin, { madeFrom: rawText, goneSince: Date.now(), ...replaces });
      return;
    }
    const precondition = (fileBody: string) => {
      if (!isKnown(fileBody)) throw new NoteFileChangedError(fileBody);
    };
    if (meta?.locked) {
      await liveDocs.save(() => data.updateFromEditor(noteId, {}, body, { precondition }));
      await readSealed(data, identity, notePath(meta));
      return;
    }
    const author = { origin, sessionId: historySession(identity) };
    const options: UpdateOptions = {
      isTyped: true,
      precondition: (_meta, header, fileBody) => privateTexts.requireKnown(identity, header, fileBody, isKnown),
    };
    await liveDocs.save(() => data.update(noteId, {}, body, "manual", author, options));
    privateTexts.saved(identity, body);
  };

  return {
    isLive: () => liveDocs.isLive,
    registerFileReferenceBodySource(identity, source) {
      const data = dataLayerOf(identity);
      return data.registerFileReferenceBodySource(identity.noteId, source);
    },
    registerFileBackedSession(identity, session) {
      const data = dataLayerOf(identity);
      return privateTexts.register(
        identity,
        session,
        () => read(identity.noteId, identity),
        (given) => data.registerFileBackedReferenceSession(identity.noteId, given),
      );
    },

    getAuthority: (identity) => evaluateAuthority(identity),
    subscribeAuthority: subscribeWorkspaceAuthority,
    isNoteLocked(noteId, identity) {
      try {
        return dataLayerOf(identity).getFile(noteId)?.locked === true;
      } catch {
        return false;
      }
    },

    getOpenTitle(identity) {
      const meta = metaOf(identity);
      return meta && !meta.locked ? meta.title : null;
    },
    getFileBackedCapability: () => CAPABILITIES,
    readFileBackedNote: read,
    async updateFileBackedNote(...change) {
      const [noteId, , identity] = change;
      for (const wait of [...MOVE_WAITS_MS, null]) {
        try {
          await write(...change);
          break;
        } catch (error) {
          // As with a read: another program may just have given the file another name.
          const mayHaveMoved = isErrorNamed(error, "NotFoundError") && dataLayerOf(identity).getFile(noteId);
          if (wait === null || !mayHaveMoved) throw error;
          await new Promise((resolve) => setTimeout(resolve, wait));
        }
      }
      refused.remove(noteId);
    },
    watchFileBackedNote(noteId, callback, identity) {
      const data = dataLayerOf(identity);
      const stopLocked = data.watchLockedForEditor(noteId, (note, about) => {
        const meta = data.getFile(noteId);
        if (!note) return;
        if (meta) see(identity, { meta, ...note });
        callback(note, about);
      });
      let lastRequest = 0;
      const stop = data.onVaultChange((event) => {
        const { fullReset } = event;
        followKey(identity, event);
        const own = identity.noteId;
        const changes = fileChangesOf(event).filter(({ id }) => id === own);
        const last = changes.at(-1);
        if (last?.kind === "deleted") {
          lastRequest += 1;
          callback(null, { internal: isFromHere(last.origin) });
          return;
        }
        // What another program had changed just before a save comes together with that.
        const change = changes.findLast((each) => each.origin !== origin);
        if (!fullReset && !change) return;
        if (data.getFile(noteId)?.locked) return;
        const request = ++lastRequest;
        read(noteId, identity).then(
          (note) => {
            if (request !== lastRequest) return;
            const internal = change !== undefined && isFromHere(change.origin);
            if (!internal) keepOverwrittenProperties(data, identity).catch(console.warn);
            callback(note, { internal });
          },
          // The file may be half written. The next save looks at it again.
          nothing,
        );
      });
      return () => {
        lastRequest += 1;
        stop();
        stopLocked();
      };
    },
    async keepNoteVersion(noteId, lost, identity) {
      const data = ownDataLayerOf(identity);
      await data.keepNoteVersion(noteId, await textToKeep(data, identity, lost), "external-change");
    },
    async keepUnsavedText(noteId, body, identity, run, base) {
      const data = ownDataLayerOf(identity);
      const hasCopy = await data.keepUnsavedText(noteId, await textToKeep(data, identity, { text: body }), run);
      // Of the copy, people hear as it is made: the next start has nothing to offer.
      if (hasCopy) refused.remove(noteId);
      else refused.add(noteId);
      if (base === null) return;
      // The words come first: a disk may have room for one of the two.
      const before = await textToKeep(data, identity, { text: base });
      await data.keepUnsavedText(noteId, before, run, UNSAVED_BASE_SOURCE);
    },
    async keepLastWords(words, identity) {
      latestWords.set(identity, words);
      try {
        const data = ownDataLayerOf(identity);
        const meta = data.getFile(identity.noteId);
        const path = words && meta ? notePath(meta) : null;
        let given: LastWords | null = null;
        if (words && meta && path !== null) {
          const texts = meta.locked ? await sealedWords(data, identity, path, words.typed) : words;
          given = { noteId: identity.noteId, heading: meta.title, ...texts };
        }
        if (latestWords.get(identity) !== words) return;
        const before = lastWordsAt.get(identity);
        if (path === null) lastWordsAt.delete(identity);
        else lastWordsAt.set(identity, path);
        // In this order: the note may have been moved.
        const taken = before !== undefined && before !== path && data.keepLastWords(before, null);
        await Promise.all([taken, path !== null && data.keepLastWords(path, given)]);
      } catch {
        // The save that follows tells of its own failures.
      }
    },
    reportUnsavedNote: (note) => unsaved.add(note.identity.noteId, note),
    reportKeptInHistory(identity, error) {
      const data = ownDataLayerOf(identity);
      // Of a copy outside the shared folder, people hear as it is made.
      if (data.copyOutsideOf(identity.noteId) !== null) return;
      const isOthers = data.workspaceContext.kind === "shared-workspace";
      if (isOthers && classifyAcquisitionError(error) === "missing-note") {
        // The trash of such a folder has none of these words. They are offered now, and not again at the next start.
        refused.remove(identity.noteId);
        offerRefusedWords([identity.noteId], data, nothing, (noteId) => refused.add(noteId)).catch(console.warn);
        return;
      }
      kept.add(identity.noteId, { identity, error });
    },

    createRetry: (retry) => new DiskRetry(retry),
    persistenceDebounceMs: PERSISTENCE_DEBOUNCE_MS,
    persistenceMaxWaitMs: PERSISTENCE_MAX_WAIT_MS,
    // The system's clock may be set while somebody types.
    now: () => performance.now(),
    setTimer: (callback, delayMs) => setTimeout(callback, delayMs),
    clearTimer: (timer) => clearTimeout(timer as ReturnType<typeof setTimeout>),
  };
}

interface ReadNote extends Pick<NoteRecord, "frontmatter" | "rawText"> {
  readonly meta: NoteMeta;
}

/** A note as it was read last, and before that. */
interface SeenNote extends ReadNote {
  readonly before: ReadNote | null;
}

/** The file of a note with another text. Nothing else in it changes. */
function fileTextOf({ frontmatter, rawText }: ReadNote, body: string): string {
  return patchNoteFile(rawText, frontmatter, body);
}

/** The header of a note, from the record that the data layer made of it. */
function propertyValuesOf(record: NoteRecord): NoteFrontmatter {
  const values: [string, FrontmatterValue][] = [];
  for (const key of record.frontmatterKeys) {
    const value = Object.hasOwn(record.customProperties, key)
      ? record.customProperties[key]
      : Object.hasOwn(record, key)
        ? (record[key as keyof NoteRecord] as FrontmatterValue | undefined)
        : undefined;
    if (value !== undefined) values.push([key, value]);
  }
  return recordFrom(values);
}

type FailedNote = Pick<UnsavedNote, "identity" | "error">;

interface Named {
  readonly title: string | undefined;
}

function describeUnsaved(notes: readonly (UnsavedNote & Named)[]): ToastOptions {
  const [only] = notes;
  const isOne = notes.length === 1;
  const text = () =>
    isOne ? only!.getText() : notes.map((note) => `${nameOf(note)}\n\n${note.getText()}`).join("\n\n");
  return {
    message: isOne
      ? `${nameOf(only!)} is not saved yet. Its text is kept while this window is open.`
      : `${notes.length} notes are not saved yet. Their texts are kept while this window is open.`,
    detail: reasonsOf(notes),
    action: {
      label: "Try again",
      onClick: () => {
        for (const { retry } of notes) retry();
      },
    },
    secondaryAction: copyTextAction(text),
  };
}

function describeKept(notes: readonly (FailedNote & Named)[]): ToastOptions {
  // The History of a note that is gone can't be opened.
  if (notes.every(({ error }) => classifyAcquisitionError(error) === "missing-note")) {
    const message =
      notes.length === 1
        ? `${nameOf(notes[0]!)} was deleted while you wrote in it. The trash has it, with your last words.`
        : `${notes.length} notes were deleted while you wrote in them. The trash has them, with your last words.`;
    const which = { label: "Which?", text: notes.map(nameOf).join("\n") };
    return notes.length === 1 ? { message } : { message, detail: which };
  }
  const message =
    notes.length === 1
      ? `${nameOf(notes[0]!)} could not be saved. Your last words are in its History.`
      : `${notes.length} notes could not be saved. Your last words are in their History.`;
  return { message, detail: reasonsOf(notes) };
}

function reasonsOf(notes: readonly (FailedNote & Named)[]): { readonly label: string; readonly text: string } {
  if (notes.length === 1) return { label: "Why?", text: messageOf(notes[0]!.error) };
  const lines = notes.map((note) => `${nameOf(note)}: ${messageOf(note.error)}`);
  return { label: "Which?", text: lines.join("\n") };
}

function nameOf({ title }: Named): string {
  return title ? `“${title}”` : "A note";
}
