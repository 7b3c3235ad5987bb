/*
 * Keeps a snapshot of one part of an open note up to date and writes changed text back to where
 * that part stands now. Each change of the note or of its authority leads through `refresh` to
 * `publish`, which reads the body, finds the part anew and tells the listeners. The part is found
 * by its descriptor, or by a held range while somebody writes in it. `replace` refreshes first, so
 * its offsets fit the body they are applied to. Histories and property ports made here work on the
 * same lease and end with the projection.
 */
import { UndoManager } from "yjs";
import { diffLinesToEdits, diffTextToEdits } from "../../../note/text/diff-text";
import { NoteSessionReleasedError } from "../../../note-session/errors";
import type { NoteBodyHistory, NoteSessionLease } from "../../../note-session/lease";
import { acquireNoteSession } from "../../../note-session/note-sessions";
import type { NoteSessionAuthority } from "../../../note-session/records";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import { applyTextEdits } from "../../../vault/live/text-edits";
import type { PropertyPort } from "../../kit/contracts/property-port";
import type { NoteProjectionDescriptor, ProjectionResolution } from "../../kit/projection/contracts";
import {
  applyReplacementRules,
  normalizeProjectionDescriptor,
  ProjectionUnresolvedError,
  resolveNoteProjection,
} from "../../kit/projection/note-projection";
import { reSave } from "../editable/save-notice";
import { openPropertyPort } from "../open-property-port";
import type {
  NoteProjection,
  ProjectionCapabilities,
  ProjectionOptions,
  ProjectionReplaceOptions,
  ProjectionSnapshot,
  ProjectionStatusEvent,
} from "./contracts";
import { ProjectionMutationCommittedError, ProjectionReadOnlyError, StaleProjectionRevisionError } from "./errors";
import { HeldRange } from "./held-range";

/** Opens a note to show and edit a part of it. Rejects as `acquireNoteSession` does. */
export async function openNoteProjection(
  noteId: string,
  descriptor: NoteProjectionDescriptor,
  options: ProjectionOptions = {},
): Promise<NoteProjection> {
  // Comes before the lease is taken, so a descriptor that is refused here leaves nothing to give
  // back.
  const normalized = normalizeProjectionDescriptor(descriptor);
  const { signal } = options;
  const lease = await acquireNoteSession(noteId, signal ? { signal } : {});
  try {
    // The abort may have come during the wait, and a listener added afterwards would not hear of
    // it.
    signal?.throwIfAborted();
    return createNoteProjection(lease, normalized, options);
  } catch (error) {
    // No projection exists to own the lease, so it is given back whatever `releaseSession` says.
    await lease.release();
    throw error;
  }
}

/** Projects a part of a note that is open already. The projection releases the lease unless told otherwise. */
export function createNoteProjection(
  lease: NoteSessionLease,
  descriptor: NoteProjectionDescriptor,
  options: ProjectionOptions = {},
): NoteProjection {
  return new LeaseProjection(lease, normalizeProjectionDescriptor(descriptor), options);
}

class LeaseProjection implements NoteProjection {
  readonly noteId: string;
  descriptor: NoteProjectionDescriptor;
  readonly ytext?: NonNullable<NoteSessionLease["ytext"]>;
  private current: ProjectionSnapshot;
  /** The body that `current` was found in. */
  private body: string;
  /**
   * While this is null, the descriptor alone finds the part.
   */
  private held: HeldRange | null = null;
  /** The origin of the last edit here. */
  private writtenBy: unknown;
  private released: Promise<void> | null = null;
  /**
   * One at a time: the caller's own, or one made here. The caller's is not in `histories`, so
   * `close` leaves it alone.
   */
  private integratedHistory: NoteBodyHistory | null;
  private readonly listeners = new Set<(snapshot: ProjectionSnapshot) => void>();
  private readonly histories = new Set<NoteBodyHistory>();
  private readonly ports = new Set<PropertyPort>();
  private readonly endings: (() => void)[];
  /**
   * Kept in a field because the signal needs the same function again to remove it.
   */
  private readonly end = () => void this.release();

