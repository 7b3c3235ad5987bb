/*
 * Hands out shared editing sessions for ink sheets, with one entry per key however many editors
 * hold it. capture() ties a sheet to the workspace of that moment and returns an identity that
 * acquire(), peek() and hasUnsaved() look up again, so it has to come first. acquire() finds or
 * opens the entry, counts a holder and wraps the sheet in an EditingSession; the last release
 * flushes and closes it. A sheet whose ink can't be saved stays until it can be or its vault is
 * gone. The window and workspace watchers run while the entry map isn't empty.
 */
import { untilAborted } from "../../../shared/until-aborted";
import { JoinedToast } from "../../kit/joined-toast";
import { watchPageHide } from "../../kit/page-hide";
import { followOpenDocument } from "../../note-session/open-documents";
import { inkSheetId } from "../../records/ink/note-paths";
import type { InkEditorBinding, InkWatchEvent } from "../../vault/data-layer/operations/ink";
import {
  assertWorkspaceScopeCurrent,
  getWorkspaceScope,
  subscribeWorkspaceContext,
  type WorkspaceScope,
} from "../../vault/data-layer/workspace-scope";
import type { InkAcquisition, InkIdentity } from "../contracts/acquisition";
import type { InkEditorPort } from "../contracts/editor-port";
import type { InkRecoveryStore } from "../contracts/recovery";
import type { InkEditingSession } from "../contracts/session";
import { createRecoveryStore } from "../recovery/recovery-store";
import { type CaptureIdentity, EditingSession } from "./editing-session";
import type { InkSessionEngine } from "./engine";
import { openSheet } from "./open-sheet";
import { SheetSession } from "./sheet-session";

/**
 * Whatever is left out falls back to the app's own function at the place of use; the engine alone
 * has no default.
 */
export interface InkAcquisitionOptions {
  readonly engine: InkSessionEngine;
  readonly captureScope?: () => WorkspaceScope;
  readonly assertScope?: (scope: WorkspaceScope) => void;
  readonly onScopeChange?: (listener: () => void) => () => void;
  readonly createRecovery?: (options: { readonly key: string; assertActive(): void }) => InkRecoveryStore;
  /**
   * Also names capture sessions, gestures and the prefixes of ids within a sheet, so its results
   * must not repeat.
   */
  readonly allocateCheckpointId?: () => string;
  /** Calls when the window may be about to go. */
  readonly watchBackground?: (listener: () => void) => () => void;
  /** Has open ink saved before the window closes or goes to another vault. */
  readonly followDocument?: typeof followOpenDocument;
}

/**
 * The live side of an identity, kept apart because callers get plain frozen data.
 */
interface Captured {
  readonly key: string;
  readonly scope: WorkspaceScope;
  readonly binding: InkEditorBinding;
}

/** One open sheet, or one that is being opened or closed. */
interface Entry {
  readonly identity: InkIdentity;
  readonly captured: Captured;
  /**
   * Aborted when the last holder leaves before the opening is done, not when one of several gives
   * up.
   */
  readonly abort: AbortController;
  readonly opening: Promise<SheetSession>;
  readonly capture: CaptureIdentity;
  /**
   * Null until the opening has succeeded; checkpoints and flushes skip an entry without one.
   */
  session: SheetSession | null;
  holders: number;
  /**
   * Set while the sheet is being closed. It goes back to null when the ink can't be saved and the
   * sheet has to stay.
   */
  closing: Promise<void> | null;
}

export function createInkAcquisition(options: InkAcquisitionOptions): InkAcquisition {
  return new Acquisition(options);
}

class Acquisition implements InkAcquisition {
  private readonly captured = new WeakMap<InkIdentity, Captured>();
  private readonly ordinals = new WeakMap<object, number>();
  private readonly entries = new Map<string, Entry>();
  private layers = 0;
  /** While any sheet is open. */
  private leave: (() => void)[] = [];

  constructor(private readonly options: InkAcquisitionOptions) {}

  capture(sheetId: string): InkIdentity {
    if (typeof sheetId !== "string" || sheetId === "") {
      throw new TypeError("A captured ink workspace and sheet identity are required");
    }
    const { captureScope = getWorkspaceScope } = this.options;
    const scope = captureScope();
    const check = () => this.assertScope(scope);
    check();
    const { dataLayer } = scope;
    if (!dataLayer) throw new Error("No vault is open.");
    const binding = dataLayer.captureInkEditor(sheetId, check);
    // Layer number and epoch keep two openings of the same workspace apart: layer 1 at epoch 3
    // gives [1,3,"w"], a new layer gives [2,3,"w"], and neither finds the other's entry.
    const workspaceKey = JSON.stringify([this.ordinalOf(dataLayer), scope.epoch, scope.workspaceKey]);
    const identity = Object.freeze({ workspaceKey, sheetId, incarnation: binding.incarnation });
    this.captured.set(identity, { key: JSON.stringify([workspaceKey, sheetId]), scope, binding });
    return identity;
  }

