import { EditorView as View, ViewPlugin, type ViewUpdate, WidgetType } from "@codemirror/view";
import { copyTextAction } from "../../kit/copy-text-action";
import { showToast } from "../../kit/toast";
import { writtenElsewhere } from "../note-editor/own-line";
import { installFocusKeeper } from "./focus-keeper";

/**
 * Draws a widget that stays for as long as its place in the text does. The editor itself draws a widget anew as soon as
 * lines arrive right above it, and gives its element to another one that reads alike. Somebody may be writing in it.
 */
export function lasting(widget: WritableWidget): WidgetType {
  return new LastingWidget(widget);
}

/** A widget in which one can write may say where those words are, for whoever writes there as others remove it. */
export interface WritableWidget extends WidgetType {
  /** A sentence. */
  readonly whereWordsAre?: string;
  /** The words themselves, if they go with it. They are told of here, and nowhere else. */
  takeWords?(element: HTMLElement): string;
}

class LastingWidget extends WidgetType {
  /** Where it was drawn last. */
  element: HTMLElement | null = null;

  constructor(readonly content: WritableWidget) {
    super();
  }

  override eq(other: LastingWidget): boolean {
    if (!this.isLike(other)) return false;
    const { element } = this;
    if (!element) return true;
    if (keepers.get(element)?.mayShow(element, other) === false) return false;
    other.element ??= element;
    return true;
  }

  override updateDOM(element: HTMLElement, view: View, from: LastingWidget): boolean {
    const keeper = keepers.get(element);
    if (keeper?.mayShow(element, this) === false || !this.canFollow(from, element, view)) return false;
    this.element = element;
    keeper?.hold(element, this);
    return true;
  }

  override toDOM(view: View): HTMLElement {
    const keeper = view.plugin(lastingWidgets);
    const kept = keeper?.takeOver(this, view);
    this.element = kept ?? this.content.toDOM(view);
    if (keeper) {
      keepers.set(this.element, keeper);
      keeper.hold(this.element, this);
    }
    return this.element;
  }

  override destroy(element: HTMLElement): void {
    if (keepers.get(element)?.isTakenOver(element)) return;
    this.content.destroy(element);
  }

  override get estimatedHeight(): number {
    return this.content.estimatedHeight;
  }

  override get lineBreaks(): number {
    return this.content.lineBreaks;
  }

  override ignoreEvent(event: Event): boolean {
    return this.content.ignoreEvent(event);
  }

  override coordsAt(element: HTMLElement, position: number, side: number) {
    return this.content.coordsAt(element, position, side);
  }

  isLike({ content }: LastingWidget): boolean {
    return content.constructor === this.content.constructor && this.content.eq(content);
  }

  /** Brings an element up to date that showed another one. */
  canFollow(before: LastingWidget, element: HTMLElement, view: View): boolean {
    const { content } = before;
    if (content.constructor !== this.content.constructor) return false;
    return content.eq(this.content) || this.content.updateDOM(element, view, content);
  }
}

interface Place {
  readonly element: HTMLElement;
  readonly starts: readonly number[];
  readonly ends: readonly number[];
}

const keepers = new WeakMap<HTMLElement, WidgetKeeper>();

/** Knows which of an editor's drawn widgets goes on as which, while a change is drawn. */
class WidgetKeeper {
  private readonly drawn = new Map<HTMLElement, LastingWidget>();
  private readonly takenOver = new Set<HTMLElement>();
  private readonly stopKeepingFocus: () => void;
  /** Where those stand now that the change has touched. */
  private places: readonly Place[] = [];
  private heirs: Map<HTMLElement, LastingWidget> | null = null;
  private focused: HTMLElement | null = null;
  private inUse: HTMLElement | null = null;
  private isFromOthers = false;
  private inUseAt = 0;
  /** What others have removed while somebody was writing in it. */
  private lost: { readonly whereWordsAre: string; readonly words: string } | null = null;

  constructor(private readonly view: View) {
    this.stopKeepingFocus = installFocusKeeper(view.contentDOM, (child): child is HTMLElement =>
      this.drawn.has(child as HTMLElement),
    );
  }

  update({ changes, docChanged, transactions }: ViewUpdate): void {
    const { view } = this;
    this.isFromOthers = transactions.some((one) => one.annotation(writtenElsewhere));
    this.heirs = null;
    this.findFocus();
    const places: Place[] = [];
    for (const element of this.drawn.keys()) {
      if ((!docChanged && element !== this.inUse) || !view.contentDOM.contains(element)) continue;
      const { from, to } = rangeOf(view, element);
      if (element !== this.inUse && !changes.touchesRange(from, to)) continue;
      places.push({
        element,
        // What is inserted right at its edge may stand beside it or be a part of it.
        starts: [changes.mapPos(from, 1), changes.mapPos(from, -1)],
        ends: [changes.mapPos(to, -1), changes.mapPos(to, 1)],
      });
    }
    this.inUseAt = places.find(({ element }) => element === this.inUse)?.starts[0] ?? 0;
    this.places = places.sort((a, b) => Number(b.element === this.inUse) - Number(a.element === this.inUse));
  }

