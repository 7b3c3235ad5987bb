import type { EditorState } from "@codemirror/state";
import { type EditorView, repositionTooltips } from "@codemirror/view";
import { buildElement } from "../../../kit/build-element";
import { formatSettingsDate } from "../../../records/search/date-display";
import { getSettings } from "../../../vault/settings/settings";
import type { AutocompleteMenu, MenuTrigger } from "../contracts/autocomplete-menu";
import type { TextRange } from "../contracts/view-modes";
import { parseDatePhrase } from "./date-phrases";
import { ListMenu } from "./list-menu";
import { typedBeforeCaret } from "./typed-text";
import { matchWikilinkTrigger } from "./wikilink-trigger";

export interface DateTrigger extends MenuTrigger {
  readonly date: Date;
}

/** Longer than any phrase. */
const EXAMINED_LENGTH = 40;

/** The date in words that ends at the caret. */
export function matchDateTrigger(state: EditorState): DateTrigger | null {
  const before = typedBeforeCaret(state)?.slice(-EXAMINED_LENGTH);
  const phrase = before ? parseDatePhrase(before) : null;
  if (!phrase || matchWikilinkTrigger(state)) return null;
  const { matched, date } = phrase;
  return { from: state.selection.main.head - matched.length, query: matched, date };
}

/** A date as the person has dates written. */
export function formatWrittenDate(date: Date): string {
  return formatSettingsDate(date, getSettings().general);
}

export interface EditorDateMenu extends AutocompleteMenu {
  readonly formatted: string;
}

/** Offers to write the date in place of its phrase. The words are as good, so Enter leaves them and ends the line. */
export function createEditorDateMenu(
  view: EditorView,
  { from, to, date }: TextRange & { readonly date: Date },
): EditorDateMenu {
  const list = new ListMenu(view, "cm-date-menu", "Dates");
  const formatted = formatWrittenDate(date);
  let isEntered = false;
  const choose = () => {
    // Others may have changed the text before it meanwhile.
    const start = matchDateTrigger(view.state)?.from ?? from;
    view.dispatch({
      changes: { from: start, to: start + to - from, insert: formatted },
      selection: { anchor: start + formatted.length },
      scrollIntoView: true,
      userEvent: "input.complete",
    });
    view.focus();
  };
  list.show([{ element: createDateRow(formatted), choose, finish: () => {} }]);
  return {
    dom: list.dom,
    formatted,
    // Another phrase gets another menu.
    update: () => {},
    keydown(event) {
      // Whoever moves on isn't held by a single row.
      if (event.key.startsWith("Arrow") && (event.key !== "ArrowDown" || isEntered)) return null;
      const result = list.keydown(event);
      isEntered ||= result === "handled";
      return result;
    },
  };
}

export function createDateRow(formatted: string): HTMLElement {
  return buildElement(
    "button",
    { type: "button", class: "cm-date-menu-item" },
    buildElement("span", { class: "cm-date-menu-date", text: formatted }),
    buildElement("span", { class: "cm-date-menu-hint", text: "Tab" }),
  );
}

/** Who writes on means the words. */
const PAUSE_MS = 350;

/** The menu as it follows typing: it waits until the person pauses. */
export function createPatientDateMenu(view: EditorView, { from, query, date }: DateTrigger): AutocompleteMenu {
  const menu = createEditorDateMenu(view, { from, to: from + query.length, date });
  menu.dom.hidden = true;
  const timer = setTimeout(() => {
    menu.dom.hidden = false;
    // Hidden, it fitted anywhere.
    repositionTooltips(view);
  }, PAUSE_MS);
  return {
    dom: menu.dom,
    update: menu.update,
    keydown: (event) => (menu.dom.hidden ? null : menu.keydown(event)),
    destroy: () => clearTimeout(timer),
  };
}
