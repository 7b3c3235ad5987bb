import { syntaxTree } from "@codemirror/language";
import { type EditorState, type Extension, Facet, Prec, StateField, type Transaction } from "@codemirror/state";
import { Decoration, type DecorationSet, Direction, EditorView, keymap, type WidgetType } from "@codemirror/view";
import { blockRangeFilter, caretEdge, drawBlock, isDecorationRefresh, roomBesideBlocks } from "../kit/block-widgets";
import { movesCaret } from "../kit/caret";
import { listHiddenRanges, textHiders } from "../kit/hidden-ranges";
import { lasting } from "../kit/lasting-widgets";
import { getStructureIndex } from "../kit/structure/structure-index";
import { followBlockNodes } from "./block-nodes";

/** A range that something is drawn in place of. */
export interface Replacement {
  readonly from: number;
  readonly to: number;
  readonly block: boolean;
}

interface ReplacementOptions<Entry extends Replacement> {
  /**
   * Every candidate of the document, in order: found among its code, formulas and quotes, unless there is a `follow`.
   * Runs on each change to one of those, so it must not read the text again.
   */
  find(state: EditorState): readonly Entry[];
  /** Finds them after a change from what was known before. Without it, `find` runs again. */
  follow?(entries: readonly Entry[], transaction: Transaction): readonly Entry[];
  /** Whether the source shows in place of the drawing. */
  isRevealed(state: EditorState, entry: Entry): boolean;
  createWidget(state: EditorState, entry: Entry): WidgetType;
  /**
   * Takes the caret into the drawing. Without it, the arrow keys lead to the source. Within a line, one comes from its
   * very beginning or end.
   */
  enter?(view: EditorView, entry: Entry, forward: boolean, withinLine: boolean): void;
  /** What parts a drawn block from text that is written at its edge; a line break by default. */
  readonly gap?: string;
  /** Marks the source while it shows. */
  readonly sourceMark?: Decoration;
  /** Changes when every widget must be made anew. */
  version?(state: EditorState): unknown;
}

interface Value<Entry> {
  readonly entries: readonly Entry[];
  readonly revealed: string;
  readonly hidden: string;
  readonly version: unknown;
  readonly decorations: DecorationSet;
}

/** Keeps drawings in place of blocks of text. Blocks decide how high a text is, so they can't wait for the view. */
export function blockReplacements<Entry extends Replacement>(options: ReplacementOptions<Entry>) {
  const revealedKey = (state: EditorState, entries: readonly Entry[]) => {
    let key = "";
    for (let index = 0; index < entries.length; index += 1) {
      const entry = entries[index]!;
      if (options.isRevealed(state, entry)) key += `${index},`;
      else {
        const edge = caretEdge(state, entry);
        if (edge) key += `${index} ${edge},`;
      }
    }
    return key;
  };

  const build = (state: EditorState, entries: readonly Entry[]): Value<Entry> => {
    const isAllowed = blockRangeFilter(state);
    const ranges = [];
    for (const entry of entries) {
      const { from, to, block } = entry;
      if (!isAllowed(from, to)) continue;
      if (options.isRevealed(state, entry)) {
        if (options.sourceMark && from < to) ranges.push(options.sourceMark.range(from, to));
      } else if (block) ranges.push(...drawBlock(state, entry, options.createWidget(state, entry)));
      else ranges.push(Decoration.replace({ widget: lasting(options.createWidget(state, entry)) }).range(from, to));
    }
    return {
      entries,
      revealed: revealedKey(state, entries),
      hidden: hiddenKey(state),
      version: options.version?.(state),
      decorations: Decoration.set(ranges, true),
    };
  };

  const update = (value: Value<Entry>, transaction: Transaction): Value<Entry> => {
    const { startState, state } = transaction;
    const areBlocksMoved =
      transaction.docChanged &&
      followBlockNodes(transaction) &&
      getStructureIndex(startState).fences === getStructureIndex(state).fences;
    const isOtherTree = syntaxTree(startState) !== syntaxTree(state);
    const moved = areBlocksMoved && !options.follow ? moveEntries(value.entries, transaction) : null;
    const follow = options.follow ?? (() => moved ?? options.find(state));
    const isSame = !transaction.docChanged && (!isOtherTree || options.follow !== undefined);
    const entries = isSame ? value.entries : follow(value.entries, transaction);
    if (
      isDecorationRefresh(transaction) ||
      startState.readOnly !== state.readOnly ||
      options.version?.(state) !== value.version ||
      (transaction.effects.length > 0 && hiddenKey(state) !== value.hidden)
    ) {
      return build(state, entries);
    }
    const isRevealedElsewhere =
      (transaction.docChanged || movesCaret(startState, state)) && revealedKey(state, entries) !== value.revealed;
    if (isRevealedElsewhere) return build(state, entries);
    if (entries === value.entries) return value;
    // Typing elsewhere only moves what is drawn.
    return entries === moved || isMoved(value.entries, entries, transaction)
      ? { ...value, entries, decorations: value.decorations.map(transaction.changes) }
      : build(state, entries);
  };

  return StateField.define<Value<Entry>>({
    create: (state) => build(state, options.find(state)),
    update,
    provide: (field) => [
      EditorView.decorations.from(field, (value) => value.decorations),
      roomBesideBlocks(options.gap ?? "\n", (state, position) => {
        const entry = state.field(field).entries.find(({ from, to }) => from === position || to === position);
        return entry?.block && !options.isRevealed(state, entry) ? entry : null;
      }),
      drawnBlocks.of((state) =>
        state.field(field).entries.flatMap((entry) => {
          if (!entry.block) return [];
          const { enter } = options;
          if (!enter) return entry;
          const isShown = !options.isRevealed(state, entry);
          const isApart = (options.gap?.length ?? 0) > 1;
          return { ...entry, isShown, isApart, enter: (view, ...way) => enter(view, entry, ...way) };
        }),
      ),
    ],
  });
}

