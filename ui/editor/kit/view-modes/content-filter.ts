import { forceParsing, syntaxTree, syntaxTreeAvailable } from "@codemirror/language";
import { EditorState, type Extension, type Range, StateField, Transaction } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView, ViewPlugin, WidgetType } from "@codemirror/view";
import { countOf } from "../../../../shared/count-of";
import { buildElement } from "../../../kit/build-element";
import type {
  ContentFilterCriterion,
  ContentFilterGap,
  ContentFilterSnapshot,
  TextRange,
} from "../contracts/view-modes";
import { textHiders } from "../hidden-ranges";
import { calloutLabel } from "../markdown/callouts";
import { explainRefusedEdits, refuseEdit } from "../refused-edits";
import { contentFilterReader } from "../state-values";
import { revealFilterGapAt, setFilterCriterion, setFilterHeadingContext, toggleFilterGap } from "../view-effects";
import { keepCaretOutOf } from "./caret-skips";
import {
  type ContentFilterState,
  computeContentFilter,
  normalizeFilterCriterion,
  overlaps,
} from "./content-filter-snapshot";
import { getFocusBounds } from "./focus-mode";
import "./view-modes.css";

const NO_FILTER: ContentFilterState = Object.freeze({ criterion: null, showAncestorHeadings: true, revealed: [] });

/** How long the parser may hold up the page before it pauses. */
const PARSE_SLICE_MS = 20;

const filterField = StateField.define<ContentFilterState>({
  create: () => NO_FILTER,
  update: updateContentFilterState,
});

export interface ContentFilterExtensionOptions {
  readonly initialState?: Partial<ContentFilterState>;
  readonly onChange?: (snapshot: ContentFilterSnapshot) => void;
  /** Hears that an edit was refused because it would have changed text that doesn't show. */
  readonly onBlockedEdit?: () => void;
}

/** Shows only the paragraphs, items and quotes that meet a criterion. */
export function createContentFilterExtension(options: ContentFilterExtensionOptions = {}): Extension {
  const { initialState, onChange, onBlockedEdit } = options;
  return [
    filterField.init(() => ({
      criterion: normalizeFilterCriterion(initialState?.criterion),
      showAncestorHeadings: initialState?.showAncestorHeadings !== false,
      revealed: Array.isArray(initialState?.revealed) ? initialState.revealed : [],
    })),
    contentFilterReader.of(getContentFilterSnapshot),
    contentFilterDecorations,
    keepHiddenText(onBlockedEdit),
    keepCaretOutOf((state) => (isFiltered(state) ? getContentFilterSnapshot(state).hiddenGaps : [])),
    contentFilterChangeNotifier(onChange),
    wholeDocumentParser,
    textHiders.of({
      reason: "filter",
      hiddenRanges: (state) => getContentFilterSnapshot(state).hiddenGaps,
      reveal(view, position) {
        const isHidden = findGap(getContentFilterSnapshot(view.state).hiddenGaps, position) !== null;
        if (isHidden) view.dispatch({ effects: revealFilterGapAt.of(position) });
        return isHidden;
      },
    }),
  ];
}

interface KnownSnapshot {
  readonly tree: unknown;
  readonly doc: unknown;
  readonly focus: string;
  readonly snapshot: ContentFilterSnapshot;
}

/** Decorations, reports and commands ask for the same one after each update. */
const snapshots = new WeakMap<ContentFilterState, KnownSnapshot>();

export function getContentFilterSnapshot(state: EditorState): ContentFilterSnapshot {
  return snapshotOf(state, state.field(filterField, false) ?? NO_FILTER);
}

function snapshotOf(state: EditorState, filter: ContentFilterState): ContentFilterSnapshot {
  const tree = syntaxTree(state);
  const bounds = filter.criterion && getFocusBounds(state);
  const focus = bounds ? `${bounds.from}:${bounds.to}` : "";
  const known = snapshots.get(filter);
  if (known && known.doc === state.doc && known.tree === tree && known.focus === focus) return known.snapshot;
  const snapshot = computeContentFilter(state, filter);
  snapshots.set(filter, { tree, doc: state.doc, focus, snapshot });
  return snapshot;
}

