/*
 * Draws the buttons of a toolbar that acts on a selection: a plain one that runs its action, and
 * one that opens a menu of choices. Labels and icons are looked up by action name in the shared
 * table of editor actions. Whether a menu is open is held by the parent, which is told of each
 * wish to change it; the menu itself remembers only whether the keyboard opened it. The key
 * handling of an open menu stands apart, so that another menu built from buttons can use it.
 */
import { type KeyboardEvent, type MouseEvent, type RefObject, useEffect, useRef } from "react";
import { type ActionItem, editorKitActions } from "../../editor/kit/editor-kit-actions";
import { takeEvent } from "./events";
import { BulkToolbarIcon } from "./icons";

export type BulkAction = keyof typeof editorKitActions.actions;

export interface BulkActionButtonProps {
  readonly action: BulkAction;
  readonly label?: string;
  readonly title?: string;
  readonly disabled?: boolean;
  readonly danger?: boolean;
  readonly onAction: () => void;
}

export function BulkActionButton({ action, disabled = false, danger = false, ...props }: BulkActionButtonProps) {
  // The defaults build on each other: without a title the tooltip shows the label, so a label that
  // is passed in changes both.
  const { label = editorKitActions.actions[action].label, title = label, onAction } = props;
  return (
    <button
      type="button"
      className={danger ? "is-danger" : undefined}
      aria-label={label}
      data-tooltip={title}
      disabled={disabled}
      onClick={(event) => {
        takeEvent(event);
        onAction();
      }}
    >
      <BulkToolbarIcon name={editorKitActions.actions[action].icon} />
    </button>
  );
}

export interface BulkActionMenuProps {
  readonly action: BulkAction;
  readonly items: readonly ActionItem[];
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
  readonly onChoose: (value: string) => void;
  readonly disabled?: boolean;
}

/** A button with a menu of its own. From the keyboard the menu takes the focus, and gives it back. */
export function BulkActionMenu({ action, items, open, onOpenChange, onChoose, disabled = false }: BulkActionMenuProps) {
  const { label, icon } = editorKitActions.actions[action];
  const trigger = useRef<HTMLButtonElement>(null);
  const menu = useRef<HTMLDivElement>(null);
  // A ref, as the click writes it before the parent renders the open menu, and the effect reads it
  // afterwards.
  const isFromKeyboard = useRef(false);

  useEffect(() => {
    if (open && isFromKeyboard.current) focusItem(menu.current, 0);
  }, [open]);

  const close = () => {
    // This is asked before the parent is told, since closing removes the menu along with the item
    // that has the focus.
    const hadFocus = menu.current?.contains(document.activeElement);
    onOpenChange(false);
    if (hadFocus) trigger.current?.focus({ preventScroll: true });
  };
  const toggle = (event: MouseEvent) => {
    takeEvent(event);
    // A click made with Enter or Space has a `detail` of 0, one made with the mouse counts from 1.
    isFromKeyboard.current = event.detail === 0;
    onOpenChange(!open);
  };

  return (
    <span className={`canvas-mindmap-bulk-group${open ? " is-open" : ""}`}>
      <button
        ref={trigger}
        type="button"
        aria-label={label}
        data-tooltip={label}
        aria-haspopup="menu"
        aria-expanded={open}
        disabled={disabled}
        onClick={toggle}
      >
        <BulkToolbarIcon name={icon} />
      </button>
      {open && (
        <div
          ref={menu}
          className="canvas-mindmap-bulk-menu"
          role="menu"
          aria-label={label}
          onKeyDown={menuKeys(menu, close)}
        >
          {items.map(({ value, label: name }) => (
            <button
              key={value}
              type="button"
              role="menuitem"
              onClick={(event) => {
                takeEvent(event);
                // The menu closes first, so that the focus is back on the trigger before the
                // choice is carried out, and the choice may move it elsewhere.
                close();
                onChoose(value);
              }}
            >
              {name}
            </button>
          ))}
        </div>
      )}
    </span>
  );
}

/** The keys of an open menu: the arrows go round its items, Escape closes it. */
export function menuKeys(menu: RefObject<HTMLElement>, close: () => void): (event: KeyboardEvent) => void {
  return (event) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    // Other keys go on untouched, so Tab and Enter keep their usual work.
    if (!step && event.key !== "Escape") return;
    takeEvent(event);
    if (!step) return close();
    const buttons = [...(menu.current?.querySelectorAll("button") ?? [])];
    focusItem(menu.current, buttons.indexOf(document.activeElement as HTMLButtonElement) + step);
  };
}

/** Focuses an item of a menu, counted round from either end. */
function focusItem(menu: HTMLElement | null, index: number): void {
  // With 6 items, index 6 leads to 0 and index -1 to 5. Without items the remainder is NaN, which
  // finds no button, and nothing happens.
  const buttons = menu?.querySelectorAll("button") ?? [];
  buttons[(index + buttons.length) % buttons.length]?.focus({ preventScroll: true });
}