  async acquire(identity: InkIdentity, { signal }: { readonly signal?: AbortSignal } = {}): Promise<InkEditingSession> {
    const captured = this.capturedOf(identity);
    for (;;) {
      if (signal?.aborted) throw cancelled();
      const entry = this.entries.get(captured.key) ?? this.open(identity, captured);
      if (entry.closing) {
        // What it still saves is what the next editor has to see.
        await entry.closing;
        // By now the entry is either gone, and a new one opens, or kept for its unsaved ink, and
        // that one is used again.
        continue;
      }
      // No await stands between finding the entry and counting the holder, so it can't begin to
      // close in between.
      entry.holders += 1;
      const release = () => this.release(entry);
      let session: SheetSession;
      try {
        // The signal ends this caller's wait. The opening itself goes on as long as another holder
        // waits for it.
        session = await untilAborted(entry.opening, signal, cancelled);
      } catch (error) {
        // Gives back the hold counted above, or the count would stay above zero and the sheet
        // would not close.
        release();
        throw error;
      }
      return new EditingSession(session, entry.capture, release);
    }
  }

  /**
   * Null when nothing is open under the key, and also while the sheet is still opening.
   */
  peek(identity: InkIdentity) {
    const { key } = this.capturedOf(identity);
    return this.entries.get(key)?.session?.state() ?? null;
  }

  /**
   * Looks in the recovery store for ink that an earlier session left. A sheet with an entry
   * answers false without a look, as pending() tells of those.
   */
  async hasUnsaved(identity: InkIdentity): Promise<boolean> {
    const captured = this.capturedOf(identity);
    if (this.entries.has(captured.key)) return false;
    const port = this.openPort(captured);
    try {
      return (await port.recovery.read(inkSheetId(identity.sheetId))).status === "ready";
    } finally {
      await port.close();
    }
  }

  isOpen(storageKey: string, sheetId: string): boolean {
    return [...this.entries.values()].some(
      ({ captured, identity }) =>
        captured.binding.storageKey === storageKey && inkSheetId(identity.sheetId) === sheetId,
    );
  }

  /**
   * Waits for the closings under way at the call and doesn't reject when one fails. Entries that
   * aren't closing count as settled.
   */
  async whenClosed(): Promise<void> {
    await Promise.allSettled([...this.entries.values()].map(({ closing }) => closing));
  }

  pending(): readonly InkIdentity[] {
    return [...this.entries.values()].filter(({ session }) => session?.hasUnsaved).map(({ identity }) => identity);
  }

  async checkpointAll(): Promise<void> {
    await Promise.all([...this.entries.values()].map(({ session }) => session?.checkpoint()));
  }

  async suspendAll(): Promise<void> {
    const flush = async (entry: Entry) => {
      await entry.closing;
      // What could be saved nowhere is still here.
      return this.entries.get(entry.captured.key) === entry ? entry.session?.flush() : undefined;
    };
    const states = await Promise.all([...this.entries.values()].map(flush));
    // Entries that closed meanwhile or are still opening give undefined and don't count as unsafe.
    const unsafe = states.find((state) => state && !state.isSafe);
    if (unsafe) throw new Error(unsafe.error?.message ?? "Some ink could not be saved.");
  }

  private open(identity: InkIdentity, captured: Captured): Entry {
    const abort = new AbortController();
    const allocate = this.options.allocateCheckpointId ?? (() => crypto.randomUUID());
    const opening = this.openSession(captured, abort.signal);
    const entry: Entry = {
      identity,
      captured,
      abort,
      opening,
      capture: { sessionId: allocate(), ordinal: 0 },
      session: null,
      holders: 0,
      closing: null,
    };
    // In the map before the sheet is there, so that a second acquire() joins this opening instead
    // of starting its own.
    this.entries.set(captured.key, entry);
    this.watchWindow();
    // Attached before acquire() waits on the same promise, so entry.session is set by the time the
    // caller goes on, and a later release finds it.
    opening.then(
      (session) => {
        // The last holder left during the opening and the entry is out of the map, so nobody else
        // would close this session.
        if (abort.signal.aborted) {
          void session.close();
          return;
        }
        entry.session = session;
        session.follow();
      },
      () => this.forget(entry),
    );
    return entry;
  }

  private async openSession(captured: Captured, signal: AbortSignal): Promise<SheetSession> {
    const { engine } = this.options;
    const port = this.openPort(captured);
    try {
      return new SheetSession(port, engine, await openSheet(port, engine, signal));
    } catch (error) {
      // On success the port goes on to the session; when the opening fails, nobody else has it to
      // close.
      await port.close();
      throw error;
    }
  }

  private openPort({ scope, binding }: Captured): InkEditorPort {
    this.assertScope(scope);
    binding.assertActive();
    let isClosed = false;
    // Looks at the port alone and not at the vault, so it still passes after the workspace has
    // changed, until the port is closed.
    const assertRecoveryActive = () => {
      if (isClosed) throw new Error("Ink recovery closed");
    };
    const { createRecovery, engine, allocateCheckpointId = () => crypto.randomUUID() } = this.options;
    const create = createRecovery ?? ((options) => createRecoveryStore({ ...options, checkRun: engine.checkRun }));
    const recovery = create({ key: binding.storageKey, assertActive: assertRecoveryActive });
    return Object.freeze({
      ...binding,
      recovery,
      assertRecoveryActive,
      allocateCheckpointId,
      async close() {
        // Set before the wait, so that the check already fails for recovery work that comes during
        // the closing.
        isClosed = true;
        await recovery.close();
      },
    });
  }