export function updateContentFilterState(before: ContentFilterState, transaction: Transaction): ContentFilterState {
  let filter = before;
  if (transaction.docChanged && filter.revealed.length > 0) {
    const revealed = filter.revealed.map(({ from, to }) => ({
      from: transaction.changes.mapPos(from, -1),
      to: transaction.changes.mapPos(to, 1),
    }));
    filter = { ...filter, revealed };
  }
  for (const effect of transaction.effects) {
    if (effect.is(setFilterCriterion)) {
      filter = { ...filter, criterion: normalizeFilterCriterion(effect.value), revealed: [] };
    } else if (effect.is(setFilterHeadingContext)) {
      filter = { ...filter, showAncestorHeadings: effect.value !== false, revealed: [] };
    } else if (effect.is(toggleFilterGap)) {
      const others = filter.revealed.filter((range) => !overlaps(range, effect.value));
      const isOpen = others.length < filter.revealed.length;
      filter = { ...filter, revealed: isOpen ? others : [...others, effect.value] };
    } else if (effect.is(revealFilterGapAt) && filter.criterion) {
      filter = revealGapAt(filter, transaction.state, effect.value);
    }
  }
  // Whoever writes sees what they write.
  if (transaction.docChanged && filter.criterion && transaction.annotation(Transaction.userEvent)) {
    filter = revealGapAt(filter, transaction.state, transaction.state.selection.main.head);
  }
  return filter;
}

function revealGapAt(filter: ContentFilterState, state: EditorState, position: number): ContentFilterState {
  const gap = findGap(snapshotOf(state, filter).hiddenGaps, position);
  return gap ? { ...filter, revealed: [...filter.revealed, { from: gap.from, to: gap.to }] } : filter;
}

function findGap(gaps: readonly ContentFilterGap[], position: number): ContentFilterGap | null {
  return gaps.find(({ from, to }) => from <= position && position <= to) ?? null;
}

function isFiltered(state: EditorState): boolean {
  return (state.field(filterField, false) ?? NO_FILTER).criterion !== null;
}

/** Refuses edits that would take hidden text away with what is selected around it. */
function keepHiddenText(onBlockedEdit?: () => void): Extension {
  const refusal = EditorState.transactionFilter.of((transaction) => {
    const { startState, changes, docChanged } = transaction;
    const isEdit = docChanged && ["input", "delete", "move"].some((event) => transaction.isUserEvent(event));
    if (!isEdit || startState.readOnly || !isFiltered(startState)) return transaction;
    const { hiddenGaps } = getContentFilterSnapshot(startState);
    let isSafe = true;
    changes.iterChangedRanges((from, to) => {
      const isHidden = from < to && hiddenGaps.some((gap) => overlaps(gap, { from, to }));
      if (isHidden && !isListOrder(startState, { from, to })) isSafe = false;
    }, true);
    if (isSafe) return transaction;
    if (onBlockedEdit) queueMicrotask(onBlockedEdit);
    return refuseEdit("This would also change text that the filter hides. Show that text first.");
  });
  return [refusal, explainRefusedEdits];
}

/** Whether a range holds no more than an item's indentation and number, which follow the items that show. */
function isListOrder({ doc }: EditorState, { from, to }: TextRange): boolean {
  const line = doc.lineAt(from);
  const order = /^[ \t]*(?:\d{1,9}(?=[.)](?:[ \t]|$)))?/.exec(line.text)![0];
  return to <= line.from + order.length;
}

const contentFilterDecorations = StateField.define<{ snapshot: ContentFilterSnapshot; drawn: DecorationSet }>({
  create: (state) => drawGaps(getContentFilterSnapshot(state)),
  update(value, { state }) {
    const snapshot = getContentFilterSnapshot(state);
    return snapshot === value.snapshot ? value : drawGaps(snapshot);
  },
  provide: (field) => EditorView.decorations.from(field, ({ drawn }) => drawn),
});

function drawGaps(snapshot: ContentFilterSnapshot) {
  const { criterion, hiddenGaps, revealedGaps } = snapshot;
  if (!criterion) return { snapshot, drawn: Decoration.none };
  const ranges: Range<Decoration>[] = hiddenGaps.map((gap) =>
    Decoration.replace({ widget: new ContentFilterGapWidget(gap, criterion), block: true }).range(gap.from, gap.to),
  );
  // Not behind the line above: what is typed at that line's end would then take the line break with it.
  for (const gap of revealedGaps) {
    const widget = new ContentFilterHideContextWidget(gap, criterion);
    ranges.push(Decoration.widget({ widget, block: true, side: -1 }).range(gap.from));
  }
  return { snapshot, drawn: Decoration.set(ranges, true) };
}

abstract class GapButton extends WidgetType {
  constructor(
    readonly gap: ContentFilterGap,
    readonly criterion: ContentFilterCriterion,
  ) {
    super();
  }

  /** Typing above moves a gap, which must not draw its button anew: where the gap stands is asked when pressed. */
  override eq({ gap, criterion }: GapButton): boolean {
    return (
      gap.contentUnitCount === this.gap.contentUnitCount && JSON.stringify(criterion) === JSON.stringify(this.criterion)
    );
  }