  constructor(
    private readonly lease: NoteSessionLease,
    descriptor: NoteProjectionDescriptor,
    private readonly options: ProjectionOptions,
  ) {
    this.noteId = lease.identity.noteId;
    this.descriptor = descriptor;
    if (lease.ytext) this.ytext = lease.ytext;
    this.integratedHistory = options.history ?? null;
    this.body = lease.getCurrent().body;
    this.current = this.read();
    // A part that is missing from the start is told as lost too, with null as its previous status.
    this.tellStatus(null);
    const refresh = () => void this.refresh();
    this.endings = [
      lease.subscribe(refresh, { emitCurrent: false }),
      lease.subscribeAuthority(refresh, { emitCurrent: false }),
    ];
    options.signal?.addEventListener("abort", this.end, { once: true });
  }

  getCurrent(): ProjectionSnapshot {
    // Asks the lease instead of waiting to be told, so a caller sees the newest text even before
    // the news gets here. After the release the last snapshot stays.
    return this.released ? this.current : this.refresh();
  }

  subscribe: NoteProjection["subscribe"] = (listener, { emitCurrent = true } = {}) => {
    if (this.released) return () => {};
    // A wrapper of its own for each call: the same listener may subscribe twice, and each answer
    // ends just its own subscription.
    const own = (snapshot: ProjectionSnapshot) => listener(snapshot);
    this.listeners.add(own);
    if (emitCurrent) own(this.current);
    return () => this.listeners.delete(own);
  };

  replace(text: string, options: ProjectionReplaceOptions = {}): boolean {
    this.assertOpen();
    if (typeof text !== "string") throw new TypeError("Projection replacement text must be a string");
    const { resolution, readOnly, capabilities, revision } = this.refresh();
    if (resolution.status !== "resolved") throw new ProjectionUnresolvedError(resolution.status, resolution.reason);
    if (readOnly) throw new ProjectionReadOnlyError(capabilities.reason);
    // The key counts even when its value is undefined. That equals no revision, so the edit is
    // refused.
    if (Object.hasOwn(options, "expectedRevision") && options.expectedRevision !== revision) {
      throw new StaleProjectionRevisionError(options.expectedRevision, revision);
    }
    const { from, to } = resolution.sourceRange;
    // Kept apart from the field, which already holds the new body once the write has been heard
    // here.
    const { body } = this;
    const result = applyReplacementRules(resolution, text);
    // Compares the source with the rules applied, so leaving out what they put back is no change.
    if (result === body.slice(from, to)) return false;
    try {
      this.write(body, from, to, result, options);
    } catch (error) {
      const isCommitted = (error as { code?: unknown } | null)?.code === "note-session.mutation-committed";
      const now = this.ytext?.toString() ?? this.lease.getCurrent().body;
      // Without the lease's own code, the text decides. If 2 to 5 of "a-old-b" became "new", only
      // "a-new-b" means that the edit was made; otherwise the error goes on as it came.
      if (!isCommitted && now !== body.slice(0, from) + result + body.slice(to)) throw error;
      throw new ProjectionMutationCommittedError(error);
    }
    return true;
  }

  holdRange(): () => void {
    const { resolution } = this.getCurrent();
    if (this.released || !this.ytext || resolution.status !== "resolved") return () => {};
    const held = new HeldRange(this.ytext, resolution);
    // A later hold takes the place of this one, whose answer then does nothing.
    this.held = held;
    return () => {
      if (this.held !== held) return;
      this.held = null;
      // `refresh` would keep the old snapshot, as neither revision nor authority has changed.
      if (!this.released) this.publish();
    };
  }

  followHeading(heading: string): boolean {
    if (this.descriptor.kind !== "heading") return false;
    const { range } = this.getCurrent();
    const descriptor = normalizeProjectionDescriptor({ kind: "heading", heading });
    const named = resolveNoteProjection(this.body, descriptor);
    // A name that is found must start where the part starts now. One that isn't found will do only
    // under a hold, which keeps the part without any name.
    const isSame = named.status === "resolved" ? named.sourceRange.from === range?.from : this.held !== null;
    if (isSame) this.descriptor = descriptor;
    return isSame;
  }

