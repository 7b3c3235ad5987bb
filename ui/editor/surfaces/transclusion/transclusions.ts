import type { Range } from "@codemirror/state";
import {
  Decoration,
  type DecorationSet,
  type EditorView,
  ViewPlugin,
  type ViewUpdate,
  WidgetType,
} from "@codemirror/view";
import { extractWikilinks } from "../../../note/links/wikilinks";
import { allowsBlockWidget } from "../../kit/block-widgets";
import { caretPosition, movesCaret } from "../../kit/caret";
import { DrawnLines } from "../../kit/drawn-lines";
import { transclusionTargetOf } from "../../kit/images/image-markup";
import { lasting } from "../../kit/lasting-widgets";
import { isAssetLinkTarget } from "../../kit/preview/asset-links";
import { askLinkPolicy } from "../../kit/preview/wikilinks";
import {
  editorAncestorNotes,
  editorLinkPolicy,
  editorNestingDepth,
  editorSourceNoteId,
  editorVault,
} from "../../kit/state-values";
import { getStructureIndex } from "../../kit/structure/structure-index";
import { type TextInView, visibleLines } from "../../kit/visible-lines";
import type { TransclusionRequest } from "./contracts";
import { EditorEmbedHost } from "./editor-host";
import { TransclusionCard } from "./transclusion-card";

const cards = new WeakMap<HTMLElement, TransclusionCard>();

/** Stands in place of an embed. Where it stands doesn't count, so a card keeps its note while text moves around it. */
export class TransclusionWidget extends WidgetType {
  private readonly key: string;

  constructor(readonly request: TransclusionRequest) {
    super();
    const { reference, depth, behavior } = request;
    const { title, heading, blockId } = reference;
    const policy = behavior?.state === "target" ? `target:${behavior.target.noteId}` : (behavior?.state ?? "personal");
    this.key = JSON.stringify([title, heading, blockId, depth, policy]);
  }

  get whereWordsAre(): string {
    const { title } = this.request.reference;
    return title === "" ? "" : `Your words are in “${title}”.`;
  }

  override eq(other: TransclusionWidget): boolean {
    return other.key === this.key;
  }

  override toDOM(view: EditorView): HTMLElement {
    const card = new TransclusionCard(new EditorEmbedHost(view), this.request);
    cards.set(card.element, card);
    return card.element;
  }

  override updateDOM(element: HTMLElement): boolean {
    return cards.get(element)?.follow(this.request) ?? false;
  }

  override destroy(element: HTMLElement): void {
    cards.get(element)?.destroy();
    cards.delete(element);
  }

  override ignoreEvent(): boolean {
    return true;
  }
}

function buildTransclusionDecorations(view: TextInView): DecorationSet {
  const { state } = view;
  const { fenced } = getStructureIndex(state);
  const caret = caretPosition(state);
  const linkPolicy = state.facet(editorLinkPolicy);
  const hostNoteId = state.facet(editorSourceNoteId);
  const place = {
    hostNoteId,
    linkPolicy,
    depth: state.facet(editorNestingDepth),
    ancestors: state.facet(editorAncestorNotes),
  };
  const ranges: Range<Decoration>[] = [];
  for (const line of visibleLines(view)) {
    if (!line.text.includes("![[") || fenced[line.number - 1]) continue;
    if (caret >= line.from && caret <= line.to) continue;
    for (const { isTransclusion, raw, start, end } of extractWikilinks(line.text)) {
      const reference = isTransclusion ? transclusionTargetOf(raw, state.facet(editorVault)) : null;
      if (!reference || isAssetLinkTarget(reference.title)) continue;
      const from = line.from + start;
      const to = line.from + end;
      if (!allowsBlockWidget(state, from, to)) continue;
      const { title: target, heading, blockId: block } = reference;
      const parts = { target, ...(heading && { heading }), ...(block && { block }) };
      const behavior = linkPolicy && hostNoteId ? askLinkPolicy(linkPolicy, hostNoteId, parts) : null;
      const widget = new TransclusionWidget({ ...place, reference, behavior });
      ranges.push(Decoration.replace({ widget: lasting(widget) }).range(from, to));
    }
  }
  return Decoration.set(ranges);
}

/** Shows other notes, and parts of them, where a note embeds them. */
export const TransclusionPlugin = ViewPlugin.fromClass(
  class {
    readonly lines: DrawnLines;

    constructor(view: EditorView) {
      this.lines = new DrawnLines(view, buildTransclusionDecorations);
    }

    update(update: ViewUpdate): void {
      const { view, docChanged, viewportChanged, startState, state, transactions } = update;
      // Effects fold text, change what a workspace shares, or ask for everything to be drawn anew.
      const hasEffects = transactions.some(({ effects }) => effects.length > 0);
      this.lines.update(update, docChanged || viewportChanged || hasEffects || movesCaret(startState, state));
      if (startState.readOnly === state.readOnly) return;
      for (const element of view.contentDOM.querySelectorAll<HTMLElement>(".cm-transclusion")) {
        if (element.closest(".cm-editor") === view.dom) cards.get(element)?.setHostReadOnly(state.readOnly);
      }
    }
  },
  { decorations: ({ lines }) => lines.decorations },
);
