/*
 * Opens a dialog with a search box over the properties that the port offers, and writes the token
 * of the chosen one into the text. The target range is tracked from the moment of opening, so it
 * is read again only when something is picked. Choosing and cancelling both end in `leave`, which
 * lets go of the tracked range and returns the focus to the editor.
 */
import type { EditorView } from "@codemirror/view";
import { buildElement } from "../../kit/build-element";
import { openModalFrame } from "../../kit/modal-shell";
import { propertyTokenText } from "../../note/text/property-tokens";
import type { TextRange } from "../kit/contracts/view-modes";
import { editorPropertyPort } from "../kit/state-values";
import { trackRange } from "../kit/tracked-range";
import {
  createPropertyFieldMenuItem,
  createPropertyGroupTitle,
  listPropertyFieldChoices,
  PROPERTY_GROUPS,
} from "./property-choices";
import "./property-field-menu.css";

/**
 * Lets the person pick a property, and names it in place of a range of the text. False when the text belongs to no
 * note, so that there is none to pick.
 */
export function showInsertPropertyDialog(view: EditorView, range: Partial<TextRange> = {}): boolean {
  const port = view.state.facet(editorPropertyPort);
  if (!port || !view.dom.isConnected) return false;
  // Either end may be left out and is then taken from the main selection.
  const { from = view.state.selection.main.from, to = view.state.selection.main.to } = range;
  const place = trackRange(view, { from, to });
  const shell = openModalFrame({ testIdPrefix: "insert-property", onCancel: leave, onKey });
  const search = buildElement("input", {
    type: "search",
    class: "kit-input",
    placeholder: "Find a property",
    "aria-label": "Find a property",
    autocomplete: "off",
    spellcheck: "false",
    onInput: draw,
  });
  const list = buildElement("div", { class: "quimbel-property-field-dialog-list" });
  shell.overlay.classList.add("quimbel-property-field-dialog-overlay");
  shell.card.classList.add("quimbel-property-field-dialog");
  shell.titleEl.textContent = "Insert property";
  shell.body.append(search, list);
  shell.footer.remove();
  draw();
  search.focus();
  return true;

  function draw(): void {
    const choices = listPropertyFieldChoices(port, search.value.trim());
    list.replaceChildren(
      ...PROPERTY_GROUPS.flatMap(([group, title]) => {
        const items = choices[group].map((field) => createPropertyFieldMenuItem(field, group, () => insert(field.key)));
        // A group without a match loses its title too.
        return items.length > 0 ? [createPropertyGroupTitle(title), ...items] : [];
      }),
    );
  }

  function insert(key: string): void {
    // If the place can no longer be read, or the text is read-only by now, nothing is inserted,
    // but the dialog closes all the same.
    const target = place.read();
    if (target && !view.state.readOnly) {
      const text = propertyTokenText(key);
      view.dispatch({
        changes: { ...target, insert: text },
        selection: { anchor: target.from + text.length },
        userEvent: "input.property-field",
      });
    }
    shell.close();
    leave();
  }

  function leave(): void {
    place.release();
    view.focus();
  }

  function onKey(event: KeyboardEvent): boolean {
    const items = [...list.querySelectorAll("button")];
    // Gives -1 while the search box has the focus, so Down goes to item 0. Up from there, Up from
    // the first item and Down from the last one all miss the list and lead to the search box.
    const at = items.indexOf(document.activeElement as HTMLButtonElement);
    const step = event.key === "ArrowDown" ? 1 : event.key === "ArrowUp" ? -1 : 0;
    // Only Enter in the search box picks the first match. On an item the key is passed on, so the
    // focused button gets it.
    if (event.key === "Enter" && event.target === search) items[0]?.click();
    else if (step !== 0) (items[at + step] ?? search).focus();
    else return false;
    event.preventDefault();
    event.stopPropagation();
    return true;
  }
}