  createBodyHistory: NoteProjection["createBodyHistory"] = (options = {}) => {
    this.assertOpen();
    if (this.integratedHistory) throw new TypeError("This projection already has an integrated history port");
    const own = this.options.origin;
    // Only two different origins clash. With one of them missing, the other is used.
    if (own !== undefined && options.origin !== undefined && options.origin !== own) {
      throw new TypeError("Projection origin must match its body history port");
    }
    const history: NoteBodyHistory = this.lease.createBodyHistory({
      ...options,
      ...(own !== undefined && { origin: own }),
      onRelease: () => {
        this.histories.delete(history);
        // Makes room for another history once this one is released.
        if (this.integratedHistory === history) this.integratedHistory = null;
        options.onRelease?.();
      },
    });
    this.histories.add(history);
    this.integratedHistory = history;
    return history;
  };

  createPropertyPort(vault: VaultDataLayer): PropertyPort {
    this.assertOpen();
    const port = openPropertyPort(vault, this.lease);
    this.ports.add(port);
    return port;
  }

  subscribePersistence: NoteProjection["subscribePersistence"] = (listener) => {
    this.assertOpen();
    return this.lease.subscribePersistence(listener);
  };

  flushPersistence(): Promise<unknown> {
    this.assertOpen();
    return this.lease.flushPersistence();
  }

  saveAnew(): Promise<void> {
    this.assertOpen();
    return reSave(this.lease);
  }

  release(): Promise<void> {
    // Every call gets the same promise, so the lease is released once.
    this.released ??= this.close();
    return this.released;
  }

  private async close(): Promise<void> {
    // Comes first, so that nothing the steps below set off is published.
    for (const end of this.endings) end();
    this.listeners.clear();
    // Goes through a copy, as each release takes its history out of the set.
    for (const history of [...this.histories]) history.release();
    for (const port of this.ports) port.release();
    this.options.signal?.removeEventListener("abort", this.end);
    // The lease goes last, since the histories and ports work on it.
    if (this.options.releaseSession !== false) await this.lease.release();
  }

  private assertOpen(): void {
    if (this.released) throw new NoteSessionReleasedError();
  }

  private write(body: string, from: number, to: number, result: string, options: ProjectionReplaceOptions): void {
    const { ytext, lease, descriptor } = this;
    const origin = options.origin ?? this.options.origin;
    // `read` looks for this among the origins an undo manager tracks, to know an undo of what was
    // written here.
    this.writtenBy = origin;
    const edit = { ...(origin !== undefined && { origin }), ...(options.intent && { intent: options.intent }) };
    if (!ytext) {
      if (descriptor.kind === "whole") lease.replaceBody(result, edit);
      else lease.replaceRange(from, to, result, edit);
      return;
    }
    // Writes only what differs, so that what others hold on to in the unchanged text stays in
    // place. Positions count from the start of the part: with `from` 6, an edit at 1 lands at 7.
    const edits = (options.movesLines ? diffLinesToEdits : diffTextToEdits)(body.slice(from, to), result);
    lease.transact((text) => {
      // Whoever hears of a change may have made another one before this.
      if (text.toString() !== body) throw new ProjectionUnresolvedError("lost", "source-changed-before-write");
      applyTextEdits(
        text,
        edits.map((one) => ({ ...one, position: from + one.position })),
      );
      // The new end is what the text has beyond the letters outside the part. With a body of 20
      // and a part from 6 to 11, 15 lie outside; a text of 23 now leaves 8, so the range is 6 to
      // 14.
      this.held?.moveTo(from, from + text.length - (body.length - (to - from)));
    }, edit);
  }

