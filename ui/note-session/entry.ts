/*
 * Reads a note once, puts its text into a Yjs document and holds that document, the authority and
 * the properties for the leases on it. The constructor starts the work, and `ready` settles with
 * the opened parts or with the error. While opening, what has to be undone goes onto a cleanup
 * list, which `dispose` runs backwards, both after a failed start and at the end of a session.
 * Reported authority and paused input meet in `applyAuthority`, so that subscribers hear of one
 * combined state.
 */
import * as Y from "yjs";
import { jsonEqual } from "../../shared/json/values";
import { copyPlain, deepFreeze, emptyRecord } from "../note/properties/plain-data";
import type { NoteFrontmatter } from "../note/text/records";
import { liveBodyText } from "../vault/live/file-bytes";
import { isWrittenOrigin } from "../vault/live/transaction-origins";
import { asAcquisitionError } from "./classify-error";
import type { ClosedNotes } from "./closed-notes";
import { NoteSessionReadOnlyError, NoteSessionReleasedError } from "./errors";
import { FileBacking } from "./file-backing";
import type { LeaseRecord } from "./lease-record";
import type { LeftTexts } from "./left-texts";
import { Listeners } from "./listeners";
import type { FileBackedNote, NoteReferenceBodySource, NoteSessionPorts } from "./ports";
import type {
  NotePropertySnapshot,
  NoteSessionAuthority,
  NoteSessionCapabilities,
  NoteSessionIdentity,
  NoteSessionMode,
} from "./records";
import { SessionBody } from "./session-body";

/**
 * A start goes from "starting" over "reading-file" to "open". One that fails is "released" for a
 * moment, as `dispose` sets that, and then "failed"; one that was called off stays "released".
 */
export type NoteSessionState = "starting" | "reading-file" | "open" | "closing" | "failed" | "released";

/** What `start` made of the entry: the parts that a lease works on. */
export interface OpenedNote {
  readonly capabilities: NoteSessionCapabilities;
  readonly body: SessionBody;
  readonly file: FileBacking;
}

const STARTING: NoteSessionAuthority = Object.freeze({ status: "read-only", readOnly: true, reason: "starting" });
const STORAGE_SWITCH = "storage-switch";

/** One open note, shared by all its leases. */
export class NoteSessionEntry {
  state: NoteSessionState = "starting";
  opened: OpenedNote | null = null;
  readonly authorityChanges = new Listeners<NoteSessionAuthority>();
  readonly propertyChanges = new Listeners<NotePropertySnapshot>();
  authority: NoteSessionAuthority = STARTING;
  properties: NotePropertySnapshot = Object.freeze({ revision: 0, values: Object.freeze(emptyRecord<never>()) });
  /** Also those that wait for the start. */
  readonly leases = new Set<LeaseRecord>();
  readonly ready: Promise<OpenedNote>;
  private inputPaused = false;
  /**
   * The authority as last reported, held while the pause shows its own in place of it.
   */
  private authorityToRestore: NoteSessionAuthority | null = null;
  private readonly cleanups: (() => void)[] = [];

  constructor(
    private readonly keyOf: (identity: NoteSessionIdentity) => string,
    readonly identity: NoteSessionIdentity,
    private readonly ports: NoteSessionPorts,
    private readonly leftTexts: LeftTexts,
    private readonly closedNotes: ClosedNotes,
    inputPaused: boolean,
    /** All that was due is saved, or can't be. */
    private readonly onRest: (entry: NoteSessionEntry) => void,
  ) {
    this.inputPaused = inputPaused;
    // Deferred to a microtask, so that the ports aren't called before the constructor has returned
    // and the creator can add its lease.
    this.ready = Promise.resolve().then(() => this.start());
    // Each acquisition reports the failure itself.
    this.ready.catch(() => {});
  }

  /** By which it is found. A file that was opened without an id may have got one since, or another name. */
  get key(): string {
    return this.keyOf(this.identity);
  }

  get isDisposed(): boolean {
    return this.state === "released" || this.state === "failed";
  }

