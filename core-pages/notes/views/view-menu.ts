/*
 * Builds the button for a note's view and the menu that it opens. It keeps neither the view nor
 * the reading mode itself but asks the options for them whenever it draws. A choice in the menu
 * only calls a setter, so the owner must call update after each change, or the button goes on
 * showing the former view.
 */
import { type IconNode, Network } from "lucide";
import { buildElement } from "../../../ui/kit/build-element";
import { createIcon, type IconName } from "../../../ui/kit/icons";
import { type MenuEntry, openMenu } from "../../../ui/kit/menu";
import type { NoteView } from "../../../ui/mindmap/contracts/view-state";

export interface PaneViewMenuOptions {
  getMode(): NoteView;
  getModes(): readonly NoteView[];
  setMode(mode: NoteView): void;
  getReading(): boolean;
  setReading(isReading: boolean): void;
}

/**
 * Keyed by the view type, so that a view added there without a label and icon here fails to
 * compile.
 */
const VIEWS: Readonly<Record<NoteView, { readonly label: string; readonly icon: IconName | IconNode }>> = {
  text: { label: "Text", icon: "note" },
  outline: { label: "Outline", icon: "list" },
  mindmap: { label: "Mind map", icon: Network },
};

/** The button that tells how a note is shown, and the menu in which that is changed. */
export function createPaneViewMenu(options: PaneViewMenuOptions) {
  const button = buildElement("button", {
    type: "button",
    class: "kit-icon-button pane-view-menu-btn",
    "aria-haspopup": "menu",
    "aria-expanded": "false",
    onClick: open,
    // Both arrows open the menu, and their default is prevented so that the page doesn't scroll as
    // well.
    onKeydown(event: KeyboardEvent) {
      if (event.key !== "ArrowDown" && event.key !== "ArrowUp") return;
      event.preventDefault();
      open();
    },
  });

  // Built anew on each call, so the check marks fit that moment. The reading entry sets the
  // opposite of what was on when the list was built.
  function entries(): MenuEntry[] {
    const isReading = options.getReading();
    return [
      ...options.getModes().map((mode) => ({
        label: VIEWS[mode].label,
        icon: VIEWS[mode].icon,
        checked: mode === options.getMode(),
        onSelect: () => options.setMode(mode),
      })),
      "separator",
      { label: "Reading mode", icon: "flashcards", checked: isReading, onSelect: () => options.setReading(!isReading) },
    ];
  }

  function open(): void {
    button.setAttribute("aria-expanded", "true");
    openMenu({
      anchor: button,
      label: "Note view",
      entries: entries(),
      align: "end",
      onClose: () => button.setAttribute("aria-expanded", "false"),
    });
  }

  // Redraws the whole face of the button, so it can be called any number of times without icons
  // piling up. An outline in reading mode is named "Note view: Outline, reading mode on".
  function update(): void {
    const { label, icon } = VIEWS[options.getMode()];
    const isReading = options.getReading();
    const name = `Note view: ${label}${isReading ? ", reading mode on" : ""}`;
    button.setAttribute("aria-label", name);
    button.dataset.tooltip = name;
    button.replaceChildren(
      createIcon(icon),
      ...(isReading ? [createIcon("flashcards")] : []),
      createIcon("chevron-down", 12),
    );
  }

  // The button is created without name or icons, so this first call gives it both. getMode and
  // getReading must therefore work by the time the menu is created.
  update();
  return { element: button, entries, update };
}
