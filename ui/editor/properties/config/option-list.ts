/*
 * Edits the choices of a list property: their names, order, icons and colours. editableOptions
 * makes copies that remember the name notes hold, createOptionList changes that array in place and
 * rebuilds its rows after a change, and storedOptions and optionRenames then give what to store
 * and which names notes have to follow. Colours lie either on the option itself or in a pair for
 * each theme, and separateOptionColors moves them from one form to the other. The list listens on
 * the document, so its owner has to call destroy.
 */
import { buildElement } from "../../../kit/build-element";
import { createButton, createIconButton } from "../../../kit/controls";
import type { ColorPair, ListOption, Theme } from "../../../note/properties/definition";
import { renderIconRef } from "../../../note/types/icons";
import { enhanceColorInput } from "../color-picker";
import { ICONS_AVAILABLE } from "../icon-data";
import { openIconPicker } from "../icon-picker";

/** A choice of a list property while it is edited. */
export interface EditedOption extends ColorPair {
  value: string;
  /** What notes hold of it: the value that it had before. Null for one that is new. */
  readonly initial: string | null;
  label?: string;
  icon?: string;
  color?: string;
  bg?: string;
  colors?: { [T in Theme]?: { color?: string; bg?: string } };
}

export interface OptionListPorts {
  /**
   * The array itself is changed, so the caller must keep hold of this one and call draw after
   * changing it from outside.
   */
  readonly options: EditedOption[];
  /** Each theme has colours of its own. */
  readonly isSeparate: () => boolean;
  readonly theme: () => Theme;
  /** The values are the application's: only their colours can be changed. */
  readonly isFixed?: boolean;
}

const THEMES: readonly Theme[] = ["light", "dark"];
const DEFAULT_COLORS = { color: "#444444", bg: "#dddddd" } as const;

export function editableOptions(options: readonly ListOption[]): EditedOption[] {
  // The colours are copied down to each theme's pair, so edits do not reach the stored definition.
  // A theme without a pair gets an empty one.
  return options.map((option) => ({
    ...option,
    initial: option.value,
    colors: option.colors && { light: { ...option.colors.light }, dark: { ...option.colors.dark } },
  }));
}

/** The options as they are stored. */
export function storedOptions(options: readonly EditedOption[]): ListOption[] {
  // The trip through JSON drops keys that are undefined, such as `colors` of an option without
  // any, and leaves nothing shared with the edited option.
  return options.map(({ initial: _, ...option }) => JSON.parse(JSON.stringify(option)) as ListOption);
}

/** New values by those that notes hold. They are meant as one step, for two options may have swapped theirs. */
export function optionRenames(options: readonly EditedOption[]): Record<string, string> {
  // New options are left out, as no note holds them under an older name. If S and L were swapped,
  // the result is { S: "L", L: "S" }; applied one after the other, these would turn both into the
  // same value.
  const changed = options.filter(({ initial, value }) => initial !== null && initial !== value);
  return Object.fromEntries(changed.map(({ initial, value }) => [initial!, value]));
}

/** Gives each theme the colours that all have now, or all themes those of the shown one. */
export function separateOptionColors(options: readonly EditedOption[], isSeparate: boolean, shown: Theme): void {
  for (const option of options) {
    const { color, bg, colors } = option;
    if (isSeparate) {
      // A theme's own colour wins over the shared one. With #111111 for all and #eeeeee for dark,
      // light gets #111111 and dark keeps #eeeeee.
      option.colors = Object.fromEntries(
        THEMES.map((theme) => [theme, withoutEmpty({ color, bg, ...colors?.[theme] })]),
      );
      delete option.color;
      delete option.bg;
    } else {
      // The colours of the theme that is not shown are lost here. An empty pair for the shown
      // theme counts as well and leaves the option without colours; the shared ones are used only
      // if there is no pair.
      const pair = colors?.[shown] ?? { color, bg };
      delete option.colors;
      delete option.color;
      delete option.bg;
      Object.assign(option, withoutEmpty(pair));
    }
  }
}

function withoutEmpty({ color, bg }: ColorPair): ColorPair {
  // Leaves out keys whose colour is empty or undefined, so that a missing key is the one sign of
  // no colour.
  return { ...(color && { color }), ...(bg && { bg }) };
}

