import type { MindmapArrangement, MindmapCommandMapping } from "./commands";
import type {
  BlockEditSession,
  LabelEditSession,
  MindmapController,
  MindmapControllerOptions,
  MindmapControllerSnapshot,
  MindmapNodeReference,
  MindmapNotice,
  MindmapPendingStep,
} from "./controller";
import type { MindmapIdentity } from "./identity";
import type { MindmapMeasuredSize, MindmapPoint } from "./layout";
import type { MindmapHeadingRecord, MindmapSourceModel } from "./source";
import type { MindmapTextBlock } from "./text-blocks";
import type { MindmapViewport } from "./view-state";

/**
 * What the modules of the controller work on. The controller is one object put together from families of operations
 * that know each other only through this type. A family is
 *
 * 1. an interface of its operations: in `controller.ts` for what the surface calls, below for what other families call;
 * 2. a function `(map: MindmapControllerInternals) => ItsOperations`, and its line in `../controller/families.ts`.
 *
 * Call other families through `map`, and only once everything is put together: not yet in the family's own function.
 *
 * A command that rewrites the note goes this way; `../controller/commands.ts` has the steps:
 *
 * ```ts
 * const begun = beginCommand(map); // nothing else waits, what was typed is closed, the note can be written
 * if (begun.refusal) return begun.refusal;
 * const plan = …; // against begun.capture.source
 * const written = writeStep(map, "Move heading", begun.capture, plan.content, plan.mapping);
 * if (written.refusal) return written.refusal;
 * map.closeGroup(written.groupId);
 * map.setState({ selectedId: … });
 * map.publish();
 * return commandResult("committed", { commandId: written.groupId });
 * ```
 */
export interface MindmapControllerInternals extends MindmapControllerFrame, MindmapSharedSteps, MindmapController {}

/** Never changed: each change makes a new one. */
export interface MindmapControllerState {
  /** The node at which the keyboard is. */
  readonly selectedId: string | null;
  /** On which the bulk commands act. */
  readonly selectionIds: readonly string[];
  readonly focusId: string | null;
  readonly collapsedIds: ReadonlySet<string>;
  /** Headings that show their text. */
  readonly stackedIds: ReadonlySet<string>;
  /** Blocks that show what is nested in them. */
  readonly expandedTextIds: ReadonlySet<string>;
  readonly measuredSizes: ReadonlyMap<string, MindmapMeasuredSize>;
  readonly previewPositions: ReadonlyMap<string, MindmapPoint>;
  readonly labelEdit: LabelEditSession | null;
  readonly blockEdit: BlockEditSession | null;
  readonly pending: MindmapPendingStep | null;
  readonly error: unknown;
  readonly viewport: MindmapViewport | null;
}

/** The note as it stood when a command looked at it. */
export interface MindmapCapture {
  readonly source: MindmapSourceModel;
  readonly text: string;
  /** Writes name it, and are refused once the note has another. */
  readonly revision: number;
  readonly writable: boolean;
}

/** A heading of the note, or the whole note. */
export type ResolvedNode =
  { readonly kind: "root" } | { readonly kind: "heading"; readonly heading: MindmapHeadingRecord };

/** What each controller holds, beside its operations. */
export interface MindmapControllerFrame {
  readonly options: MindmapControllerOptions;
  /** Read it anew after each write: the note's answer may have moved selection, folds and edits. */
  readonly state: MindmapControllerState;
  /** Changes the state without telling anybody; `publish` tells. */
  setState(patch: Partial<MindmapControllerState>): void;
  /** Makes a new snapshot and hands it to everybody. */
  publish(): MindmapControllerSnapshot;
  getLatest(): MindmapControllerSnapshot;
  listen(listener: (snapshot: MindmapControllerSnapshot) => void): () => void;
  isDisposed(): boolean;
  end(): void;

  /** The note as it stands now; null when it can't be read. */
  capture(): MindmapCapture | null;
  /** The headings of the note as it stands now, and their ids on the map. */
  getIdentity(): MindmapIdentity;
  displayIdOf(heading: MindmapHeadingRecord): string;
  /** The heading, or the whole note, that a node, an id or another name means. Null for text and what is gone. */
  resolveHeading(reference: MindmapNodeReference | null | undefined): ResolvedNode | null;
  /**
   * Every block of text of the note as it stands now, the one that is just being created included. With the keys of some
   * headings, only their blocks are sure to be there, and those that the map shows: in a long note that is far quicker.
   */
  getTextBlocks(headingKeys?: ReadonlySet<string>): readonly MindmapTextBlock[];

  /**
   * Writes the whole text against a revision, and publishes. Throws as `NoteProjection.replace` does; false when the
   * note reads so already. The mapping tells what became of the headings that the command names.
   */
  write(content: string, revision: number, mapping?: MindmapCommandMapping | MindmapArrangement): boolean;
  /** Opens a step of undo; null when that fails. All writes until its end belong to it. */
  openGroup(label: string): string | null;
  /** Closes the step and records it. Throws when it can't be closed. */
  closeGroup(groupId: string): void;
  /** Closes the step of a command that failed. Never throws. */
  abandonGroup(groupId: string): void;
  notify(notice: MindmapNotice): void;
  /** While it runs, the selection of several nodes outlives changes of the note, and `publish` does nothing. */
  keepSelection<Result>(work: () => Result): Result;
}

/** What families do for each other. */
export interface MindmapSharedSteps extends EditingSteps, NodeSteps, PositionSteps {}

/** Beside `MindmapEditingOperations`. */
export interface EditingSteps {
  /** Ends what is being typed. True when there was something. Throws when its step of undo can't be closed. */
  endOpenSession(): boolean;
  /** Called for each snapshot: the edited block follows the text, or its edit ends. Doesn't publish. */
  revalidateBlockEdit(): void;
  /** The blocks with the one that is just being created, which the text doesn't show yet. */
  withNewBlock(blocks: readonly MindmapTextBlock[]): readonly MindmapTextBlock[];
}

/** Beside `MindmapNodeOperations`. */
export interface NodeSteps {
  /** Opens the heading and all above it. Doesn't publish. */
  expandToHeading(heading: MindmapHeadingRecord): void;
  /** Shows and selects the block that starts on a line, and gives its id. Doesn't publish. */
  revealTextLine(line: number): string | null;
}

export type AnchorOutcome =
  | {
      readonly heading: MindmapHeadingRecord;
      readonly anchorId: string;
      /** The anchor was written into the note just now. */
      readonly requiredBodyWrite: boolean;
    }
  | { readonly reason: string; readonly error?: unknown };

/** Beside `MindmapPositionOperations`. */
export interface PositionSteps {
  /** Gives a heading an anchor, unless it has one. */
  ensureAnchorFor(reference: MindmapNodeReference | null): Promise<AnchorOutcome>;
  /** Saves folds and focus once the present event is over. */
  scheduleFoldSave(): void;
}
