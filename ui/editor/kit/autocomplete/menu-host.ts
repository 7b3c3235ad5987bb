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
  readonly match: (state: EditorState) => Trigger | null;
  readonly create: (view: EditorView, trigger: Trigger) => AutocompleteMenu;
  /** The menu is about one text, and another text gets another menu. */
  readonly isFixed?: boolean;
}

/** Closes every menu. A dismissed one stays away until something else is typed that opens it. */
export const closeMenus = StateEffect.define<{ readonly dismissed: boolean }>();

const openMenus = Facet.define<(view: EditorView) => AutocompleteMenu | null>();

interface OpenMenu<Trigger> {
  readonly trigger: Trigger;
  /** Null once the menu was dismissed. */
  readonly tooltip: Tooltip | null;
}

/** Shows a menu below what opened it. Where several are open, the first in the editor's extensions hears the keys. */
export function autocompleteMenu<Trigger extends MenuTrigger>(source: AutocompleteSource<Trigger>): Extension {
  const menus = new WeakMap<EditorView, AutocompleteMenu>();

  const field = StateField.define<OpenMenu<Trigger> | null>({
    create: () => null,
    update(open, transaction) {
      const { state, changes, docChanged, selection, effects } = transaction;
      const closing = effects.find((effect) => effect.is(closeMenus));
      if (closing) return open && closing.value.dismissed ? { ...open, tooltip: null } : null;
      if (!docChanged && !selection) return open;
      const isTyped = isTyping(transaction);
      // A caret that merely passes by opens nothing, and costs nothing.
      if (!open && !isTyped) return null;
      const trigger = state.readOnly ? null : source.match(state);
      if (!trigger) return null;
      const isSame =
        open?.trigger && changes.mapPos(open.trigger.from, 1) === trigger.from && keepsMenu(open.trigger, trigger);
      if (isSame) return { trigger, tooltip: open.tooltip && { ...open.tooltip, pos: trigger.from } };
      return isTyped ? { trigger, tooltip: tooltipFor(trigger) } : null;
    },
    provide: (self) => showTooltip.from(self, (open) => open?.tooltip ?? null),
  });

  function keepsMenu(before: Trigger, now: Trigger): boolean {
    return !source.isFixed || before.query === now.query;
  }

  function tooltipFor(trigger: Trigger): Tooltip {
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
            const typed = state.field(field)?.trigger.query ?? query;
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

  return [field, openMenus.of((view) => menus.get(view) ?? null)];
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
  for (const find of view.state.facet(openMenus)) {
    const result = find(view)?.keydown(event);
    if (!result) continue;
    // Also after a mere move: the attributes of the text tell a screen reader which row is chosen.
    view.dispatch(result === "handled" ? {} : { effects: closeMenus.of({ dismissed: true }) });
    return result;
  }
  return null;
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
    const finders = view.state.facet(openMenus);
    const menu = finders.reduce<AutocompleteMenu | null>((found, find) => found ?? find(view), null);
    const selected = menu?.dom.querySelector('[aria-selected="true"]')?.id;
    return selected ? { "aria-activedescendant": selected } : null;
  }),
];
