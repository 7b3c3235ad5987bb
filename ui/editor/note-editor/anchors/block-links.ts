/*
 * Bundles the extensions that keep block anchors out of sight and intact, and puts a button with
 * the number of links at the start of the line that holds an anchor. A view plugin draws the
 * visible lines, and its decorations both hide the anchors and make the caret skip them. Counts
 * come from the backlinks facet, whose watcher sends an effect into the editor when they change. A
 * click on the button opens the popover with the links; pasted text has its plain ids converted
 * before it goes in.
 */
import { type Extension, Prec, RangeSetBuilder, StateEffect } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView, ViewPlugin, type ViewUpdate, WidgetType } from "@codemirror/view";
import { buildElement } from "../../../kit/build-element";
import { convertPlainBlockIds } from "../../../note/structure/anchor-tokens";
import { pasteText } from "../../kit/commands/insertions";
import type { BacklinkTarget } from "../../kit/contracts/block-backlinks";
import { DrawnLines } from "../../kit/drawn-lines";
import { changesLines } from "../../kit/hidden-ranges";
import { explainRefusedEdits } from "../../kit/refused-edits";
import { editorBlockBacklinks, editorSourceNoteId } from "../../kit/state-values";
import { getStructureIndex } from "../../kit/structure/structure-index";
import type { TextInView } from "../../kit/visible-lines";
import { listBlockAnchors, typedAnchors } from "./anchor-entries";
import { anchorFollowsBlock } from "./anchor-follows-block";
import {
  keepAnchoredBlocksApart,
  keepAnchorsUnique,
  keepCaretBeforeAnchors,
  protectBlockAnchors,
} from "./anchor-protection";
import { openBlockBacklinksPopover } from "./backlinks-popover";
import "./block-links.css";

type OpenBacklink = (target: BacklinkTarget) => void;

/** Hides the anchors of blocks, protects them, and shows how many links lead to each. */
export function blockLinks(openBacklink: OpenBacklink | undefined): Extension {
  // The paste handler has low precedence, so handlers of ordinary precedence get a paste first and
  // this one sees what they leave.
  return [
    typedAnchors,
    // Filters run from the last to the first: these two see an edit as the protection leaves it.
    anchorFollowsBlock,
    keepAnchoredBlocksApart,
    keepAnchorsUnique,
    explainRefusedEdits,
    protectBlockAnchors,
    keepCaretBeforeAnchors,
    anchorDecorations(openBacklink),
    Prec.low(EditorView.domEventHandlers({ paste: pasteWithHiddenAnchors })),
  ];
}

/**
 * Carries no value: its presence in a transaction says that counts may be out of date although the
 * text is the same.
 */
const linksChanged = StateEffect.define<null>();
const hidden = Decoration.replace({});

function anchorDecorations(openBacklink: OpenBacklink | undefined): Extension {
  return ViewPlugin.fromClass(
    class {
      readonly lines: DrawnLines;
      private readonly stopWatching: (() => void) | undefined;

      constructor(view: EditorView) {
        this.lines = new DrawnLines(view, (text) => drawAnchors(text, openBacklink));
        const noteId = view.state.facet(editorSourceNoteId);
        // Called below without its object, so an implementation of watch can't rely on "this".
        const { watch } = view.state.facet(editorBlockBacklinks) ?? {};
        if (noteId) this.stopWatching = watch?.(noteId, () => view.dispatch({ effects: linksChanged.of(null) }));
      }

      update(update: ViewUpdate): void {
        // New links change neither the text nor the viewport, so the effect is the one sign that
        // the counts need drawing.
        const hasNewLinks = update.transactions.some(({ effects }) =>
          effects.some((effect) => effect.is(linksChanged)),
        );
        this.lines.update(update, hasNewLinks || changesLines(update));
      }

      destroy(): void {
        // Without this the watcher would go on dispatching to a view that is gone.
        this.stopWatching?.();
      }
    },
    {
      decorations: ({ lines }) => lines.decorations,
      provide: (plugin) =>
        EditorView.atomicRanges.of((view) => view.plugin(plugin)?.lines.decorations ?? Decoration.none),
    },
  );
}