  /** The text is drawn now. An element within a line may have been moved to another one, which ends the typing in it. */
  docViewUpdate(): void {
    if (this.lost) {
      const { whereWordsAre, words } = this.lost;
      this.lost = null;
      showToast({
        message: `What you were writing in is gone from this note. ${whereWordsAre}`.trim(),
        ...(words && { action: copyTextAction(() => words) }),
        duration: 0,
      });
      queueMicrotask(() => this.goOnAt(this.inUseAt));
    }
    const { focused } = this;
    this.focused = null;
    if (!focused?.isConnected) return;
    const { activeElement, body } = focused.ownerDocument;
    if (activeElement && activeElement !== body) return;
    const editor = View.findFromDOM(focused);
    if (editor?.contentDOM === focused) editor.focus();
    else focused.focus({ preventScroll: true });
  }

  hold(element: HTMLElement, widget: LastingWidget): void {
    this.drawn.set(element, widget);
  }

  mayShow(element: HTMLElement, widget: LastingWidget): boolean {
    const heirs = this.findHeirs();
    const heir = heirs.get(element);
    if (heir) return heir === widget;
    return element !== this.inUse && ![...heirs.values()].includes(widget);
  }

  /** The element that goes on as a widget which the editor is about to draw anew. */
  takeOver(widget: LastingWidget, view: View): HTMLElement | null {
    for (const [element, heir] of this.findHeirs()) {
      if (heir !== widget || this.takenOver.has(element)) continue;
      const before = this.drawn.get(element);
      if (!before || !widget.canFollow(before, element, view)) return null;
      this.takenOver.add(element);
      return element;
    }
    return null;
  }

  isTakenOver(element: HTMLElement): boolean {
    if (this.takenOver.delete(element)) return true;
    const content = this.drawn.get(element)?.content;
    if (this.isFromOthers && element === this.inUse && content) {
      this.lost = { whereWordsAre: content.whereWordsAre ?? "", words: content.takeWords?.(element) ?? "" };
    }
    this.drawn.delete(element);
    return false;
  }

  destroy(): void {
    this.stopKeepingFocus();
  }

  /** Whoever types on does so where the widget stood: the next words would go nowhere. */
  private goOnAt(position: number): void {
    const { view } = this;
    const { activeElement, body } = view.contentDOM.ownerDocument;
    if (!view.dom.isConnected || (activeElement && activeElement !== body)) return;
    const { from, text } = view.state.doc.lineAt(Math.min(position, view.state.doc.length));
    // Not right before the words that have moved up there.
    const anchor = text !== "" && position === from && from > 0 ? from - 1 : position;
    view.dispatch({ selection: { anchor } });
    view.focus();
  }

  private findFocus(): void {
    const { contentDOM } = this.view;
    const active = contentDOM.ownerDocument.activeElement as HTMLElement | null;
    this.focused = active && active !== contentDOM && contentDOM.contains(active) ? active : null;
    let element = this.focused;
    while (element && !this.drawn.has(element)) element = element.parentElement;
    this.inUse = element;
    if (!element) this.focused = null;
    // It is drawn at once, or not at all.
    else
      queueMicrotask(() => {
        this.focused = null;
      });
  }

  private findHeirs(): Map<HTMLElement, LastingWidget> {
    if (this.heirs) return this.heirs;
    const heirs = new Map<HTMLElement, LastingWidget>();
    this.heirs = heirs;
    if (this.places.length === 0) return heirs;
    const { view } = this;
    const sets = view.state.facet(View.decorations).map((set) => (typeof set === "function" ? set(view) : set));
    const found = new Set<LastingWidget>();
    for (const { element, starts, ends } of this.places) {
      const before = this.drawn.get(element)!;
      const near: LastingWidget[] = [];
      for (const position of [...starts, ...ends]) {
        for (const set of sets) {
          set.between(position, position, (from, to, { spec }) => {
            const isThere = starts.includes(from) || ends.includes(to);
            if (isThere && spec.widget instanceof LastingWidget && !found.has(spec.widget)) near.push(spec.widget);
          });
        }
      }
      const isOfKind = ({ content }: LastingWidget) => content.constructor === before.content.constructor;
      const heir = near.find((widget) => before.isLike(widget)) ?? near.find(isOfKind);
      if (!heir) continue;
      found.add(heir);
      heirs.set(element, heir);
    }
    return heirs;
  }
}

/** The text in whose place an element stands. */
function rangeOf(view: View, element: HTMLElement): { readonly from: number; readonly to: number } {
  const parent = element.parentElement!;
  const from = view.posAtDOM(element);
  const next = [...parent.childNodes].indexOf(element) + 1;
  const end = view.posAtDOM(parent, next);
  // Behind a block comes the end of its last line.
  const isBeforeBreak = parent === view.contentDOM && next < parent.childNodes.length;
  return { from, to: Math.max(from, isBeforeBreak ? end - 1 : end) };
}

/** What editors need in which lasting widgets are drawn. */
export const lastingWidgets = ViewPlugin.fromClass(WidgetKeeper);