  private release(entry: Entry): void {
    entry.holders -= 1;
    this.closeUnheld(entry);
  }

  private closeUnheld(entry: Entry): void {
    if (entry.holders > 0 || entry.closing) return;
    const { session } = entry;
    if (!session) {
      // Still opening: this stops it and frees the key at once, so that the next acquire() starts
      // afresh.
      entry.abort.abort(cancelled());
      this.forget(entry);
      return;
    }
    // close() waits for the flush before it can set closing back to null, so this assignment can't
    // overwrite that.
    entry.closing = this.close(entry, session);
  }

  private async close(entry: Entry, session: SheetSession): Promise<void> {
    // When the flush rejects, the state it leaves behind decides whether the sheet may go.
    const { isSafe } = await session.flush().catch(() => session.state());
    // Once the vault is no longer the open one, the session is closed even with unsafe ink.
    if (!isSafe && isActive(entry)) {
      // Has to be null again: closeUnheld() would turn back at once, and acquire() would loop on a
      // closing that is already over.
      entry.closing = null;
      this.keepOpen(entry, session);
      return;
    }
    await session.close().finally(() => this.forget(entry));
  }

  /** Neither the note's file nor this device takes the ink, as on a full disk. It stays here until one of them does. */
  private keepOpen(entry: Entry, session: SheetSession): void {
    const endReport = unsaved.add(entry.captured.key, entry);
    const leave = session.subscribe(({ isSafe }) => {
      // Safe ink, a new holder or a lost vault each ends the waiting. With a new holder
      // closeUnheld() does nothing, and the next last release tries again.
      if (!isSafe && entry.holders === 0 && isActive(entry)) return;
      leave();
      endReport();
      this.closeUnheld(entry);
    });
  }

  private forget(entry: Entry): void {
    // An aborted opening can fail late, when the key already has a newer entry that must stay.
    if (this.entries.get(entry.captured.key) === entry) this.entries.delete(entry.captured.key);
    // splice empties the list as it is read, so watchWindow() can subscribe anew for the next
    // sheet.
    if (this.entries.size === 0) for (const leave of this.leave.splice(0)) leave();
  }

  private watchWindow(): void {
    if (this.leave.length > 0) return;
    const {
      onScopeChange = subscribeWorkspaceContext,
      watchBackground = watchPageHide,
      followDocument = followOpenDocument,
    } = this.options;
    // An entry without a session counts as safe for followDocument, as no editor has been able to
    // write in it yet.
    this.leave = [
      onScopeChange(() => {
        // The vault that stays open is told of again, such as when its person signs out.
        for (const entry of this.entries.values()) if (!isActive(entry)) entry.session?.hear(AUTHORITY_LOST);
      }),
      watchBackground(() => void this.checkpointAll()),
      followDocument(
        () => this.suspendAll(),
        () => [...this.entries.values()].every(({ session }) => !session || session.state().isSafe),
      ),
    ];
  }

  private capturedOf(identity: InkIdentity): Captured {
    // Found by object and not by content: a copy of an identity with the same fields is unknown
    // here.
    const captured = this.captured.get(identity);
    if (!captured) throw new TypeError("Capture an application ink identity first");
    return captured;
  }

  private assertScope(scope: WorkspaceScope): void {
    const { assertScope = assertWorkspaceScopeCurrent } = this.options;
    assertScope(scope);
  }

  /**
   * An object can't be part of a string key, so each data layer gets a number: the first 1, the
   * next 2, and a known one its own again. The weak map doesn't keep a layer alive.
   */
  private ordinalOf(dataLayer: object): number {
    const known = this.ordinals.get(dataLayer);
    if (known !== undefined) return known;
    this.layers += 1;
    this.ordinals.set(dataLayer, this.layers);
    return this.layers;
  }
}

/**
 * One for the whole module, so the pages of all acquisitions are counted in one message: three
 * entries give "3 handwritten pages are".
 */
const unsaved = new JoinedToast<Entry>(({ length }) => ({
  message: `${length === 1 ? "A handwritten page is" : `${length} handwritten pages are`} not saved yet. What you wrote is kept while this window is open.`,
}));

/** Whether its vault is still the open one. */
function isActive({ captured }: Entry): boolean {
  try {
    captured.binding.assertActive();
    return true;
  } catch {
    return false;
  }
}

const AUTHORITY_LOST: InkWatchEvent = { kind: "authority-lost" };

function cancelled(): Error {
  // AbortError is the platform's name for a cancelled wait, by which callers can tell it from an
  // opening that failed.
  return new DOMException("Ink acquisition cancelled", "AbortError");
}