  get mode(): NoteSessionMode {
    return this.ports.isLive() ? "live" : "file-backed";
  }

  /** Refuses an edit of somebody who may not make it now. */
  assertWritable(intent: "user" | "programmatic" = "user"): void {
    // A pause stops programmatic edits too, whereas a read-only authority stops just those of the
    // user.
    if (this.inputPaused) throw new NoteSessionReadOnlyError(STORAGE_SWITCH);
    if (intent !== "programmatic" && this.authority.readOnly) throw new NoteSessionReadOnlyError(this.authority.reason);
  }

  setInputPaused(paused: boolean): void {
    if (this.inputPaused === paused) return;
    // Pausing a writable note shows "storage-switch" and sets "writable" aside; resuming finds it
    // here and applies it again. Taking `authority` alone would bring back the pause's own
    // read-only state. An authority reported during the pause replaces the one set aside, so it's
    // the newest that returns.
    const current = this.authorityToRestore ?? this.authority;
    this.inputPaused = paused;
    this.authorityToRestore = null;
    this.applyAuthority(current);
  }

  dispose(): void {
    if (this.isDisposed) return;
    // Set before the cleanups run, so that an authority or properties arriving from one of them
    // are ignored.
    this.state = "released";
    // Backwards, so that the registrations go first, then the backing and the body, and the
    // document is kept or destroyed after those who use it. One cleanup that throws doesn't hold
    // up the rest.
    for (const cleanup of this.cleanups.splice(0).reverse()) {
      try {
        cleanup();
      } catch (error) {
        console.error("A note session did not end cleanly:", error);
      }
    }
  }

  private async start(): Promise<OpenedNote> {
    try {
      return await this.open();
    } catch (error) {
      // Comes first, since it does nothing once the state is "failed" and the cleanups would be
      // left undone.
      this.dispose();
      if (error instanceof NoteSessionReleasedError) throw error;
      this.state = "failed";
      throw asAcquisitionError(error);
    }
  }

  private async open(): Promise<OpenedNote> {
    const { identity, ports } = this;
    const { noteId } = identity;
    this.state = "reading-file";
    // From before the note is read, so that no change falls between.
    const early: [note: Partial<FileBackedNote> | null, internal: boolean | undefined][] = [];
    // Null until the backing exists; till then reports queue up in `early`. They are replayed in
    // their order at the end of the opening, and nothing awaits between the read and that replay.
    let file: FileBacking | null = null;
    this.cleanups.push(
      ports.watchFileBackedNote(
        noteId,
        (note, { internal } = {}) => (file ? file.noteReported(note, internal) : early.push([note, internal])),
        identity,
      ),
    );
    const note = await ports.readFileBackedNote(noteId, identity);
    // The last lease may have gone during the read. Checked before a document is made, so there's
    // little to undo.
    this.assertWanted();

    const text = liveBodyText(note.content);
    const left = this.leftTexts.take(this.key, text);
    const ydoc = left ?? new Y.Doc();
    const ytext = ydoc.getText("body");
    // A document left by an earlier session brings its own content, and inserting "ab" into one
    // that holds "ab" would give "abab". Done before the body exists, so this first text schedules
    // no save.
    if (!left && text !== "") ytext.insert(0, text);
    const isLocked = ports.isNoteLocked(noteId, identity);
    this.cleanups.push(() => {
      // A document that was taken over counts as edited even at revision 0, so opening and closing
      // it again doesn't lose it.
      const isEdited = left !== null || body.revision > 0;
      // The words of a locked note, or of a vault that is closed, have no business here any more.
      const isOpen = !this.inputPaused && !isLocked && !ports.isNoteLocked(noteId, identity);
      // Has to read the text before the document is destroyed below.
      if (!this.inputPaused && file?.isAtRest) this.closedNotes.watch(identity, ytext.toString());
      if (isEdited && isOpen) this.leftTexts.keep(this.key, { ydoc, identity });
      else ydoc.destroy();
    });
    // Changes that `isWrittenOrigin` recognizes schedule no save; the others do, whoever made
    // them.
    const body = new SessionBody(ydoc, ytext, (origin) => {
      if (!isWrittenOrigin(origin)) file?.scheduleSave();
    });
    this.cleanups.push(() => body.dispose());
    this.publishProperties(note.frontmatter);
    const backing = new FileBacking(
      {
        identity,
        body,
        publishProperties: (values) => this.publishProperties(values),
        onRest: () => this.onRest(this),
      },
      ports,
      text,
    );
    file = backing;
    this.cleanups.push(() => backing.dispose());
    this.cleanups.push(ports.registerFileBackedSession(identity, backing.session));
    const capabilities = ports.getFileBackedCapability(noteId, identity);
    this.cleanups.push(ports.registerFileReferenceBodySource(identity, this.referenceSource(body)));
    // Set before the authority is applied, which looks here for the file with a pending save.
    this.opened = { capabilities, body, file };
    this.state = "open";
    // Subscribed before the current authority is read, so that no change is missed. Getting the
    // same one twice does no harm, as `applyAuthority` drops a repeat.
    this.cleanups.push(ports.subscribeAuthority(identity, (authority) => this.applyAuthority(authority)));
    this.applyAuthority(ports.getAuthority(identity));
    for (const [report, internal] of early) file.noteReported(report, internal);
    return this.opened;
  }

