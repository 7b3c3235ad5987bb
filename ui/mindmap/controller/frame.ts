import type { MindmapArrangement, MindmapCommandMapping } from "../contracts/commands";
import type {
  BlockEditSession,
  MindmapControllerOptions,
  MindmapControllerSnapshot,
  MindmapNodeReference,
  MindmapNotice,
} from "../contracts/controller";
import type { MindmapIdentity } from "../contracts/identity";
import { MINDMAP_ROOT_ID } from "../contracts/ids";
import type {
  MindmapCapture,
  MindmapControllerFrame,
  MindmapControllerInternals,
  MindmapControllerState,
  ResolvedNode,
} from "../contracts/internals";
import type { MindmapHeadingRecord } from "../contracts/source";
import type { MindmapTextBlock } from "../contracts/text-blocks";
import { initialState } from "./map-state";
import { blockEditView, SnapshotBuilder } from "./snapshot";
import { TrackedNote } from "./tracked-note";

const BEGINS_WORDS = /^\p{L}/u;

/** What a controller holds: the state of its view, the note as last read, and those who listen. */
export class ControllerFrame implements MindmapControllerFrame {
  private current: MindmapControllerState;
  private latest: MindmapControllerSnapshot | null = null;
  /** Nobody has looked since the note changed. */
  private isOutdated = false;
  /** The map follows a change as soon as the window has drawn it, or the person pauses. */
  private isDue = false;
  private isWriting = false;
  /** The open edit of a text, as the latest snapshot has it. */
  private shownEdit: BlockEditSession | null = null;
  private disposed = false;
  private keeping = 0;
  private readonly note: TrackedNote;
  private readonly snapshots: SnapshotBuilder;
  private readonly listeners = new Set<(snapshot: MindmapControllerSnapshot) => void>();
  private readonly endings: (() => void)[];
  private map!: MindmapControllerInternals;

  constructor(readonly options: MindmapControllerOptions) {
    this.current = initialState(options.layoutPort.getCurrent());
    this.note = new TrackedNote(options.projection);
    this.snapshots = new SnapshotBuilder(options);
    const refresh = () => this.follow();
    this.endings = [
      options.projection.subscribe(refresh, { emitCurrent: false }),
      options.historyPort.journal.subscribe(refresh, { emitCurrent: false }),
      options.layoutPort.subscribe?.(refresh),
      options.metadataPort.subscribe?.(refresh),
    ].filter((end) => end !== undefined);
  }

  /** Takes the controller that the frame belongs to. */
  join(map: MindmapControllerInternals): void {
    this.map = map;
  }

  get state(): MindmapControllerState {
    return this.current;
  }

  setState(patch: Partial<MindmapControllerState>): void {
    this.current = Object.freeze({ ...this.current, ...patch });
  }

  isDisposed(): boolean {
    return this.disposed;
  }

  getLatest(): MindmapControllerSnapshot {
    return this.isOutdated || !this.latest ? this.publish() : this.latest;
  }

  publish(): MindmapControllerSnapshot {
    this.refresh();
    // A command on many nodes writes once for each, and shows what it has made of them at its end.
    if (this.latest && (this.disposed || this.keeping > 0)) return this.latest;
    this.isOutdated = false;
    this.isDue = false;
    this.map.revalidateBlockEdit();
    const snapshot = this.snapshots.build(this.map, this.note);
    this.latest = snapshot;
    this.shownEdit = this.current.blockEdit;
    this.tell(snapshot);
    return this.latest;
  }

  listen(listener: (snapshot: MindmapControllerSnapshot) => void): () => void {
    const own = (snapshot: MindmapControllerSnapshot) => listener(snapshot);
    this.listeners.add(own);
    return () => this.listeners.delete(own);
  }

  capture(): MindmapCapture | null {
    const { text, revision, capabilities } = this.options.projection.getCurrent();
    if (text === undefined) return null;
    this.refresh();
    return { source: this.note.source, text, revision, writable: capabilities.replace };
  }

  getIdentity(): MindmapIdentity {
    this.refresh();
    return this.note.identity;
  }

  displayIdOf(heading: MindmapHeadingRecord): string {
    return this.getIdentity().displayIds.get(heading.key) ?? heading.id ?? heading.key;
  }

  resolveHeading(reference: MindmapNodeReference | null | undefined): ResolvedNode | null {
    if (reference === null || reference === undefined) return null;
    const { kind, sourceIndex, ...named } = typeof reference === "object" ? reference : { id: String(reference) };
    const names = [named.id, "identity" in named ? named.identity : null, "key" in named ? named.key : null];
    if (kind === "root" || names.includes(MINDMAP_ROOT_ID)) return { kind: "root" };
    // Blocks of text have places of their own, which are no headings'.
    if (kind !== undefined && kind !== "heading") return null;
    this.refresh();
    const known = names.filter((name) => typeof name === "string" && name !== "");
    for (const name of known) {
      const heading = this.note.findHeading(name!);
      if (heading) return { kind: "heading", heading };
    }
    const heading =
      known.length === 0 && sourceIndex !== undefined ? this.note.source.headings[sourceIndex] : undefined;
    return heading ? { kind: "heading", heading } : null;
  }

