import { isErrorNamed } from "../../../shared/fs/errors";
import { asPlainObject, cloneJson, isPlainObject, jsonEqual } from "../../../shared/json/values";
import type { LayoutFieldWrite } from "../../../ui/mindmap/contracts/history";
import { type FrameSize, type MindmapViewState, NOTE_VIEWS } from "../../../ui/mindmap/contracts/view-state";
import type { MindmapStateStore } from "../../../ui/mindmap/host/open-map";
import { DEFAULT_MINDMAP_VIEWPORT, normalizeMindmapViewport } from "../../../ui/mindmap/minimap/viewport";
import { withLayoutFields } from "../../../ui/mindmap/view-state/layout-fields";
import { normalizeMindmapProps } from "../../../ui/records/canvas/mindmap-state";
import type { SidecarOperations } from "../../../ui/vault/data-layer/operations/sidecars";

/** How long the map must rest before the place at which it is looked at is written down, in milliseconds. */
const VIEWPORT_SAVE_DELAY = 120;

export type PaneMindmapState = Required<MindmapViewState>;

export interface MindmapPaneStateOptions {
  readonly data: Pick<SidecarOperations, "getViewState" | "updateViewState">;
  readonly noteId: string;
  readonly viewportSaveDelay?: number;
  /** Hears of the first change that couldn't be kept. */
  readonly onWriteError?: (error: unknown) => void;
}

export function createMindmapPaneState(options: MindmapPaneStateOptions): MindmapPaneState {
  return new MindmapPaneState(options);
}

/** How one note is looked at: its view, and how its map is drawn. Kept with the note's view state, under "mindmap". */
export class MindmapPaneState implements MindmapStateStore {
  private state = normalizeState({});
  /** The state as it was last read or written here. What others have changed since then stays. */
  private kept = this.state;
  /** The fields that were changed here. */
  private changed: Partial<PaneMindmapState> = {};
  private isViewportKnown = false;
  /** What can't be read is never written over. */
  private isSessionOnly = false;
  private isClosed = false;
  private hasFailed = false;
  private viewportTimer: ReturnType<typeof setTimeout> | undefined;
  private readonly writes = new Set<Promise<unknown>>();
  private readonly listeners = new Set<() => void>();

  constructor(private readonly options: MindmapPaneStateOptions) {}

  /** Reads what is stored. Null when the note was closed meanwhile. */
  async load(): Promise<PaneMindmapState | null> {
    try {
      const stored = asPlainObject(await this.options.data.getViewState(this.options.noteId))["mindmap"];
      if (this.isClosed) return null;
      // What was changed while this was read counts.
      this.kept = normalizeState(stored);
      this.state = { ...this.kept, ...this.changed };
      const { viewport } = asPlainObject(stored);
      this.isViewportKnown = isPlainObject(viewport) && !jsonEqual(viewport, DEFAULT_MINDMAP_VIEWPORT);
    } catch {
      this.isSessionOnly = true;
    }
    return this.isClosed ? null : this.getState();
  }

  getState(): PaneMindmapState {
    return cloneJson(this.state);
  }

  hasSavedViewport(): boolean {
    return this.isViewportKnown;
  }