  protected createButton(view: EditorView, attributes: { class: string; text: string; title: string }): HTMLElement {
    const swallow = (event: Event) => {
      event.preventDefault();
      event.stopPropagation();
    };
    return buildElement("div", { class: "cm-content-filter-row" }, [
      buildElement("button", {
        type: "button",
        "aria-label": attributes.title,
        ...attributes,
        onMousedown: swallow,
        onClick: (event) => {
          swallow(event);
          const row = (event.currentTarget as HTMLElement).parentElement!;
          const gap = findGap(this.gapsOf(getContentFilterSnapshot(view.state)), view.posAtDOM(row));
          if (gap) view.dispatch({ effects: toggleFilterGap.of({ from: gap.from, to: gap.to }) });
        },
      }),
    ]);
  }

  /** Those among which the widget's own stands. */
  protected abstract gapsOf(snapshot: ContentFilterSnapshot): readonly ContentFilterGap[];

  override ignoreEvent(): boolean {
    return true;
  }
}

/** Stands for text that a filter leaves out, and opens it. */
export class ContentFilterGapWidget extends GapButton {
  protected override gapsOf({ hiddenGaps }: ContentFilterSnapshot): readonly ContentFilterGap[] {
    return hiddenGaps;
  }

  override toDOM(view: EditorView): HTMLElement {
    return this.createButton(view, {
      class: "cm-foldPlaceholder cm-content-filter-gap",
      text: `… ${sections(this.gap, "content")} hidden`,
      title: `Show content omitted by the ${criterionLabel(this.criterion)} filter`,
    });
  }
}

/** Closes text again that a filter had left out. */
export class ContentFilterHideContextWidget extends GapButton {
  protected override gapsOf({ revealedGaps }: ContentFilterSnapshot): readonly ContentFilterGap[] {
    return revealedGaps;
  }

  override toDOM(view: EditorView): HTMLElement {
    return this.createButton(view, {
      class: "cm-content-filter-hide-context",
      text: "Hide context",
      title: `Hide ${sections(this.gap, "revealed content")}`,
    });
  }
}

function sections({ contentUnitCount }: ContentFilterGap, kind: string): string {
  return countOf(contentUnitCount, `${kind} section`);
}

function criterionLabel(criterion: ContentFilterCriterion): string {
  switch (criterion.kind) {
    case "tag":
      return `#${criterion.tag}`;
    case "mention":
      return `@${criterion.mention}`;
    case "callout":
      return `${calloutLabel(criterion.type)} callout`;
    case "highlight":
      return "highlight";
  }
}

/** Tells whoever shows the filter what it finds, whenever that changes. */
function contentFilterChangeNotifier(onChange: ContentFilterExtensionOptions["onChange"]): Extension {
  return [
    EditorView.editorAttributes.compute(
      [filterField],
      (state): Record<string, string> => (isFiltered(state) ? { class: "cm-content-filter-active" } : {}),
    ),
    onChange ? reportChanges(onChange) : [],
  ];
}

function reportChanges(onChange: (snapshot: ContentFilterSnapshot) => void): Extension {
  const reporter = ViewPlugin.define((view) => {
    let isDestroyed = false;
    let snapshot = getContentFilterSnapshot(view.state);
    let key = observableKey(snapshot);
    queueMicrotask(() => {
      if (!isDestroyed) onChange(getContentFilterSnapshot(view.state));
    });
    return {
      report(state: EditorState) {
        const next = getContentFilterSnapshot(state);
        if (next === snapshot) return;
        snapshot = next;
        const nextKey = observableKey(next);
        if (nextKey === key) return;
        key = nextKey;
        onChange(next);
      },
      destroy() {
        isDestroyed = true;
      },
    };
  });
  // Listeners come after the update, when they may change the editor again.
  return [reporter, EditorView.updateListener.of(({ view, state }) => view.plugin(reporter)?.report(state))];
}

function observableKey(snapshot: ContentFilterSnapshot): string {
  const { criterion, showAncestorHeadings } = snapshot;
  if (!criterion) return JSON.stringify({ criterion, showAncestorHeadings });
  const { matchCount, tags, callouts, revealed } = snapshot;
  return JSON.stringify({ criterion, showAncestorHeadings, matchCount, tags, callouts, revealed });
}

/** The parser stops some way below what is in view. A filter has to know the whole note. */
const wholeDocumentParser = ViewPlugin.define((view) => {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const parseOn = () => {
    timer = undefined;
    if (!isFiltered(view.state) || syntaxTreeAvailable(view.state, view.state.doc.length)) return;
    forceParsing(view, view.state.doc.length, PARSE_SLICE_MS);
    schedule();
  };
  const schedule = () => {
    if (timer === undefined && isFiltered(view.state) && !syntaxTreeAvailable(view.state, view.state.doc.length)) {
      timer = setTimeout(parseOn);
    }
  };
  schedule();
  return { update: schedule, destroy: () => clearTimeout(timer) };
});
