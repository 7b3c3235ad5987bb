/*
 * Replaces property tokens in the visible text with live controls. Each relevant editor update
 * scans the text again and makes new widgets, but a control outlives them: `drawn` links its
 * element to the newest widget, and `updateDOM` moves that link along when only the position has
 * changed. Callbacks of a control therefore ask `drawn` where their token stands now. Leaving a
 * field puts the caret back into the text, while stepping to a neighbour searches the whole
 * document, as the neighbour may not be drawn yet.
 */
import { syntaxTree } from "@codemirror/language";
import type { EditorState, Range } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView, ViewPlugin, type ViewUpdate, WidgetType } from "@codemirror/view";
import { buildElement } from "../../kit/build-element";
import type { PropertyFieldSpec } from "../../note/properties/field-spec";
import type { TextSpan } from "../../note/text/inline-code";
import { type PropertyToken, scanPropertyTokens } from "../../note/text/property-tokens";
import { caretPosition, movesCaret } from "../kit/caret";
import type { PropertyControlContext, PropertyPort } from "../kit/contracts/property-port";
import { lasting } from "../kit/lasting-widgets";
import {
  editorPropertyControls,
  editorPropertyPort,
  editorSourceNoteId,
  editorVault,
  propertyFieldsReadOnly,
  propertySchemaRevision,
} from "../kit/state-values";
import { lookOfFields } from "./field-values";
import { createInlinePropertyControl, type InlinePropertyControl } from "./inline-property-control";
import "./inline-property-fields.css";

const FOCUSABLE = "input, select, textarea, button, [tabindex]";

export interface InlinePropertyFieldsOptions {
  /** Shows the row of a property among all of the note. */
  readonly focusPanelRow?: (key: string) => void;
}

/** Puts the control of a property in place of each token that names it, but for the one with the caret. */
export function inlinePropertyFields({ focusPanelRow }: InlinePropertyFieldsOptions = {}) {
  return ViewPlugin.fromClass(
    class {
      decorations: DecorationSet;

      constructor(view: EditorView) {
        this.decorations = drawFields(view, focusPanelRow);
      }

      /**
       * The syntax tree is compared too, because parsing can go on without any edit and reveal
       * that a token lies within code. The facets cover a new port, other field definitions and a
       * switch to read-only. In all other cases the drawn set is kept.
       */
      update(update: ViewUpdate): void {
        const { startState, state } = update;
        if (
          update.docChanged ||
          update.viewportChanged ||
          movesCaret(startState, state) ||
          syntaxTree(startState) !== syntaxTree(state) ||
          [editorPropertyPort, propertySchemaRevision, propertyFieldsReadOnly].some(
            (value) => startState.facet<unknown>(value) !== state.facet<unknown>(value),
          )
        ) {
          this.decorations = drawFields(update.view, focusPanelRow);
        }
      }
    },
    { decorations: (plugin) => plugin.decorations },
  );
}

function drawFields({ state, visibleRanges }: EditorView, focusPanelRow?: (key: string) => void): DecorationSet {
  const port = state.facet(editorPropertyPort);
  if (!port) return Decoration.none;
  const context = state.facet(editorPropertyControls);
  const caret = caretPosition(state);
  const ranges: Range<Decoration>[] = [];
  for (const { from, to } of visibleRanges) {
    for (const token of tokensBetween(state, from, to)) {
      // Beside a field the caret leaves it as it is: that is where it stands after a change in the field.
      const isSource = caret > token.from && caret < token.to;
      // For a token from 10 to 20, a caret at 11 to 19 leaves the source visible, while at 10 or
      // 20 the field is drawn. A key that the port can't resolve stays plain text.
      const field = isSource ? null : port.resolve(token.key);
      if (!field) continue;
      const readOnly = state.readOnly || state.facet(propertyFieldsReadOnly) || port.authority() !== "writable";
      const widget = new InlinePropertyFieldWidget(token, field, port, readOnly, context, focusPanelRow);
      ranges.push(Decoration.replace({ widget: lasting(widget) }).range(token.from, token.to));
    }
  }
  // With `true` CodeMirror sorts the ranges itself, as a set needs them in order.
  return Decoration.set(ranges, true);
}