function drawAnchors({ state, visibleRanges }: TextInView, openBacklink: OpenBacklink | undefined): DecorationSet {
  const builder = new RangeSetBuilder<Decoration>();
  const noteId = state.facet(editorSourceNoteId);
  const backlinks = state.facet(editorBlockBacklinks);
  for (const { from, to } of visibleRanges) {
    const entries = listBlockAnchors(state, from, to);
    for (const [index, entry] of entries.entries()) {
      // The button belongs to the line and not to the entry, so two entries on one line must not
      // give two buttons. With a tie followed by "^id", the first entry takes its id from the
      // second, and the second is merely hidden.
      const lineStart = state.doc.lineAt(entry.from).from;
      // A heading's tie to the mind map may stand before its anchor.
      const owner = entry.anchorId ? entry : entries[index + 1];
      const isFirst = index === 0 || entries[index - 1]!.from < lineStart;
      // Comparing the block ends keeps a tie from borrowing the id of the next block's anchor.
      if (isFirst && noteId && backlinks && owner?.anchorId && owner.blockTo === entry.blockTo) {
        const count = backlinks.list(noteId, owner.anchorId).reduce((total, link) => total + link.count, 0);
        const widget = new BlockLinkIndicator(noteId, owner.anchorId, count, openBacklink);
        // The builder wants ranges sorted by position and then by side, so this comes before the
        // hidden range even where an anchor stands alone and both start at the line's start.
        builder.add(lineStart, lineStart, Decoration.widget({ widget, side: -1 }));
      }
      builder.add(entry.from, entry.to, hidden);
    }
  }
  return builder.finish();
}

class BlockLinkIndicator extends WidgetType {
  constructor(
    readonly noteId: string,
    readonly blockId: string,
    readonly count: number,
    private readonly openBacklink: OpenBacklink | undefined,
  ) {
    super();
  }

  /**
   * The count takes part, so that a new one leads to updateDOM; openBacklink doesn't, as it is the
   * same for all buttons of one plugin.
   */
  override eq(other: BlockLinkIndicator): boolean {
    return other.noteId === this.noteId && other.blockId === this.blockId && other.count === this.count;
  }

  override toDOM(view: EditorView): HTMLElement {
    const button = buildElement("button", {
      type: "button",
      class: "cm-block-link-indicator",
      "data-block-id": this.blockId,
      // The caret stays where it is.
      onMousedown: (event: Event) => event.preventDefault(),
      onClick: () => {
        const { noteId, blockId } = this;
        openBlockBacklinksPopover({ view, anchor: button, noteId, blockId }, this.openBacklink);
      },
    });
    this.showCount(button);
    return button;
  }

  /**
   * Keeps the button when just the count differs. Its click handler still belongs to the widget
   * that built it, so the ids have to match; false makes the editor build a new one.
   */
  override updateDOM(button: HTMLElement, _view: EditorView, from: this): boolean {
    if (from.noteId !== this.noteId || from.blockId !== this.blockId) return false;
    this.showCount(button);
    return true;
  }

  private showCount(button: HTMLElement): void {
    const label = this.count === 1 ? "1 link to this block" : `${this.count} links to this block`;
    // With no links the button stays, empty but labelled "0 links to this block".
    button.textContent = this.count > 0 ? String(this.count) : "";
    button.setAttribute("aria-label", label);
    button.dataset.tooltip = label;
  }

  /**
   * The button has handlers of its own, so the editor is told to leave its events alone.
   */
  override ignoreEvent(): boolean {
    return true;
  }
}

/** Ids of blocks from other programs come in as hidden anchors, not as signs at the end of lines. */
function pasteWithHiddenAnchors(event: ClipboardEvent, view: EditorView): boolean {
  const { state } = view;
  const text = event.clipboardData?.getData("text/plain") ?? "";
  const { from } = state.selection.main;
  // Document lines count from 1 and this index from 0. The line where the selection starts decides
  // whether the paste goes into code, which is left as it is.
  const isCode = getStructureIndex(state).fenced[state.doc.lineAt(from).number - 1] === 1;
  const rewritten = isCode ? text : convertPlainBlockIds(text);
  // False hands the paste on to the editor, so the event may be stopped only after this check.
  if (rewritten === text || state.readOnly) return false;
  event.preventDefault();
  pasteText(view, rewritten);
  return true;
}