  private refresh(): ProjectionSnapshot {
    if (this.released) return this.current;
    const before = this.current;
    const authority = this.lease.getAuthority();
    // The authority is compared by identity: a new object counts as a change, even at the same
    // revision.
    if (before.revision === this.lease.getCurrent().revision && before.authority === authority) return before;
    return this.publish();
  }

  private publish(): ProjectionSnapshot {
    const before = this.current;
    const next = this.read();
    // Set before anybody is told, so a listener that calls `getCurrent` gets this snapshot and
    // doesn't start another round.
    this.current = next;
    this.tellStatus(before);
    for (const listener of [...this.listeners]) {
      // A listener that edits the note makes a newer snapshot, which all have heard by then.
      if (this.current !== next) break;
      listener(next);
    }
    return this.current;
  }

  private read(): ProjectionSnapshot {
    const { body, revision, origin, local } = this.lease.getCurrent();
    const authority = this.lease.getAuthority();
    // Yjs gives the undo manager itself as the origin of an undo or redo. One that doesn't track
    // the last origin used here counts as any other writer.
    const isUndone = origin instanceof UndoManager && origin.trackedOrigins.has(this.writtenBy);
    const resolution = this.resolve(body, isUndone);
    const capabilities = capabilitiesOf(resolution, authority, this.lease);
    this.body = body;
    return Object.freeze({
      ...(resolution.status === "resolved" && { text: resolution.visibleText, range: resolution.sourceRange }),
      revision,
      origin,
      local,
      resolution,
      authority,
      capabilities,
      readOnly: capabilities.readOnly,
    });
  }

  private resolve(body: string, isUndone: boolean): ProjectionResolution {
    const held = this.held?.resolve(body, isUndone);
    // Outside an undo the held range wins, even where the descriptor finds another stretch or
    // none. If the range itself is lost, the descriptor decides.
    if (held && !isUndone) return held;
    const named = resolveNoteProjection(body, this.descriptor);
    if (held?.status !== "resolved") return named;
    if (named.status !== "resolved") return held;
    // Undo may bring back more of the part than was held.
    const [part, range] = [named.sourceRange, held.sourceRange];
    // The named part must cover all of the held one. With 7 to 18 held, 7 to 29 is taken over,
    // while 10 to 29 would drop letters and is passed by.
    if (part.from > range.from || part.to < range.to) return held;
    this.held!.take(named);
    return named;
  }

  private tellStatus(before: ProjectionSnapshot | null): void {
    const { resolution, revision } = this.current;
    const { status, reason } = resolution;
    const previous = before?.resolution ?? null;
    // Being found again is not told, but it counts as the previous status, so the next loss is
    // told even for the same reason.
    if (status === "resolved" || (previous?.status === status && previous.reason === reason)) return;
    const event: ProjectionStatusEvent = {
      type: "lost",
      previousStatus: previous?.status ?? null,
      status,
      reason,
      revision,
      resolution,
    };
    this.options.onLost?.(Object.freeze(event));
  }
}

/**
 * The first obstacle gives the reason: the part can't be found, the note is read-only, or the
 * lease lacks this kind of edit.
 */
function capabilitiesOf(
  resolution: ProjectionResolution,
  authority: NoteSessionAuthority,
  { capabilities }: NoteSessionLease,
): ProjectionCapabilities {
  const { wholeBodyEdits, scopedEdits } = capabilities;
  const isWhole = resolution.descriptor.kind === "whole";
  let reason: string | null = null;
  if (resolution.status !== "resolved") reason = resolution.reason;
  else if (authority.readOnly) reason = authority.reason ?? authority.status;
  else if (isWhole && !wholeBodyEdits) reason = "whole-body-edits-unavailable";
  else if (!isWhole && !scopedEdits) reason = "scoped-edits-unavailable";
  // Rests on the reason alone, so a new case above must set a string, or the part would count as
  // writable.
  const canReplace = reason === null;
  return Object.freeze({
    replace: canReplace,
    replaceContent: canReplace,
    replaceTitle: false,
    replaceMarker: false,
    readOnly: !canReplace,
    reason,
    wholeBodyEdits,
    scopedEdits,
  });
}