  private referenceSource(body: SessionBody): NoteReferenceBodySource {
    return Object.freeze({
      getSnapshot: () => ({
        body: body.text,
        revision: `session:${body.revision}`,
        revisionGuard: body.revisionGuard,
      }),
      subscribeRevision: (listener) => body.changes.add(() => listener()),
      applyEdit: (options, planner) => {
        // This source is registered with the ports and not bound to a lease, so it checks for
        // itself that somebody still has the note open.
        if (this.isDisposed || this.leases.size === 0) throw new NoteSessionReleasedError();
        if (typeof planner !== "function") throw new TypeError("A registered body edit planner is required");
        this.assertWritable();
        return body.insertPlanned(options, planner);
      },
    } satisfies NoteReferenceBodySource);
  }

  private applyAuthority(given: NoteSessionAuthority): void {
    if (this.isDisposed) return;
    if (this.inputPaused) this.authorityToRestore = given;
    const next = normalizeAuthority(
      this.inputPaused ? { status: "read-only", readOnly: true, reason: STORAGE_SWITCH } : given,
    );
    const before = this.authority;
    // Comparing `readOnly` as well would add nothing, since normalizing derives it from the
    // status.
    if (next.status === before.status && next.reason === before.reason) return;
    this.authority = next;
    this.authorityChanges.call(next);
    const file = this.opened?.file;
    // What was typed while it was allowed is still saved, at the latest once that is allowed again.
    if (before.readOnly !== next.readOnly && file?.hasPendingSave) file.flush().catch(() => {});
  }

  private publishProperties(values: NoteFrontmatter): void {
    // Equal values raise no revision and call nobody, so a report that changed just the body
    // passes unnoticed here.
    if (this.isDisposed || jsonEqual(values, this.properties.values)) return;
    this.properties = Object.freeze({
      revision: this.properties.revision + 1,
      values: deepFreeze(copyPlain(values)),
    });
    this.propertyChanges.call(this.properties);
  }

  private assertWanted(): void {
    if (this.leases.size === 0 || this.isDisposed) throw new NoteSessionReleasedError();
  }
}

/**
 * A known status outweighs the flag: "revoked" with `readOnly` false comes out read-only. With an
 * unknown status the flag decides, so `readOnly` false gives "writable". An empty reason becomes
 * null.
 */
function normalizeAuthority({ status, readOnly, reason }: NoteSessionAuthority): NoteSessionAuthority {
  const known = status === "writable" || status === "read-only" || status === "revoked";
  const actual = known ? status : readOnly ? "read-only" : "writable";
  const hasReason = typeof reason === "string" && reason !== "";
  return Object.freeze({ status: actual, readOnly: actual !== "writable", reason: hasReason ? reason : null });
}
