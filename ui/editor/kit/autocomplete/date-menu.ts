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

/** Offers to write the date in place of its phrase. */
export function createEditorDateMenu(
  view: EditorView,
  { from, to, date }: TextRange & { readonly date: Date },
): EditorDateMenu {
  const list = new ListMenu(view, "cm-date-menu", "Dates");
  const formatted = formatWrittenDate(date);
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
  list.show([{ element: createDateRow(formatted), choose }]);
  return {
    dom: list.dom,
    formatted,
    // Another phrase gets another menu.
    update: () => {},
    keydown: (event) => (event.key.startsWith("Arrow") ? null : list.keydown(event)),
  };
}

/** `keys` is what takes the date. */
export function createDateRow(formatted: string, keys = "Enter"): HTMLElement {
  return buildElement(
    "button",
    { type: "button", class: "cm-date-menu-item", "aria-selected": "true" },
    buildElement("span", { class: "cm-date-menu-date", text: formatted }),
    buildElement("span", { class: "cm-date-menu-hint", text: keys }),
  );
}

/** Who writes on means the words, and an Enter right behind them ends the line. */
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