/**
 * The scanner counts from the start of the slice, so positions are shifted on the way in and back
 * on the way out. In a slice from 100, code at 130 to 140 is passed as 30 to 40, and a token found
 * at 5 to 12 is returned as 105 to 112. Text without "{=" is given up at once, which saves the
 * walk through the syntax tree.
 */
function tokensBetween(state: EditorState, from: number, to: number): PropertyToken[] {
  const text = state.sliceDoc(from, to);
  if (!text.includes("{=")) return [];
  const protectedRanges = propertyFieldProtectedRanges(state, from, to).map((range) => ({
    from: range.from - from,
    to: range.to - from,
  }));
  return scanPropertyTokens(text, { protectedRanges }).map((token) => ({
    ...token,
    from: token.from + from,
    to: token.to + from,
  }));
}

/** Code, links, markup and formulas: braces mean something else there. */
export function propertyFieldProtectedRanges(state: EditorState, from: number, to: number): TextSpan[] {
  const ranges: TextSpan[] = [];
  syntaxTree(state).iterate({
    from,
    to,
    enter(node) {
      if (!/Code|HTML|Autolink|Link|URL|Math/.test(node.name)) return true;
      ranges.push({ from: node.from, to: node.to });
      // The whole node is covered already, so there's no need to visit its children.
      return false;
    },
  });
  // Links in double brackets are found in the text itself, whatever the tree says about them, and
  // only within one line. In a slice from 100, "[[Plan]]" at index 4 covers 104 to 112.
  for (const { index, 0: link } of state.sliceDoc(from, to).matchAll(/\[\[[^[\]\r\n]*\]\]/g)) {
    ranges.push({ from: from + index, to: from + index + link.length });
  }
  return ranges;
}

interface DrawnField {
  widget: InlinePropertyFieldWidget;
  readonly binding: InlinePropertyControl;
}

/**
 * Keyed weakly by the root element, so that an entry doesn't keep an element alive after the
 * editor has dropped it.
 */
const drawn = new WeakMap<HTMLElement, DrawnField>();

export class InlinePropertyFieldWidget extends WidgetType {
  readonly key: string;
  readonly from: number;
  readonly to: number;
  /**
   * Compared in place of the field object, so that a new object with an equal look doesn't cost
   * the person the control they are in.
   */
  private readonly fingerprint: string;

  constructor(
    token: Pick<PropertyToken, "key" | "from" | "to">,
    readonly field: PropertyFieldSpec,
    readonly port: PropertyPort,
    readonly readOnly: boolean,
    readonly controlContext: PropertyControlContext,
    readonly focusPanelRow?: (key: string) => void,
  ) {
    super();
    this.key = token.key;
    this.from = token.from;
    this.to = token.to;
    this.fingerprint = lookOfFields(field);
  }

  /**
   * Positions count here, though not in `isSameField`. A moved token must not pass as equal, or
   * `updateDOM` wouldn't run and the element would keep its old place.
   */
  override eq(other: InlinePropertyFieldWidget): boolean {
    return this.from === other.from && this.to === other.to && this.isSameField(other);
  }

  private isSameField(other: InlinePropertyFieldWidget): boolean {
    return (
      this.key === other.key &&
      this.port === other.port &&
      this.readOnly === other.readOnly &&
      this.controlContext === other.controlContext &&
      this.fingerprint === other.fingerprint
    );
  }

