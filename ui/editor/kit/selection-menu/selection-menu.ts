import { type EditorState, type Extension, StateField, type Transaction } from "@codemirror/state";
import { EditorView, showTooltip, type Tooltip, type TooltipView } from "@codemirror/view";
import { deleteSelectedLines } from "../commands/lines";
import type { AskAi, EditorKitOptions, SelectionMenuVariant } from "../contracts/kit-options";
import { bindEditorKeys } from "../editor-keys";
import {
  closeSelectionMenuEffect,
  type FullMenuOptions,
  openSelectionMenuEffect,
  type SelectionMenuRequest,
} from "./effects";
import { buildFormattingToolbar } from "./formatting-buttons";
import { buildFullSelectionMenu } from "./full-menu";

interface MenuTooltip extends Tooltip {
  /** It was asked for, and doesn't follow the selection. */
  readonly explicit?: boolean;
  /** Where the line begins on which the selection starts. */
  readonly menuKey?: number;
}

type DeleteLines = (view: EditorView) => void;

export interface SelectionMenuOptions {
  readonly variant?: SelectionMenuVariant | undefined;
  readonly onAskAi?: AskAi | null | undefined;
}

/** Shows a menu over the selection while there is one. */
export function createSelectionMenuField(
  deleteLines: DeleteLines,
  { variant = "full", onAskAi = null }: SelectionMenuOptions = {},
): StateField<Tooltip | null> {
  return StateField.define<MenuTooltip | null>({
    create: () => null,
    update(shown, transaction) {
      const { state, selection, docChanged, effects } = transaction;
      if (effects.some((effect) => effect.is(closeSelectionMenuEffect))) return null;
      const opening = effects.find((effect) => effect.is(openSelectionMenuEffect));
      if (opening) {
        const tooltip = buildSelectionMenuTooltip(state, deleteLines, opening.value, variant);
        return tooltip && { ...tooltip, explicit: true };
      }
      // What changes around a selection opens no menu that was closed.
      if (!selection && (!docChanged || !shown)) return shown;
      return followSelection(shown, transaction, () =>
        buildSelectionMenuTooltip(state, deleteLines, { coords: null, onAskAi }, variant),
      );
    },
    provide: (field) => showTooltip.from(field),
  });
}

function followSelection(
  shown: MenuTooltip | null,
  transaction: Transaction,
  build: () => Tooltip | null,
): MenuTooltip | null {
  const { state, docChanged } = transaction;
  const { from, to, empty } = state.selection.main;
  // What a search finds is to be read, not covered.
  if (transaction.isUserEvent("select.search") || empty) return null;
  const menuKey = state.doc.lineAt(from).from;
  if (shown && !docChanged && shown.menuKey === menuKey) return { ...shown, pos: from, end: to };
  const tooltip = build();
  return tooltip && { ...tooltip, menuKey };
}

/** Opens the menu at a point of the window, as a context menu. */
export function openSelectionMenuAt(
  view: EditorView,
  { x, y, ...options }: FullMenuOptions & { readonly x?: number; readonly y?: number },
): void {
  const coords = Number.isFinite(x) && Number.isFinite(y) ? { x: x!, y: y! } : null;
  view.dispatch({ effects: openSelectionMenuEffect.of({ askAiMode: "selection", ...options, coords }) });
}

/** Null where the variant has nothing to offer. */
export function buildSelectionMenuTooltip(
  state: EditorState,
  deleteLines: DeleteLines,
  request: SelectionMenuRequest,
  variant: SelectionMenuVariant,
): Tooltip | null {
  const { from, to, empty } = state.selection.main;
  if (variant === "formatting" && empty) return null;
  const { coords, allowRangeActions = !empty } = request;
  const build = (view: EditorView) =>
    variant === "formatting" && !view.state.readOnly
      ? buildFormattingToolbar(view)
      : buildFullSelectionMenu(view, deleteLines, { ...request, allowRangeActions });
  return {
    pos: from,
    ...(!empty && { end: to }),
    above: true,
    strictSide: false,
    arrow: false,
    ...(coords && { clip: false }),
    create(view) {
      const menu = build(view);
      if (coords) return atPoint(view, menu, coords);
      // A selection that a page restores waits for the person to come.
      menu.dom.hidden = !view.hasFocus;
      return menu;
    },
  };
}

function atPoint(
  view: EditorView,
  menu: TooltipView,
  { x, y }: { readonly x: number; readonly y: number },
): TooltipView {
  const listeners = new AbortController();
  const close = () => view.dispatch({ effects: closeSelectionMenuEffect.of(null) });
  let frame = 0;
  return {
    ...menu,
    overlap: true,
    getCoords: () => ({ left: x, right: x, top: y, bottom: y }),
    mount(mountedIn) {
      menu.mount?.(mountedIn);
      // The press that opened the menu is still on its way.
      frame = requestAnimationFrame(() => {
        const options = { signal: listeners.signal, capture: true };
        document.addEventListener(
          "pointerdown",
          ({ target }) => !menu.dom.contains(target as Node) && close(),
          options,
        );
        document.addEventListener("keydown", ({ key }) => key === "Escape" && close(), { signal: listeners.signal });
      });
    },
    destroy() {
      cancelAnimationFrame(frame);
      listeners.abort();
      menu.destroy?.();
    },
  };
}

/** While a selection is drawn with the pointer, the menu would stand in its way. */
const hideWhileSelecting = EditorView.domEventObservers({
  pointerdown({ button }) {
    if (button !== 0) return;
    const { dataset } = document.body;
    dataset.selectingText = "";
    const release = () => delete dataset.selectingText;
    for (const type of ["pointerup", "pointercancel", "dragstart"]) {
      window.addEventListener(type, release, { capture: true, once: true });
    }
  },
});

/** Takes the keyboard into the menu. False when none is open. */
export function focusSelectionMenu(view: EditorView): boolean {
  const menu = view.hasFocus && document.querySelector(".cm-selection-menu:not([hidden])");
  if (!menu) return false;
  menu.querySelector<HTMLElement>("button:enabled")?.focus({ preventScroll: true });
  return true;
}

const focusMenu = bindEditorKeys({ selectionMenu: focusSelectionMenu });

const sharedFields = {
  full: createSelectionMenuField(deleteSelectedLines),
  formatting: createSelectionMenuField(deleteSelectedLines, { variant: "formatting" }),
};

/** The selection menu of an editor. */
export function selectionMenu({ selectionMenu: variant = "full", onAskAi }: EditorKitOptions): Extension {
  const field = onAskAi ? createSelectionMenuField(deleteSelectedLines, { variant, onAskAi }) : sharedFields[variant];
  return [field, hideWhileSelecting, focusMenu];
}
