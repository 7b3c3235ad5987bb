import type { IconNode } from "lucide";
import { buildElement } from "./build-element";
import { createIcon, type IconName } from "./icons";
import { LetterSearch } from "./letter-search";
import { openPopover, type PopoverAnchor, type PopoverHandle } from "./popover";

export interface MenuAction {
  readonly label: string;
  readonly onSelect: () => void;
  readonly icon?: IconName | IconNode;
  /** Keys that do the same, as the user reads them. */
  readonly shortcut?: string;
  /** Given, the entry shows whether it is on. */
  readonly checked?: boolean;
  readonly disabled?: boolean;
  /** Why it is disabled, shown as its tooltip. */
  readonly hint?: string | undefined;
  /** For what deletes or replaces. */
  readonly danger?: boolean;
  /** A colour that the entry stands for, as CSS writes it. */
  readonly swatch?: string;
}

/** Opens further entries beside itself. */
export interface Submenu extends Omit<MenuAction, "onSelect" | "checked" | "shortcut"> {
  readonly submenu: readonly MenuEntry[];
}

export type MenuEntry = MenuAction | Submenu | { readonly heading: string } | "separator";

export interface MenuOptions {
  /** The button that opens the menu, or the point of a right click. */
  readonly anchor: PopoverAnchor;
  readonly label: string;
  readonly entries: readonly MenuEntry[];
  readonly align?: "start" | "end";
  readonly onClose?: () => void;
}

/**
 * Opens a menu. Arrows, Home and End move through it, letters jump to an entry, Enter and Space choose, Escape
 * and Tab leave it. The menu is closed and the focus is back before an entry acts.
 */
export function openMenu(options: MenuOptions): PopoverHandle {
  const actions = options.entries.filter(
    (entry): entry is MenuAction | Submenu => typeof entry === "object" && "label" in entry,
  );
  const marked = actions.some((action) => action.icon || isCheckable(action));
  const items: HTMLElement[] = [];
  const content = options.entries.map((entry) => {
    if (entry === "separator") return buildElement("div", { class: "kit-menu-separator", role: "separator" });
    if ("heading" in entry) return buildElement("div", { class: "kit-menu-heading", text: entry.heading });
    const item = buildItem(entry, marked, () => choose(entry, item));
    items.push(item);
    return item;
  });

  const popover = openPopover(
    {
      anchor: options.anchor,
      label: options.label,
      role: "menu",
      class: "kit-menu",
      align: options.align,
      onKey: handleKey,
      onClose: options.onClose,
    },
    ...content,
  );
  const letters = new LetterSearch();
  // A list of choices opens on the present one.
  const choices = actions.every(isCheckable);
  const present = choices ? actions.findIndex((action) => isCheckable(action) && action.checked) : 0;
  (items[Math.max(0, present)] ?? popover.element).focus();

  function choose(action: MenuAction | Submenu, item: HTMLElement): void {
    if (action.disabled) return;
    if ("submenu" in action) {
      openMenu({ anchor: item, label: action.label, entries: action.submenu.map(closingThis) });
      return;
    }
    popover.close();
    action.onSelect();
  }

  /** What is chosen in a submenu ends the menu that it belongs to. */
  function closingThis(entry: MenuEntry): MenuEntry {
    if (entry === "separator" || "heading" in entry) return entry;
    if ("submenu" in entry) return { ...entry, submenu: entry.submenu.map(closingThis) };
    const onSelect = () => {
      popover.close();
      entry.onSelect();
    };
    return { ...entry, onSelect };
  }

  function handleKey(event: KeyboardEvent): boolean {
    const at = items.indexOf(document.activeElement as HTMLElement);
    const target = targetOf(event, at);
    if (event.key === "Tab") popover.close();
    else if (target) target.focus();
    else if (event.key === "Enter" || event.key === " ") items[at]?.click();
    else if (event.key === "ArrowRight" && items[at]?.hasAttribute("aria-haspopup")) items[at].click();
    else return false;
    event.preventDefault();
    event.stopPropagation();
    return true;
  }

  function targetOf(event: KeyboardEvent, at: number): HTMLElement | undefined {
    if (event.key === "ArrowDown") return items[(at + 1) % items.length];
    if (event.key === "ArrowUp") return items.at(at <= 0 ? -1 : at - 1);
    if (event.key === "Home") return items[0];
    if (event.key === "End") return items.at(-1);
    return letters.find(event, items, at, ({ dataset }) => dataset.label ?? "");
  }

  return popover;
}

function isCheckable(action: MenuAction | Submenu): action is MenuAction & { readonly checked: boolean } {
  return "checked" in action && action.checked !== undefined;
}

function buildItem(action: MenuAction | Submenu, marked: boolean, onClick: () => void): HTMLElement {
  const checkable = isCheckable(action);
  const icon = checkable ? (action.checked ? "check" : undefined) : action.icon;
  const item = buildElement(
    "button",
    {
      type: "button",
      class: action.danger ? "kit-menu-item kit-menu-item--danger" : "kit-menu-item",
      role: checkable ? "menuitemcheckbox" : "menuitem",
      "aria-checked": checkable ? String(action.checked) : undefined,
      "aria-haspopup": "submenu" in action ? "menu" : undefined,
      "aria-disabled": action.disabled ? "true" : undefined,
      "data-label": action.label.toLocaleLowerCase(),
      "data-tooltip": action.hint,
      tabindex: "-1",
      onClick,
      onPointermove: () => item.focus({ preventScroll: true }),
    },
    marked && buildElement("span", { class: "kit-menu-mark" }, icon && createIcon(icon)),
    action.swatch && buildElement("span", { class: "kit-menu-swatch", style: `--swatch: ${action.swatch}` }),
    buildElement("span", { class: "kit-menu-label", text: action.label }),
    "submenu" in action && createIcon("chevron-right"),
    "shortcut" in action &&
      action.shortcut &&
      buildElement("span", { class: "kit-menu-shortcut", text: action.shortcut }),
  );
  return item;
}