  getTextBlocks(headingKeys?: ReadonlySet<string>): readonly MindmapTextBlock[] {
    this.refresh();
    return this.map.withNewBlock(this.note.getTextBlocks(headingKeys));
  }

  write(content: string, revision: number, mapping?: MindmapCommandMapping | MindmapArrangement): boolean {
    const { projection, historyPort } = this.options;
    this.note.expect(mapping ?? null);
    this.isWriting = true;
    try {
      const isChanged = projection.replace(content, {
        expectedRevision: revision,
        origin: historyPort.bodyHistory.origin,
        movesLines: true,
      });
      this.refresh();
      return isChanged;
    } finally {
      this.isWriting = false;
      // The new text has been read by now, or never will be.
      this.note.expect(null);
    }
  }

  openGroup(label: string): string | null {
    try {
      return this.options.historyPort.bodyHistory.beginGroup(label);
    } catch (error) {
      console.error("A step of undo could not be opened:", error);
      return null;
    }
  }

  closeGroup(groupId: string): void {
    const { bodyHistory, journal } = this.options.historyPort;
    const { activeGroupLabel } = bodyHistory.getAvailability();
    bodyHistory.endGroup(groupId);
    journal.recordBody({ id: groupId, kind: "body", ...(activeGroupLabel && { label: activeGroupLabel }) });
  }

  abandonGroup(groupId: string): void {
    try {
      this.options.historyPort.bodyHistory.endGroup(groupId);
    } catch (error) {
      console.error("A step of undo could not be closed:", error);
    }
  }

  notify(notice: MindmapNotice): void {
    this.options.onStatus?.(notice);
  }

  keepSelection<Result>(work: () => Result): Result {
    this.keeping += 1;
    try {
      return work();
    } finally {
      this.keeping -= 1;
    }
  }

  end(): void {
    if (this.disposed) return;
    this.disposed = true;
    for (const end of this.endings) {
      try {
        end();
      } catch (error) {
        console.error("A mind map could not stop listening:", error);
      }
    }
    this.note.dispose();
    this.listeners.clear();
    this.setState({ measuredSizes: new Map(), previewPositions: new Map() });
  }

  /** Something has changed that the map shows. */
  private follow(): void {
    const { afterPaint, afterTyping } = this.options;
    // While nobody looks at the map, typing in the note costs nothing here.
    if (this.listeners.size === 0 && !this.current.blockEdit) this.isOutdated = true;
    else if (this.isWriting && afterTyping && this.takeTypedWords()) this.publishLater(afterTyping);
    else if (this.isWriting || !afterPaint) this.publish();
    // Whoever types sees the letter first, and then what it does to the map.
    else if (!this.isDue) this.publishLater(afterPaint);
  }

  private publishLater(wait: (work: () => void) => void): void {
    this.isDue = true;
    wait(() => {
      if (this.isDue) this.publish();
    });
  }

  private tell(snapshot: MindmapControllerSnapshot): void {
    for (const listener of [...this.listeners]) {
      // A listener that changes something makes a newer snapshot, which all have heard by then.
      if (this.latest !== snapshot) break;
      try {
        listener(snapshot);
      } catch (error) {
        console.error("A listener of a mind map failed:", error);
      }
    }
  }

  /**
   * Brings the snapshot's open edit up to date when only its words have changed: to draw a long note's map anew takes longer
   * than a key may. False for what may be more than words, as a sign at their beginning is.
   */
  private takeTypedWords(): boolean {
    const { latest, shownEdit: shown } = this;
    const { blockEdit: edit } = this.current;
    const isSameEdit =
      edit?.id === shown?.id && edit?.session === shown?.session && edit?.prefix === shown?.prefix && latest !== null;
    // The text and its history each tell of a key.
    if (edit === shown) return this.isDue;
    if (!isSameEdit || !edit || !shown || !BEGINS_WORDS.test(shown.text) || !BEGINS_WORDS.test(edit.text)) return false;
    this.latest = Object.freeze({ ...latest, blockEdit: blockEditView(edit) });
    this.shownEdit = edit;
    this.tell(this.latest);
    return true;
  }

  /** Takes in the note's present text, and lets selection, folds and sizes follow their headings. */
  private refresh(): void {
    if (this.disposed) return;
    const follow = this.note.refresh();
    if (!follow) return;
    this.setState(follow(this.current));
    // An anchor that the map itself writes changes nothing that people see.
    const isOwnChange = this.keeping > 0 || this.current.pending === "anchor";
    if (!isOwnChange && this.current.selectionIds.length > 0) this.setState({ selectionIds: [] });
  }
}
