import { jsonEqual } from "../../../shared/json/values";
import { joinTypedWords } from "../../../ui/note-session/canvas-words";
import { KeptWork, type LeftWork } from "../../../ui/note-session/left-work";
import { canvasProblem } from "../../../ui/records/canvas/canvas-file";
import { flowToCanvas } from "../../../ui/records/canvas/flow";
import { stampChangedCanvasLayouts } from "../../../ui/records/canvas/layout-stamps";
import { emptyCanvas } from "../../../ui/records/canvas/normalize";
import { mergeCanvasThreeWay } from "../../../ui/records/canvas/three-way-merge";
import type { CanvasDocument } from "../../../ui/records/canvas/types";
import type { SidecarOperations } from "../../../ui/vault/data-layer/operations/sidecars";
import type { CanvasNodeList, CanvasSaveOptions } from "../contracts/editor";
import { asCanvasDocument, type ForeignChange, hasForeignChanges, settleContestedCanvas } from "./take-in";

export interface BoardFilePorts {
  readonly canvasId: string;
  readonly data: Pick<SidecarOperations, "getCanvas" | "saveCanvas" | "keepCanvasVersion">;
  /** The name under which this device stamps what it moves. */
  layoutActor(): string;
  /** What the file says beyond the board that was saved. */
  onForeignChange(change: ForeignChange): void;
  /** Someone else changed the same things. Theirs stands, and ours is a version in History. */
  onContested(): void;
}

export type BoardSave =
  | { readonly status: "saved"; readonly before: CanvasDocument; readonly after: CanvasDocument }
  | { readonly status: "empty" | "contested" };

/** By this one finds the version among those that were saved. */
const UNSAVED = { source: "unsaved" } as const;

interface Attempt {
  readonly kind: "merged" | "empty" | "conflict";
  readonly reason?: string;
  readonly local: CanvasDocument;
  readonly next: CanvasDocument;
  readonly isForeign: boolean;
}

/**
 * The file of an open board. Others may write it at any time: each save reads it anew and puts together what was
 * changed here since `base` and what was changed there.
 */
export class BoardFile {
  /** What the file held when this board last read or wrote it. */
  base: CanvasDocument = emptyCanvas();
  /** The last board that became a version because the file didn't take it. A save that fails is tried again and again. */
  private kept: CanvasDocument | null = null;
  private readonly work: KeptWork;

  constructor(private readonly ports: BoardFilePorts) {
    this.work = new KeptWork(ports.canvasId);
  }

  /**
   * Reads the file anew, and gives the reason why it may only be looked at, if there is one. `left` is what an earlier
   * window could not save.
   */
  async read(): Promise<{
    readonly canvas: CanvasDocument;
    readonly problem: string;
    readonly left: LeftWork | null;
  }> {
    const { canvasId, data } = this.ports;
    const [stored, left] = await Promise.all([data.getCanvas(canvasId), this.work.read()]);
    const canvas = isMissing(stored) ? emptyCanvas() : asCanvasDocument(stored);
    return { canvas, problem: isMissing(stored) ? "" : (canvasProblem(stored)?.message ?? ""), left };
  }

  async save(nodes: CanvasNodeList, options: CanvasSaveOptions = {}): Promise<BoardSave> {
    const { base } = this;
    const edited = flowToCanvas(nodes, base);
    try {
      const saved = await this.write(nodes, edited, options);
      this.work.forget();
      return saved;
    } catch (error) {
      this.work.keep({ own: edited, before: base });
      throw error;
    }
  }

  private async write(
    nodes: CanvasNodeList,
    edited: CanvasDocument,
    { allowEmpty = false }: CanvasSaveOptions,
  ): Promise<BoardSave> {
    const { canvasId, data, onForeignChange } = this.ports;
    const { base } = this;
    let attempt!: Attempt;
    await data.saveCanvas(canvasId, (stored) => {
      attempt = this.merge(base, edited, stored, allowEmpty);
      return attempt.kind === "merged" && !jsonEqual(attempt.next, stored) ? attempt.next : null;
    });
    const { kind, local, next } = attempt;
    if (kind === "empty") {
      console.warn("[canvases] skipped an unexpected empty canvas save");
      return { status: "empty" };
    }
    if (kind === "conflict") {
      console.warn("[canvases] skipped a conflicting stale Canvas save:", attempt.reason);
      await this.settle(base, local, nodes);
      return { status: "contested" };
    }
    this.base = next;
    if (attempt.isForeign) onForeignChange({ shown: local, next, shownNodes: nodes });
    return { status: "saved", before: base, after: local };
  }

  /** Keeps a board that can't be saved as a version. */
  async keep(nodes: CanvasNodeList): Promise<void> {
    const { canvasId, data } = this.ports;
    await data.keepCanvasVersion(canvasId, flowToCanvas(nodes, this.base), UNSAVED);
    this.work.forget();
  }

  /** Takes in what others wrote while nothing was unsaved here. */
  async refresh(nodes: () => CanvasNodeList): Promise<void> {
    const { canvasId, data, onForeignChange } = this.ports;
    const { base } = this;
    const shownNodes = nodes();
    const stored = await data.getCanvas(canvasId);
    // A missing or half-written file takes nothing off the board; the next save writes all of it.
    if (this.base !== base || isMissing(stored) || canvasProblem(stored)) return;
    const next = asCanvasDocument(stored);
    if (jsonEqual(next, base)) return;
    this.base = next;
    onForeignChange({ shown: base, next, shownNodes });
  }

  private merge(base: CanvasDocument, edited: CanvasDocument, stored: unknown, allowEmpty: boolean): Attempt {
    // No file says nothing about its cards: it never means that someone removed them all.
    const theirs = isMissing(stored) ? base : asCanvasDocument(stored);
    const seen = [...edited.nodes, ...theirs.nodes];
    const local = stampChangedCanvasLayouts(base, edited, this.ports.layoutActor(), seen);
    const attempt = { local, next: local, isForeign: false };
    const hasNodes = (canvas: CanvasDocument) => canvas.nodes.length > 0;
    if (!allowEmpty && !hasNodes(local) && hasNodes(base) && hasNodes(theirs)) return { ...attempt, kind: "empty" };
    if (theirs === base) return { ...attempt, kind: "merged" };
    const merged = mergeCanvasThreeWay(base, ...joinTypedWords(base, local, theirs));
    if (merged.kind === "conflict") return { ...attempt, kind: "conflict", reason: merged.reason };
    const isForeign = hasForeignChanges(merged.classification);
    return { ...attempt, kind: "merged", next: isForeign ? asCanvasDocument(merged.value) : local, isForeign };
  }

  /** Keeps our board where it can be found again, and goes on with what both sides can agree on. */
  private async settle(base: CanvasDocument, local: CanvasDocument, shownNodes: CanvasNodeList): Promise<void> {
    const { canvasId, data, onForeignChange, onContested } = this.ports;
    if (!jsonEqual(local, this.kept)) await data.keepCanvasVersion(canvasId, local, UNSAVED);
    this.kept = local;
    let next = local;
    await data.saveCanvas(canvasId, (stored) => {
      if (canvasProblem(stored)) throw new Error(canvasProblem(stored)!.message);
      next = isMissing(stored) ? local : settleContestedCanvas(base, local, asCanvasDocument(stored));
      return next;
    });
    this.base = next;
    onForeignChange({ shown: local, next, shownNodes });
    onContested();
  }
}

function isMissing(stored: unknown): boolean {
  return stored === null || stored === undefined;
}