interface DrawnBlock extends Replacement {
  readonly isShown?: boolean;
  /** Text right below would become a part of it. */
  readonly isApart?: boolean;
  readonly enter?: (view: EditorView, forward: boolean, withinLine: boolean) => void;
}

/** Every block that is drawn in place of its lines. */
const drawnBlocks = Facet.define<(state: EditorState) => readonly DrawnBlock[]>();

/** The arrow keys pass over what is drawn as a block. This lets them into the drawing, or into its source. */
function enterBlock(view: EditorView, forward: boolean): boolean {
  const { state } = view;
  const { main } = state.selection;
  if (!main.empty || state.readOnly) return false;
  const line = state.doc.lineAt(main.head);
  const neighbour = forward ? line.to + 1 : line.from - 1;
  const block = state
    .facet(drawnBlocks)
    .flatMap((list) => list(state))
    .find(({ from, to }) => (forward ? from : to) === neighbour);
  if (!block) return false;
  // A long line has several rows to go through first.
  const next = view.moveVertically(main, forward).head;
  if (next > line.from && next < line.to && next !== main.head) return false;
  if (block.enter) {
    block.enter(view, forward, false);
    return true;
  }
  const anchor = forward ? block.from : state.doc.lineAt(block.to).from;
  view.dispatch({ selection: { anchor }, scrollIntoView: true, userEvent: "select" });
  return true;
}

/** From the edge of a block, the end of the line above or the start of the one below, the next step leads into it. */
function enterBeside(view: EditorView, forward: boolean, deletes = false): boolean {
  const { state } = view;
  const { head, empty } = state.selection.main;
  if (!empty || state.readOnly) return false;
  const line = state.doc.lineAt(head);
  const edge = head === (forward ? line.to : line.from) ? head + (forward ? 1 : -1) : head;
  const block = state
    .facet(drawnBlocks)
    .flatMap((list) => list(state))
    .find(({ from, to, isShown, isApart }) => {
      const isBehindGap = deletes && !forward && isApart && head === line.from && to === head - 2;
      return isShown && (edge === (forward ? from : to) || isBehindGap);
    });
  block?.enter?.(view, forward, true);
  return block !== undefined;
}

/** Deleting the line breaks beside a block would take the text into it. The caret goes there instead. */
function deleteBeside(view: EditorView, forward: boolean): boolean {
  const { doc, selection } = view.state;
  return doc.lineAt(selection.main.head).text.trim() !== "" && enterBeside(view, forward, true);
}

export const arrowsEnterBlocks: Extension = Prec.high(
  keymap.of([
    { key: "ArrowDown", run: (view) => enterBlock(view, true) },
    { key: "ArrowUp", run: (view) => enterBlock(view, false) },
    { key: "ArrowLeft", run: (view) => enterBeside(view, view.textDirection === Direction.RTL) },
    { key: "ArrowRight", run: (view) => enterBeside(view, view.textDirection === Direction.LTR) },
    { key: "Backspace", run: (view) => deleteBeside(view, false) },
    { key: "Delete", run: (view) => deleteBeside(view, true) },
  ]),
);

function hiddenKey(state: EditorState): string {
  if (state.facet(textHiders).length === 0) return "";
  return listHiddenRanges(state)
    .map(({ from, to }) => `${from}-${to}`)
    .join();
}

/** Whether the new entries are the old ones at other places: equal but for where they stand. */
function isMoved<Entry extends Replacement>(
  before: readonly Entry[],
  after: readonly Entry[],
  { changes }: Transaction,
): boolean {
  if (before.length !== after.length) return false;
  return before.every((entry, index) => {
    const next = after[index]!;
    return (
      // A drawn block would grow over what is inserted at its ends, and hide it.
      next.to - next.from === changes.mapPos(entry.to, 1) - changes.mapPos(entry.from, -1) &&
      next.from === changes.mapPos(entry.from, 1) &&
      next.to === changes.mapPos(entry.to, -1) &&
      isSameButPlace(entry, next)
    );
  });
}

/** Entries that the change left alone. Those above it stay themselves. */
function moveEntries<Entry extends Replacement>(entries: readonly Entry[], { changes }: Transaction): readonly Entry[] {
  let isSame = true;
  const moved = entries.map((entry) => {
    const from = changes.mapPos(entry.from, 1);
    if (from === entry.from) return entry;
    isSame = false;
    return { ...entry, from, to: from + entry.to - entry.from };
  });
  return isSame ? entries : moved;
}

function isSameButPlace<Entry extends Replacement>(a: Entry, b: Entry): boolean {
  for (const key in a) if (key !== "from" && key !== "to" && a[key] !== b[key]) return false;
  return true;
}
