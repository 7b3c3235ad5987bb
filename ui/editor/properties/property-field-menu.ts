/*
 * Offers a note's properties while a token for one is typed, and replaces the typed part with the
 * finished token. The matcher decides whether a menu is due, and the factory builds it on a
 * `ListMenu`. Each later query runs through the same `show` that filled the menu at first.
 */
import type { EditorState } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import { propertyTokenText } from "../../note/text/property-tokens";
import { ListMenu } from "../kit/autocomplete/list-menu";
import { autocompleteMenu } from "../kit/autocomplete/menu-host";
import { matchPropertyTokenTrigger } from "../kit/autocomplete/property-token-trigger";
import type { AutocompleteMenu, MenuTrigger } from "../kit/contracts/autocomplete-menu";
import { editorPropertyPort } from "../kit/state-values";
import {
  createPropertyFieldMenuItem,
  createPropertyGroupTitle,
  listPropertyFieldChoices,
  PROPERTY_GROUPS,
} from "./property-choices";
import "./property-field-menu.css";

/** Lists the note's properties below "{=" while the name of one is typed. */
export const propertyFieldMenu = autocompleteMenu({
  match: matchOpenToken,
  create: (view, { from, query }) => createPropertyFieldMenu(view, from, query),
});

/**
 * Without a property port in the editor state there is nothing to list, so the trigger isn't even
 * looked for.
 */
function matchOpenToken(state: EditorState): MenuTrigger | null {
  return state.facet(editorPropertyPort) ? matchPropertyTokenTrigger(state) : null;
}

/** `from` is where the brace stands. */
export function createPropertyFieldMenu(view: EditorView, from: number, query: string): AutocompleteMenu {
  const menu = new ListMenu(view, "cm-property-field-menu", "Properties");

  function show(typed: string): void {
    const choices = listPropertyFieldChoices(view.state.facet(editorPropertyPort), typed);
    const groups = PROPERTY_GROUPS.map(([group, title]) => ({
      title,
      rows: choices[group].map((field) => ({
        element: createPropertyFieldMenuItem(field, group),
        choose: () => insert(field.key),
      })),
    }));
    menu.show(
      groups.flatMap(({ rows }) => rows),
      "No matching properties",
      true,
    );
    // The rows must already stand in the menu, since `before` does nothing on an element without a
    // parent. A group without rows gets no title.
    for (const { title, rows } of groups) rows[0]?.element.before(createPropertyGroupTitle(title));
  }

  function insert(key: string): void {
    const text = propertyTokenText(key);
    // Replaces up to the caret as it stands now, so what was typed since the menu opened goes too.
    // With `from` at 10 and a token of 8 characters, the caret lands at 18.
    view.dispatch({
      changes: { from, to: view.state.selection.main.head, insert: text },
      selection: { anchor: from + text.length },
      scrollIntoView: true,
      userEvent: "input.complete",
    });
    view.focus();
  }

  show(query);
  return { dom: menu.dom, update: show, keydown: (event) => menu.keydown(event) };
}
