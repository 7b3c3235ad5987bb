/*
 * Builds one property row, a label, a value control and an actions box, and hands back the handle
 * through which its owner drives it. Values from outside enter through `update`, which feeds the
 * control and the conditional style together; edits leave through `onChange`, which goes to the
 * control adapter unchanged. The label and the "more" button open the same menu, whose state the
 * closures share, so that the owner can wait for it to close. `cleanup` ends the menu and the
 * control but leaves the element in the document for the owner to remove.
 */
import { buildElement } from "../../kit/build-element";
import { createIconButton } from "../../kit/controls";
import { type MenuEntry, openMenu } from "../../kit/menu";
import type { PopoverHandle } from "../../kit/popover";
import type { ConditionalStyle } from "../../note/properties/definition";
import type { PropertyFieldSpec } from "../../note/properties/field-spec";
import type { PropertyControlAdapter, PropertyControlOptions } from "../properties/contracts";
import { createPropertyControlAdapter } from "../properties/property-control-adapter";

export interface PropertyRowOptions {
  /**
   * The three omitted settings belong to the row, which sets them itself.
   */
  readonly controls: Omit<PropertyControlOptions, "renderer" | "anchor" | "ariaLabel">;
  readonly onChange: (key: string, value: unknown) => void;
  /**
   * Without this handler, or `onEdit` below, the menu lacks that entry.
   */
  readonly onRemove?: (key: string) => void;
  readonly onEdit?: (key: string) => void;
}

export interface PropertyRow {
  readonly rowEl: HTMLElement;
  readonly control: PropertyControlAdapter;
  update(value: unknown): void;
  /** Says something about the property below its value, in place of what it said before. Null takes that away. */
  explain(text: string | null): void;
  /** Null while its menu isn't open. */
  whenMenuCloses(): Promise<void> | null;
  cleanup(): void;
}

/** One property in a panel: its name, its control, and what can be done with it. */
export function createPropertyRow(field: PropertyFieldSpec, value: unknown, options: PropertyRowOptions): PropertyRow {
  const { key, type, removable = false, readOnly = false } = field;
  // `||` rather than `??`, so that an empty label also falls back to the key.
  const name = field.label || key;
  const controlEl = buildElement("div", { class: "prop-control" });
  // The row and its control bear the name already; a screen reader need not say it a third time.
  const label = buildElement("span", { class: "prop-label", text: name, title: name, "aria-hidden": "true" });
  const actions = buildElement("div", { class: "prop-actions" });
  const classes = ["prop-row", `prop-row--type-${type}`];
  if (removable) classes.push("prop-row--removable");
  if (readOnly) classes.push("prop-row--readonly");
  const rowEl = buildElement(
    "div",
    { class: classes.join(" "), "data-property-key": key, tabindex: -1, role: "group", "aria-label": name },
    buildElement("div", { class: "prop-label-wrap" }, label),
    controlEl,
    actions,
  );
  const control = createPropertyControlAdapter(controlEl, field, value, options.onChange, {
    ...options.controls,
    renderer: "panel",
    anchor: rowEl,
    ariaLabel: name,
  });
  // A style computed for the shown value goes first; null or undefined from it falls back to the
  // field's fixed style, and with neither, the inline styles are cleared.
  const style = (shown: unknown) =>
    applyConditionalStyle(controlEl, field.conditionalStyleForValue?.(shown) ?? field.conditionalStyle);
  // At first a calculated field is styled by its result, not by the value that was passed in.
  style(field.calculatedResult ? field.calculatedResult.value : value);

  const entries: MenuEntry[] = [];
  const { onEdit, onRemove } = options;
  // Leaving `editable` undefined counts as editable: a removable field then gets the entry, while
  // with `editable: false` it needs `configurable`.
  if (onEdit && (field.configurable || (removable && field.editable !== false))) {
    entries.push({ label: "Edit property", icon: "edit", onSelect: () => onEdit(key) });
  }
  if (onRemove && removable) {
    entries.push({ label: "Remove property", icon: "delete", danger: true, onSelect: () => onRemove(key) });
  }
  let menu: PopoverHandle | null = null;
  let menuClosing: Promise<void> | null = null;
  const showMenu = (event: Event, anchor: HTMLElement) => {
    event.preventDefault();
    event.stopPropagation();
    // The promise runs its executor at once, so `menu` is set before `showMenu` returns; closing
    // the menu resolves the promise.
    menuClosing = new Promise((onClose) => {
      menu = openMenu({ anchor, label: `Actions for ${name}`, entries, onClose });
    });
  };
  if (entries.length > 0) {
    label.classList.add("prop-label--clickable");
    label.addEventListener("click", (event) => showMenu(event, label));
    label.addEventListener("contextmenu", (event) => {
      // With Shift held, the browser's own context menu comes up instead.
      if (!event.shiftKey) showMenu(event, label);
    });
    const button = createIconButton({
      label: `Actions for ${name}`,
      icon: "more",
      attributes: { class: "kit-icon-button prop-row-menu-btn", "data-tooltip": "Property actions" },
      onClick: (event) => showMenu(event, button),
    });
    actions.append(button);
  }

  let explanation: HTMLElement | null = null;
  return {
    rowEl,
    control,
    update(next) {
      control.update(next);
      style(next);
    },
    explain(text) {
      // The same text again leaves the paragraph and its id alone. Null with nothing shown ends
      // here too, as null equals null.
      if (text === (explanation?.textContent ?? null)) return;
      explanation?.remove();
      explanation = null;
      rowEl.removeAttribute("aria-describedby");
      if (text === null) return;
      // `aria-describedby` looks ids up in the whole document, so rows must not share one.
      const id = `prop-note-${crypto.randomUUID()}`;
      explanation = buildElement("p", { class: "prop-note", id, text });
      controlEl.append(explanation);
      rowEl.setAttribute("aria-describedby", id);
    },
    // Before the first opening `menu` is null, the test is falsy, and `menuClosing` is still null
    // as well. After a close, the old promise is held back.
    whenMenuCloses: () => (menu?.isClosed() ? null : menuClosing),
    cleanup() {
      menu?.close();
      control.destroy();
    },
  };
}

/** Colours a value as the property's rules want it. Without a style, earlier ones go. */
export function applyConditionalStyle(element: HTMLElement, style: ConditionalStyle | null | undefined): void {
  // Setting an inline style to "" removes it, which lets the stylesheet apply again. Only a
  // background brings rounded corners and padding with it.
  const { color = "", bg = "", bold = false, italic = false } = style ?? {};
  element.style.color = color;
  element.style.background = bg;
  element.style.borderRadius = bg ? "5px" : "";
  element.style.paddingInline = bg ? "4px" : "";
  element.style.fontWeight = bold ? "700" : "";
  element.style.fontStyle = italic ? "italic" : "";
}
