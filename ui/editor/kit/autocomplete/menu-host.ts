import {
  type EditorState,
  type Extension,
  Facet,
  Prec,
  StateEffect,
  StateField,
  type Transaction,
} from "@codemirror/state";
import { EditorView, showTooltip, type Tooltip } from "@codemirror/view";
import type { AutocompleteMenu, MenuKeyResult, MenuTrigger } from "../contracts/autocomplete-menu";

/** A menu that opens while a certain text is typed. */
export interface AutocompleteSource<Trigger extends MenuTrigger> {
  /** What was typed before the caret, if it is this menu's. */
  match(state: EditorState): Trigger | null;
  create(view: EditorView, trigger: Trigger): AutocompleteMenu;
  /** The menu is about one text, and another text gets another menu. */
  readonly isFixed?: boolean;
}

/** Closes the menu. A dismissed one stays away until something else is typed that opens it. */
export const closeMenus = StateEffect.define<{ readonly dismissed: boolean }>();

const sources = Facet.define<AutocompleteSource<MenuTrigger>>();

/** What is open in each editor. */
const menus = new WeakMap<EditorView, AutocompleteMenu>();

interface Match {
  readonly source: AutocompleteSource<MenuTrigger>;
  readonly trigger: MenuTrigger;
}

interface OpenMenu extends Match {
  /** Null once the menu was dismissed. */
  readonly tooltip: Tooltip | null;
}

const openMenu = StateField.define<OpenMenu | null>({
  create: () => null,
  update(open, transaction) {
    const { state, changes, docChanged, selection, effects } = transaction;
    const closing = effects.find((effect) => effect.is(closeMenus));
    if (closing) return open && closing.value.dismissed ? { ...open, tooltip: null } : null;
    if (!docChanged && !selection) return open;
    const isTyped = isTyping(transaction);
    // A caret that merely passes by opens nothing, and costs nothing.
    if (!open && !isTyped) return null;
    const match = state.readOnly ? null : findMatch(state);
    if (!match) return null;
    const { source, trigger } = match;
    const isSame =
      open?.source === source &&
      changes.mapPos(open.trigger.from, 1) === trigger.from &&
      (!source.isFixed || open.trigger.query === trigger.query);
    if (isSame) return { ...match, tooltip: open.tooltip && { ...open.tooltip, pos: trigger.from } };
    return isTyped ? { ...match, tooltip: tooltipFor(match) } : null;
  },
  provide: (self) => showTooltip.from(self, (open) => open?.tooltip ?? null),
});

/** The menu of the text that began first: in "/today" that of the slash, not of the day. */
function findMatch(state: EditorState): Match | null {
  let first: Match | null = null;
  for (const source of state.facet(sources)) {
    const trigger = source.match(state);
    if (trigger && (!first || trigger.from < first.trigger.from)) first = { source, trigger };
  }
  return first;
}

function tooltipFor({ source, trigger }: Match): Tooltip {
  return {
    pos: trigger.from,
    above: false,
    // At the end of a page there is no room below.
    strictSide: false,
    arrow: false,
    create(view) {
      const menu = source.create(view, trigger);
      let { query } = trigger;
      menus.set(view, menu);
      return {
        dom: menu.dom,
        mount: () => menu.mount?.(view),
        update({ state }) {
          const typed = state.field(openMenu)?.trigger.query ?? query;
          if (typed === query) return;
          query = typed;
          menu.update(query);
        },
        destroy() {
          if (menus.get(view) === menu) menus.delete(view);
          menu.destroy?.();
        },
      };
    },
  };
}

/** Shows a menu below what opened it, one at a time. */
export function autocompleteMenu<Trigger extends MenuTrigger>(source: AutocompleteSource<Trigger>): Extension {
  return [openMenu, sources.of(source)];
}

function isTyping(transaction: Transaction): boolean {
  if (!transaction.docChanged) return false;
  if (transaction.isUserEvent("delete.backward")) return true;
  const isOther = ["input.paste", "input.drop", "input.complete", "input.format"].some((event) =>
    transaction.isUserEvent(event),
  );
  return transaction.isUserEvent("input") && !isOther;
}

/** Lets the open menu have a key. Null when none is open or none wants it. */
export function routeKeyToMenus(view: EditorView, event: KeyboardEvent): MenuKeyResult {
  if (view.composing || event.isComposing) return null;
  const result = menus.get(view)?.keydown(event) ?? null;
  // Also after a mere move: the attributes of the text tell a screen reader which row is chosen.
  if (result) view.dispatch(result === "handled" ? {} : { effects: closeMenus.of({ dismissed: true }) });
  return result;
}

/** What all menus need: the keys before anything else hears them, and an end when the focus goes. */
export const autocompleteKeys: Extension = [
  Prec.highest(
    EditorView.domEventHandlers({
      keydown(event, view) {
        if (!routeKeyToMenus(view, event)) return false;
        event.preventDefault();
        event.stopPropagation();
        return true;
      },
    }),
  ),
  EditorView.focusChangeEffect.of((_, focused) => (focused ? null : closeMenus.of({ dismissed: false }))),
  EditorView.contentAttributes.of((view) => {
    const selected = menus.get(view)?.dom.querySelector('[aria-selected="true"]')?.id;
    return selected ? { "aria-activedescendant": selected } : null;
  }),
];
