/*
 * Draws the titles of notes over their ids in a CodeMirror query, while the document keeps the
 * ids. A state field holds the decorations: `referenceTokens` scans the whole text for keys of
 * reference properties, looks up each id in the vault and covers it with a widget. The same field
 * feeds the atomic ranges, so what is drawn and what the caret skips agree.
 */
import { type EditorState, type Extension, type Range, StateField } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView, WidgetType } from "@codemirror/view";
import { shownText } from "../../kit/build-element";
import { propertyKindOf } from "../../note/properties/kinds";
import { currentPropertyDefinitions } from "../../note/properties/services";
import type { QueryVault } from "./search-query-autocomplete";

const TOKEN = /(?<=^|\s)-?([A-Za-z_][\w-]*|"[^"]+"):([^\s()]+)/g;
const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

/** Stands in a query for the id of a note, and shows its title. */
export class ReferenceTokenWidget extends WidgetType {
  constructor(
    readonly id: string,
    readonly title: string,
    readonly missing: boolean,
  ) {
    super();
  }

  /**
   * Each edit builds new widgets; where this returns true, CodeMirror can keep the element already
   * drawn.
   */
  override eq(other: ReferenceTokenWidget): boolean {
    return other.id === this.id && other.title === this.title && other.missing === this.missing;
  }

  override toDOM(): HTMLElement {
    const element = document.createElement("span");
    element.className = "search-query-reference-token";
    element.classList.toggle("search-query-reference-token--missing", this.missing);
    element.dataset["referenceId"] = this.id;
    element.textContent = shownText(this.title);
    element.title = this.missing ? "Referenced file no longer exists" : this.title;
    return element;
  }
}

function referenceTokens(state: EditorState, vault: QueryVault): DecorationSet {
  const keys = new Set<string>();
  for (const [key, definition] of Object.entries(currentPropertyDefinitions())) {
    if (propertyKindOf(definition).refersTo !== "note") continue;
    // Keys and labels are both kept in lower case, so `client:` and `Customer:` lead to the same
    // property.
    keys.add(key.toLowerCase());
    if (definition.label) keys.add(definition.label.toLowerCase());
  }
  if (keys.size === 0) return Decoration.none;
  const tokens: Range<Decoration>[] = [];
  for (const match of state.doc.toString().matchAll(TOKEN)) {
    const [token, key = "", id = ""] = match;
    if (!keys.has(key.replaceAll('"', "").toLowerCase())) continue;
    const title = vault()?.getFile(id)?.title;
    // An unknown id becomes a token only in the form of a UUID; other text may still be half typed
    // and stays visible.
    if (title === undefined && !UUID.test(id)) continue;
    const to = match.index + token.length;
    const widget = new ReferenceTokenWidget(id, title ?? "Missing file", title === undefined);
    // Only the id is covered. In `-Client:acme-1`, 14 characters long, that is 8 to 14.
    tokens.push(Decoration.replace({ widget, inclusive: false }).range(to - id.length, to));
  }
  // Ranges must be in order here, which the scan from left to right provides.
  return Decoration.set(tokens);
}

/** The titles, each in one piece for the caret and for deleting. */
export function showReferenceTitles(vault: QueryVault): Extension {
  return StateField.define<DecorationSet>({
    create: (state) => referenceTokens(state, vault),
    update: (tokens, { docChanged, state }) => (docChanged ? referenceTokens(state, vault) : tokens),
    provide: (field) => [
      EditorView.decorations.from(field),
      EditorView.atomicRanges.of((view) => view.state.field(field, false) ?? Decoration.none),
    ],
  });
}