  /** Hears of all changes but those of the viewport, which are many. */
  onChange(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** Changes fields of the state, and settles once they are written. False when they couldn't be. */
  async update(patch: MindmapViewState): Promise<boolean> {
    return this.isClosed ? false : this.take(normalizePatch(patch, this.state));
  }

  private async take(fields: Partial<PaneMindmapState>): Promise<boolean> {
    const names = Object.keys(fields) as (keyof PaneMindmapState)[];
    if (names.length === 0) return true;
    this.state = { ...this.state, ...fields };
    this.changed = { ...this.changed, ...fields };
    if (fields.viewport) this.isViewportKnown = true;
    const isMoved = names.every((name) => PLACE_FIELDS.includes(name));
    if (!isMoved) for (const listener of [...this.listeners]) listener();
    if (this.isSessionOnly) return true;
    if (!isMoved) return this.write(names);
    clearTimeout(this.viewportTimer);
    const delay = Math.max(this.options.viewportSaveDelay ?? VIEWPORT_SAVE_DELAY, 0);
    this.viewportTimer = setTimeout(() => this.writeViewport(), delay);
    return true;
  }

  /** Writes fields back that undo or redo of the map gives their former values. */
  applyFields(fields: readonly LayoutFieldWrite[]): void {
    const known = fields.filter(({ path }) => DRAWN_FIELDS.some((name) => path.split(".", 1)[0] === name));
    const next = normalizeState(withLayoutFields(this.state, known));
    const names = DRAWN_FIELDS.filter((name) => !jsonEqual(next[name], this.state[name]));
    // As a patch it would leave what undo takes away.
    if (!this.isClosed) void this.take(Object.fromEntries(names.map((name) => [name, next[name]])));
  }

  /** Settles once everything is written. */
  async flush(): Promise<void> {
    if (this.viewportTimer !== undefined) this.writeViewport();
    await Promise.all(this.writes);
  }

  close(): Promise<void> {
    const flushed = this.flush();
    this.isClosed = true;
    this.listeners.clear();
    return flushed;
  }

  private writeViewport(): void {
    clearTimeout(this.viewportTimer);
    this.viewportTimer = undefined;
    void this.write(PLACE_FIELDS);
  }

  private async write(names: readonly (keyof PaneMindmapState)[]): Promise<boolean> {
    const { data, noteId, onWriteError } = this.options;
    let written = this.state;
    const writing = data.updateViewState(noteId, (record) => {
      // The latest values: a write that had to wait must not bring back what was there when it was asked for.
      written = this.state;
      const fields = fieldsBetween(this.kept, written, names);
      return { ...record, mindmap: withLayoutFields(asPlainObject(record["mindmap"]), fields) };
    });
    this.writes.add(writing);
    try {
      await writing;
      this.kept = { ...this.kept, ...Object.fromEntries(names.map((name) => [name, written[name]])) };
      return true;
    } catch (error) {
      // Whoever may only read a note may look at its map as they like.
      const isLook = isErrorNamed(error, "WorkspacePolicyError") && !names.some((name) => ARRANGED_FIELDS.has(name));
      if (isLook) return false;
      if (!this.hasFailed) onWriteError?.(error);
      this.hasFailed = true;
      return false;
    } finally {
      this.writes.delete(writing);
    }
  }
}

/** What people make of a map, besides moving, folding and turning to it. */
const ARRANGED_FIELDS: ReadonlySet<string> = new Set(["layout", "overrides", "showBlocks"]);

/** What changed between two states, member by member where several may have changed different ones. */
function fieldsBetween(before: PaneMindmapState, after: PaneMindmapState, names: readonly (keyof PaneMindmapState)[]) {
  return names.flatMap((name) => {
    if (name !== "layout" && name !== "overrides") return { path: [name], value: after[name], exists: true };
    const [from, to] = [asPlainObject(before[name]), asPlainObject(after[name])];
    return [...new Set([...Object.keys(from), ...Object.keys(to)])]
      .filter((key) => Object.hasOwn(from, key) !== Object.hasOwn(to, key) || !jsonEqual(from[key], to[key]))
      .map((key) => ({ path: [name, key], value: to[key], exists: Object.hasOwn(to, key) }));
  });
}

/** Where the map is looked at. Neither means anything without the other. */
const PLACE_FIELDS: readonly (keyof PaneMindmapState)[] = ["viewport", "frame"];

const DRAWN_FIELDS: readonly (keyof PaneMindmapState & string)[] = ["layout", "overrides", "showBlocks", "viewport"];

function normalizeState(stored: unknown): PaneMindmapState {
  const { mode, layout, overrides, showBlocks, viewport, frame, collapsed, stacked, focus } = asPlainObject(stored);
  return {
    mode: NOTE_VIEWS.find((view) => view === mode) ?? "text",
    ...normalizeDrawing({ layout, overrides, showBlocks }),
    viewport: normalizeMindmapViewport(viewport),
    frame: frameOf(frame),
    collapsed: textsOf(collapsed),
    stacked: textsOf(stacked),
    focus: typeof focus === "string" && focus ? focus : null,
  };
}

/** The fields of a change that mean something, as they are kept. */
function normalizePatch(patch: MindmapViewState, state: PaneMindmapState): Partial<PaneMindmapState> {
  const merged = normalizeState({
    ...state,
    ...patch,
    ...(isPlainObject(patch.layout) && { layout: { ...state.layout, ...patch.layout } }),
    ...(isPlainObject(patch.viewport) && { viewport: { ...state.viewport, ...patch.viewport } }),
  });
  return Object.fromEntries(
    Object.entries(merged).filter(([name]) => patch[name as keyof MindmapViewState] !== undefined),
  );
}

function normalizeDrawing(props: Readonly<Record<string, unknown>>) {
  const { layout, overrides, showBlocks } = normalizeMindmapProps(props);
  return { layout, overrides, showBlocks } as Pick<PaneMindmapState, "layout" | "overrides" | "showBlocks">;
}

function frameOf(value: unknown): FrameSize | null {
  const { width, height } = asPlainObject(value);
  const isLength = (length: unknown): length is number => Number.isFinite(length) && Number(length) > 0;
  return isLength(width) && isLength(height) ? { width, height } : null;
}

function textsOf(value: unknown): readonly string[] {
  return Array.isArray(value) ? value.filter((one) => typeof one === "string") : [];
}
