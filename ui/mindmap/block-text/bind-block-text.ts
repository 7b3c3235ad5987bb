import type { ProjectionResolution } from "../../editor/kit/projection/contracts";
import type {
  NoteProjection,
  ProjectionOptions,
  ProjectionSnapshot,
  ProjectionStatusEvent,
} from "../../editor/surfaces/projection/contracts";
import { openNoteProjection } from "../../editor/surfaces/projection/open-projection";
import type { NoteBodyHistory } from "../../note-session/lease";
import { blankBehind } from "../../note-session/merge-bodies";

/** A small editor that shows one block of a note. Its caret stays between the same words when it gets another text. */
export interface BlockTextSurface {
  setText(text: string, details: BlockTextDetails): void;
  /** Hears what the person types. The answer removes the listener. */
  onTextChange(listener: (text: string) => void): () => void;
  getText?(): string;
}

export interface BlockTextDetails {
  readonly source: "projection";
  readonly noteId: string;
  readonly blockId: string;
  readonly mode: BlockTextMode;
  readonly range: Pick<BlockTextBindingState, "from" | "to" | "lineStart" | "lineEnd">;
  readonly readOnly: boolean;
}

/** "block" is the anchored block alone, "section" a heading with all that stands below it. */
export type BlockTextMode = "block" | "section";

export interface BlockTextOptions {
  readonly noteId: string;
  /** The id of the block's anchor. The anchor itself never shows, and stays. */
  readonly blockId: string;
  readonly mode?: BlockTextMode;
  readonly surface: BlockTextSurface;
  /** Tags the edits, for the history that is to undo them. */
  readonly origin?: unknown;
  readonly history?: NoteBodyHistory;
  /** The block can't be found any more. The surface keeps the text it had. */
  readonly onLost?: (event: BlockTextLoss) => void;
  /** The note didn't take what was typed, and the surface shows the note's text again. */
  readonly onRefused?: (refusal: { readonly text: string; readonly error: unknown }) => void;
  /** Opens the block; `openNoteProjection` unless given. */
  readonly open?: typeof openNoteProjection;
}

export interface BlockTextLoss extends Pick<ProjectionStatusEvent, "status" | "reason" | "resolution"> {
  readonly noteId: string;
  readonly blockId: string;
  readonly mode: BlockTextMode;
}

/** Where the block stands in its note. */
export interface BlockTextBindingState {
  readonly mode: BlockTextMode;
  readonly from: number;
  readonly to: number;
  readonly lineStart: number | null;
  readonly lineEnd: number | null;
  readonly anchor: { readonly token: string; readonly format: string; readonly blockId: string } | null;
}

export interface BlockTextBinding {
  /** Null while the block can't be found. */
  readonly state: BlockTextBindingState | null;
  /** Shows the block's text as it stands now. */
  refresh(): BlockTextBindingState | null;
  setText(text: string): void;
  destroy(): void;
}

/** Ties a block of a note to a small editor: each shows what is written in the other. */
export async function bindBlockText(options: BlockTextOptions): Promise<BlockTextBinding> {
  const { noteId, blockId, mode = "block", onLost, open = openNoteProjection } = options;
  if (!noteId) throw new TypeError("bindBlockText: noteId is required");
  if (!blockId) throw new TypeError("bindBlockText: blockId is required");
  const projectionOptions: ProjectionOptions = {
    ...("origin" in options && { origin: options.origin }),
    ...(options.history && { history: options.history }),
    onLost: ({ status, reason, resolution }) => onLost?.({ noteId, blockId, mode, status, reason, resolution }),
  };
  const projection = await open(noteId, { kind: "anchor", blockId, extent: mode }, projectionOptions);
  try {
    return new Binding(options, mode, projection);
  } catch (error) {
    await projection.release();
    throw error;
  }
}

class Binding implements BlockTextBinding {
  state: BlockTextBindingState | null = null;
  private readonly endings: (() => void)[] = [];
  private isDestroyed = false;
  /** While the surface is given a text, what it reports is no typing. */
  private isApplying = false;
  private wasReadOnly: boolean | null = null;

  constructor(
    private readonly options: BlockTextOptions,
    private readonly mode: BlockTextMode,
    private readonly projection: NoteProjection,
  ) {
    try {
      this.apply(projection.getCurrent());
      this.endings.push(projection.subscribe((snapshot) => this.apply(snapshot), { emitCurrent: false }));
      this.endings.push(options.surface.onTextChange((text) => !this.isApplying && this.setText(text)));
    } catch (error) {
      this.disconnect();
      throw error;
    }
  }

  refresh(): BlockTextBindingState | null {
    if (!this.isDestroyed) this.apply(this.projection.getCurrent());
    return this.state;
  }

  setText(text: string): void {
    if (this.isDestroyed) return;
    try {
      this.projection.replace(text, { source: "block-text-binding" });
    } catch (error) {
      this.apply(this.projection.getCurrent());
      // It is in the note all the same when only somebody who follows the note has failed.
      const isWritten = (error as { readonly committed?: unknown } | null)?.committed === true;
      if (!isWritten) this.options.onRefused?.({ text, error });
    }
  }

  destroy(): void {
    if (this.isDestroyed) return;
    this.disconnect();
    void this.projection.release();
  }

  private disconnect(): void {
    this.isDestroyed = true;
    for (const end of this.endings) end();
  }

  private apply({ text, readOnly, resolution }: ProjectionSnapshot): void {
    if (this.isDestroyed) return;
    this.state = stateOf(resolution, this.mode);
    if (!this.state || text === undefined) return;
    const { surface, noteId, blockId } = this.options;
    const shown = surface.getText?.();
    const isSame = readOnly === this.wasReadOnly && shown !== undefined && withoutBlanks(shown) === withoutBlanks(text);
    this.wasReadOnly = readOnly;
    if (isSame) return;
    const { from, to, lineStart, lineEnd } = this.state;
    const range = { from, to, lineStart, lineEnd };
    this.isApplying = true;
    try {
      surface.setText(text + blankBehind(text, shown ?? ""), {
        source: "projection",
        noteId,
        blockId,
        mode: this.mode,
        range,
        readOnly,
      });
    } finally {
      this.isApplying = false;
    }
  }
}

/** The blanks at a line's end part it from the anchor, which the surface doesn't see. */
function withoutBlanks(text: string): string {
  return text.replace(/(?<![ \t])[ \t]+$/gm, "");
}

function stateOf(resolution: ProjectionResolution, mode: BlockTextMode): BlockTextBindingState | null {
  if (resolution.status !== "resolved") return null;
  const { sourceRange, identityEvidence: evidence, replacementRules: rules } = resolution;
  const lines = evidence.kind === "anchor" ? evidence : null;
  return Object.freeze({
    mode,
    ...sourceRange,
    lineStart: lines?.lineStart ?? null,
    lineEnd: lines?.lineEnd ?? null,
    anchor:
      rules.kind === "preserve-anchor" ? { token: rules.token, format: rules.format, blockId: rules.blockId } : null,
  });
}
