/*
 * Builds the buttons of the page's header, plain ones and ones that open a menu, the second made
 * from the first. A menu button remembers the menu it opened last, which both its next press and
 * the returned `close` act on.
 */
import { createButton, createIconButton } from "../../ui/kit/controls";
import { createIcon, type IconName } from "../../ui/kit/icons";
import { type MenuAction, openMenu } from "../../ui/kit/menu";
import type { PopoverHandle } from "../../ui/kit/popover";

export interface MealsButtonOptions {
  readonly primary?: boolean;
  readonly icon?: IconName;
  /**
   * Counts only when `icon` is given too; `primary` then has no effect.
   */
  readonly iconOnly?: boolean;
  /**
   * A single class: `classList.add` throws when the name contains a space.
   */
  readonly className?: string;
  readonly onClick?: (event: MouseEvent) => void;
}

/** A button of the page's header. Its label is its name and its tooltip, whether it is shown or not. */
export function createMealsButton(label: string, options: MealsButtonOptions = {}): HTMLButtonElement {
  const { primary, icon, iconOnly, className, onClick } = options;
  const button =
    iconOnly && icon
      ? createIconButton({ label, icon, ...(onClick && { onClick }) })
      : createButton({
          label,
          kind: primary ? "primary" : "secondary",
          ...(icon && { icon }),
          ...(onClick && { onClick }),
        });
  button.classList.add("meals-btn");
  if (className) button.classList.add(className);
  return button;
}

/** A button that opens a menu below it. */
export function createMealsMenu(
  label: string,
  icon: IconName,
  items: readonly Pick<MenuAction, "label" | "onSelect" | "icon">[],
): { readonly element: HTMLElement; close(): void } {
  let menu: PopoverHandle | null = null;
  const toggle = createMealsButton(label, {
    icon,
    className: "meals-menu-toggle",
    onClick: () => {
      // The handle stays after the menu has closed by itself, so its presence alone doesn't mean
      // open; a closed one is replaced by a new menu.
      if (menu && !menu.isClosed()) menu.close();
      else menu = openMenu({ anchor: toggle, label, entries: items, align: "end" });
    },
  });
  toggle.setAttribute("aria-haspopup", "menu");
  toggle.setAttribute("aria-expanded", "false");
  toggle.append(createIcon("chevron-down", 14));
  return { element: toggle, close: () => menu?.close() };
}