  override toDOM(view: EditorView): HTMLElement {
    const root = buildElement("span", {
      class: "cm-property-field",
      contenteditable: "false",
      "data-property-key": this.key,
    });
    // The callbacks below belong to the widget that first drew the element, whose position grows
    // stale as text is typed before it. Until the entry is set, that widget itself is the answer.
    const now = () => drawn.get(root)?.widget ?? this;
    const leave = () => placeCaret(view, now().to);
    const binding = createInlinePropertyControl({
      root,
      key: this.key,
      field: this.field,
      port: this.port,
      readOnly: this.readOnly,
      context: {
        vault: view.state.facet(editorVault),
        sourceNoteId: view.state.facet(editorSourceNoteId) ?? "",
        ...this.controlContext,
        onFocusPanelRow: () => this.focusPanelRow?.(this.key),
        onCommit: leave,
        onCancel: leave,
        onNavigate: (direction) => focusNeighbour(view, now(), direction),
      },
    });
    drawn.set(root, { widget: this, binding });
    this.markPlace(root);
    return root;
  }

  /** What is typed before a field moves it. Its control, and whatever stands in it, stays. */
  override updateDOM(root: HTMLElement): boolean {
    // Three characters typed before a field at 10 to 20 give a new widget at 13 to 23, which takes
    // over the element here. False makes the editor draw a new one, as for another key, port or
    // look.
    const field = drawn.get(root);
    if (!field?.widget.isSameField(this)) return false;
    field.widget = this;
    this.markPlace(root);
    return true;
  }

  override destroy(root: HTMLElement): void {
    // Ends the binding as well, which commits a change that was still under way.
    drawn.get(root)?.binding.destroy();
  }

  /**
   * The editor leaves events inside the field alone, so keys and clicks belong to the control.
   */
  override ignoreEvent(): boolean {
    return true;
  }

  private markPlace(root: HTMLElement): void {
    // `focusField` finds a field by these two attributes, so they have to follow each move.
    root.dataset["propertyFrom"] = String(this.from);
    root.dataset["propertyTo"] = String(this.to);
  }
}

function focusNeighbour(view: EditorView, widget: InlinePropertyFieldWidget, direction: -1 | 1): void {
  const { state } = view;
  // Takes in the whole document and drops unresolved keys, so that each step lands on a token that
  // can have a field.
  const tokens = tokensBetween(state, 0, state.doc.length).filter(({ key }) => widget.port.resolve(key));
  const at = tokens.findIndex(({ from, to }) => from === widget.from && to === widget.to);
  const target = at < 0 ? undefined : tokens[at + direction];
  // Past either end there is no neighbour: with three tokens, going on from index 2 asks for index
  // 3, and the caret goes behind the field. Going back from index 0 puts it in front.
  if (!target) placeCaret(view, direction > 0 ? widget.to : widget.from);
  else if (!focusField(view, target)) {
    // A token outside the drawn part has no element yet. Scrolling brings it into view, and the
    // next frame tries again; if there is still nothing to focus, the caret goes to the token's
    // edge.
    view.dispatch({ effects: EditorView.scrollIntoView(target.from, { y: "center" }) });
    requestAnimationFrame(() => {
      if (!focusField(view, target)) placeCaret(view, direction > 0 ? target.to : target.from);
    });
  }
}

/**
 * Picks the first element that the Tab key could reach. False means that the field isn't drawn or
 * has nothing to focus.
 */
function focusField(view: EditorView, { from, to }: PropertyToken): boolean {
  const field = view.dom.querySelector(`[data-property-from="${from}"][data-property-to="${to}"]`);
  const element = [...(field?.querySelectorAll<HTMLElement>(FOCUSABLE) ?? [])].find(
    (candidate) => candidate.tabIndex >= 0 && !candidate.matches(":disabled"),
  );
  element?.focus();
  return element !== undefined;
}

function placeCaret(view: EditorView, position: number): void {
  // The editor may have been removed by the time a field is left or a frame has passed.
  if (!view.dom.isConnected) return;
  // The text may have become shorter, and CodeMirror throws on a selection beyond its end.
  view.dispatch({ selection: { anchor: Math.min(position, view.state.doc.length) } });
  view.focus();
}