/** The choices of a list property: renamed by a press, moved by dragging or with Alt and the arrows. */
export function createOptionList(ports: OptionListPorts) {
  const { options, isFixed = false } = ports;
  const list = buildElement("div", { class: "property-config-options", role: "list", "aria-label": "Options" });
  // The index of the row being dragged, shared by the handlers of all rows. Null means that no row
  // of this list is on the move, and drags from elsewhere are then ignored.
  let dragged: number | null = null;
  const input = buildElement("input", {
    type: "text",
    class: "kit-input",
    placeholder: "New option",
    "aria-label": "New option",
    onKeydown: (event) => {
      // An Enter that ends the composing of a character, as in Japanese input, must not add the
      // option yet.
      if (event.key !== "Enter" || event.isComposing || input.value.trim() === "") return;
      event.preventDefault();
      add();
    },
  });
  const redraw = () => draw();
  document.addEventListener(ICONS_AVAILABLE, redraw);
  draw();
  const element = buildElement(
    "div",
    { class: "property-config-option-list" },
    list,
    !isFixed &&
      buildElement("div", { class: "property-config-line" }, input, createButton({ label: "Add", onClick: add })),
  );
  return {
    element,
    draw,
    /** Takes what was typed and not added yet. */
    commit: add,
    destroy: () => document.removeEventListener(ICONS_AVAILABLE, redraw),
  };

  function add(): void {
    const value = input.value.trim();
    // Values are unique in the list. A duplicate is not added, and its text stays in the field.
    if (value === "" || options.some((option) => option.value === value)) return;
    options.push({ value, initial: null });
    input.value = "";
    draw();
  }

  function draw(): void {
    list.replaceChildren(...options.map(createRow));
  }

  function createRow(option: EditedOption, index: number): HTMLElement {
    const { value } = option;
    const row = buildElement("div", {
      class: "property-config-option",
      role: "listitem",
      "data-drag-row": "",
      draggable: isFixed ? undefined : "true",
      onDragstart: (event) => {
        dragged = index;
        event.dataTransfer?.setData("text/plain", value);
      },
      onDragover: (event) => {
        if (dragged === null) return;
        // Without this the browser would not accept a drop on the row.
        event.preventDefault();
        clearDropLines();
        if (dragged !== index) row.dataset["drop"] = isUpperHalf(row, event) ? "before" : "after";
      },
      onDrop: (event) => {
        event.preventDefault();
        if (dragged === null || dragged === index) return;
        const target = isUpperHalf(row, event) ? index : index + 1;
        // Taking the row out moves those behind it up by one. Of three rows, the first dropped on
        // the lower half of the last has target 3 and goes to index 2; the last dropped on the
        // upper half of the first has target 0 and needs no correction.
        move(dragged, dragged < target ? target - 1 : target);
      },
      onDragend: () => {
        dragged = null;
        clearDropLines();
      },
    });
    const label = buildElement("button", {
      type: "button",
      class: "property-config-option-label",
      text: option.label || value,
      disabled: isFixed,
      title: isFixed ? undefined : "Rename. Alt and an arrow key move it.",
      onClick: () => rename(row, label, option),
      onKeydown: (event) => {
        const step = event.key === "ArrowUp" ? -1 : event.key === "ArrowDown" ? 1 : 0;
        // At either end there is no neighbour, and the key is left alone.
        if (!event.altKey || step === 0 || !options[index + step]) return;
        event.preventDefault();
        move(index, index + step);
        // The redraw made new buttons. Focusing the one at the new place lets repeated presses
        // carry the same option on.
        list.children[index + step]?.querySelector<HTMLElement>(".property-config-option-label")?.focus();
      },
    });
    row.append(
      ...(isFixed ? [] : [createIconButtonOf(option)]),
      label,
      ...(ports.isSeparate() ? THEMES.flatMap((theme) => colorsOf(option, theme)) : colorsOf(option, null)),
    );
    if (!isFixed) {
      row.append(
        createIconButton({
          label: `Remove ${value}`,
          icon: "close",
          onClick: () => {
            // The option is looked up by identity, so the right one goes wherever it stands now.
            options.splice(options.indexOf(option), 1);
            draw();
            input.focus();
          },
        }),
      );
    }
    return row;
  }

  function createIconButtonOf(option: EditedOption): HTMLElement {
    const colors = ports.isSeparate() ? (option.colors?.[ports.theme()] ?? {}) : option;
    // The background stands for the option, and the text colour steps in when there is none.
    const color = colors.bg || colors.color;
    const button = buildElement("button", {
      type: "button",
      class: "property-config-option-icon",
      "aria-label": `Icon of ${option.value}`,
      onClick: (event) => {
        event.stopPropagation();
        openIconPicker({
          anchor: button,
          label: option.value,
          icon: option.icon ?? null,
          color: color ?? null,
          showColor: false,
          onApply: ({ icon }) => {
            if (icon) option.icon = icon;
            else delete option.icon;
            draw();
          },
        });
      },
    });
    if (option.icon) button.innerHTML = renderIconRef(option.icon, 15, color);
    else if (color) {
      const square = buildElement("span", { class: "property-config-swatch" });
      square.style.background = color;
      button.append(square);
    } else button.textContent = "+";
    return button;
  }

  function colorsOf(option: EditedOption, theme: Theme | null): HTMLElement[] {
    return (["color", "bg"] as const).map((key) => {
      // Finds the object that holds the colour at the moment of use. With a theme it also creates
      // a missing pair, even for reading, so that a write has somewhere to go.
      const holder = () => {
        if (!theme) return option;
        option.colors ??= {};
        option.colors[theme] ??= {};
        return option.colors[theme];
      };
      const name = `${key === "bg" ? "Background" : "Text"} colour of ${option.value}${theme ? `, ${theme} theme` : ""}`;
      const input = buildElement("input", {
        type: "color",
        "aria-label": name,
        title: name,
        value: holder()[key] ?? DEFAULT_COLORS[key],
        onChange: () => {
          holder()[key] = input.value;
          // The icon button takes its colour from the same place and has to be drawn again.
          draw();
        },
      });
      enhanceColorInput(input, {
        isCleared: () => !holder()[key],
        onClear: () => {
          delete holder()[key];
          draw();
        },
      });
      return input;
    });
  }

  // Puts a text field in place of the label until Enter or leaving the field accepts the name, or
  // Escape drops it.
  function rename(row: HTMLElement, label: HTMLElement, option: EditedOption): void {
    const field = buildElement("input", {
      type: "text",
      class: "kit-input",
      "aria-label": `Rename ${option.value}`,
      value: option.value,
      onBlur: () => finish(true),
      onKeydown: (event) => {
        if (event.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
        event.preventDefault();
        event.stopPropagation();
        finish(event.key === "Enter");
        [...list.children][options.indexOf(option)]
          ?.querySelector<HTMLElement>(".property-config-option-label")
          ?.focus();
      },
    });
    let isOpen = true;
    // Otherwise selecting text with the mouse could start a drag of the row. The redraw at the end
    // brings a draggable row back.
    row.draggable = false;
    label.replaceWith(field);
    field.focus();
    field.select();

    function finish(isWanted: boolean): void {
      if (!isOpen) return;
      // Set before the redraw, because removing the focused field may fire blur, which would call
      // this again and accept a name that Escape had just dropped.
      isOpen = false;
      const value = field.value.trim();
      // The option's own value is among those compared, so an unchanged name counts as taken and
      // its label is kept.
      if (isWanted && value !== "" && !options.some((other) => other.value === value)) {
        option.value = value;
        // A label is shown in preference to the value and would hide the new name.
        delete option.label;
      }
      draw();
    }
  }

  // `to` is the index after the option has been taken out.
  function move(from: number, to: number): void {
    const [option] = options.splice(from, 1);
    if (option) options.splice(to, 0, option);
    // The redraw removes the dragged row, so its dragend may not arrive to do this.
    dragged = null;
    draw();
  }

  function clearDropLines(): void {
    for (const row of list.querySelectorAll<HTMLElement>("[data-drag-row]")) delete row.dataset["drop"];
  }
}

function isUpperHalf(row: HTMLElement, { clientY }: DragEvent): boolean {
  const { top, height } = row.getBoundingClientRect();
  return clientY < top + height / 2;
}
