/*
 * Lets a person pick an icon or emoji in a popover, with an optional colour, and reports the pick
 * once it is applied. Tab and search text decide the sections, which are laid out into rows; only
 * the rows near the visible part are put into the document, and a separate pass then marks and
 * paints them. Icons and emoji load in the background, so the list is rebuilt when they arrive.
 * Two positions are kept apart: the chosen reference, which is what gets applied, and the active
 * index, which is where the keyboard is. A module variable holds the open popover, so that opening
 * a picker closes the one before.
 */
import { buildElement, uniqueElementId } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { trapTab } from "../../kit/focus";
import { openPopover, type PopoverHandle } from "../../kit/popover";
import { normalizeHexColor } from "../../note/properties/color";
import { parseIconReference } from "../../note/types/icon-reference";
import { BUILTIN_ICON_NAMES, renderIconRef } from "../../note/types/icons";
import { COLOR_PRESETS, enhanceColorInput } from "./color-picker";
import { type EmojiEntry, type IconEntry, loadEmoji, loadIconSet } from "./icon-data";
import {
  type IconGridLayout,
  type IconSection,
  indexInNextRow,
  indexOfIcon,
  layOutIcons,
  RECENT,
  searchIcons,
} from "./icon-grid";
import "./icon-picker.css";

export interface IconChoice {
  /** Null when none is chosen. */
  readonly icon: string | null;
  /** Empty for none. */
  readonly color: string;
}

export interface IconPickerOptions {
  readonly anchor: HTMLElement;
  /** What gets the icon. */
  readonly label: string;
  /**
   * Null, undefined and blank text all count as no icon chosen.
   */
  readonly icon?: string | null;
  readonly color?: string | null;
  /** What shows when no icon is chosen. */
  readonly defaultIcon?: string;
  /**
   * Only an explicit false hides the colours; left out, they show.
   */
  readonly showColor?: boolean;
  /**
   * Called when a choice is applied, after the popover was told to close. Closing in another way
   * calls only onClose.
   */
  readonly onApply: (choice: IconChoice) => void;
  readonly onClose?: () => void;
}

type Tab = "icons" | "emoji";

const RECENT_KEY = "quimbel-recent-icons";
/**
 * Applied both when the stored list is read and when it is written.
 */
const MAX_RECENT = 16;
/**
 * In pixels. It turns the width of the grid into a number of columns.
 */
const CELL_WIDTH = 36;
/**
 * Rows drawn beyond each edge of the visible part, so that short scrolls find them already there.
 */
const SPARE_ROWS = 3;
const PAGE_ROWS = 5;
/**
 * What the custom field holds while a preset or no colour is chosen, as a colour input can't be
 * empty.
 */
const CUSTOM_COLOR = "#808080";
/**
 * These have no keywords, so a search finds them by label alone. A name such as "arrow-down" would
 * get the label "Arrow down".
 */
const BUILTIN_ICONS: readonly IconEntry[] = BUILTIN_ICON_NAMES.map((name) => ({
  ref: name,
  label: (name.charAt(0).toUpperCase() + name.slice(1)).replaceAll("-", " "),
  keywords: "",
}));
/**
 * Titles by group number. 2 is absent because loadEmoji leaves that group out; a number without a
 * title is listed under "Other".
 */
const EMOJI_GROUPS: Readonly<Record<number, string>> = {
  0: "Smileys and emotion",
  1: "People and body",
  3: "Animals and nature",
  4: "Food and drink",
  5: "Travel and places",
  6: "Activities",
  7: "Objects",
  8: "Symbols",
  9: "Flags",
};

let openIcons: PopoverHandle | null = null;

/** Lets a person choose an icon or an emoji, and a colour for it. */
export function openIconPicker(options: IconPickerOptions): PopoverHandle {
  openIcons?.close();
  const picker = new IconPicker(options);
  openIcons = picker.popover;
  return picker.popover;
}

class IconPicker {
  readonly popover: PopoverHandle;
  /**
   * Prefix for the ids of tabs and options, which the aria attributes of the grid refer to.
   */
  private readonly id = uniqueElementId("icon-picker");
  private tab: Tab = "icons";
  /**
   * The reference that would be applied; empty for none. Moving with the arrow keys leaves it
   * alone.
   */
  private selected: string;
  private color: string;
  /**
   * Read once on opening, so the recent section keeps its order while the picker is open.
   */
  private readonly recent = readRecent();
  private layout: IconGridLayout = layOutIcons([], 1);
  /**
   * Index into layout.items, or -1 when the layout has no items. It must be found anew whenever
   * the layout changes.
   */
  private active = -1;
  private columns = 8;
  /**
   * The range of rows now in the document, as "from-to". Emptying it forces the next draw to build
   * them again.
   */
  private drawn = "";
  private setIcons: readonly IconEntry[] | null = null;
  private emoji: readonly EmojiEntry[] | null = null;
  /**
   * Tabs whose loading failed. An entry keeps loadEmoji from trying again at each change of tab,
   * until "Try again" removes it.
   */
  private readonly failed = new Set<Tab>();

  private readonly tabs: Readonly<Record<Tab, HTMLButtonElement>>;
  private readonly search: HTMLInputElement;
  private readonly content = buildElement("div", { class: "quimbel-icon-picker__content", role: "presentation" });
  private readonly grid: HTMLElement;
  private readonly status = buildElement("span", { role: "status" });
  private readonly retry: HTMLButtonElement;
  private readonly statusLine: HTMLElement;
  private readonly colors: ColorSection | null;

  constructor(private readonly options: IconPickerOptions) {
    this.selected = options.icon?.trim() ?? "";
    this.color = normalizeHexColor(options.color) ?? "";
    this.tabs = { icons: this.buildTab("icons", "Icons"), emoji: this.buildTab("emoji", "Emoji") };
    this.search = buildElement("input", {
      type: "search",
      class: "quimbel-icon-picker__search kit-input",
      autocomplete: "off",
      spellcheck: "false",
      onInput: () => {
        // Comes before the rebuild, because draw picks its rows by the scroll position.
        this.grid.scrollTop = 0;
        this.rebuild();
      },
      onKeydown: (event) => {
        // An Enter that only ends the composing of a character must not choose an icon.
        if (event.key === "Enter" && !event.isComposing && this.active >= 0) {
          event.preventDefault();
          this.applyActive();
        } else if (event.key === "ArrowDown") {
          event.preventDefault();
          this.grid.focus();
        }
      },
    });
    this.grid = buildElement(
      "div",
      {
        class: "quimbel-icon-picker__grid",
        role: "listbox",
        tabindex: "0",
        onKeydown: (event) => this.moveInGrid(event),
        onClick: (event) => this.pressItem(event),
      },
      this.content,
    );
    this.grid.addEventListener("scroll", () => this.draw(), { passive: true });
    this.retry = createButton({ label: "Try again", small: true, onClick: () => this.loadAgain() });
    this.statusLine = buildElement("div", { class: "quimbel-icon-picker__status" }, this.status, this.retry);
    // Choosing a colour only repaints the selected icon; it is handed over by apply.
    this.colors =
      options.showColor === false
        ? null
        : createColorSection((color) => {
            this.color = color;
            this.refresh();
          });
    this.popover = openPopover(
      {
        anchor: options.anchor,
        label: `Icon of ${options.label}`,
        class: "quimbel-icon-picker",
        onKey: (event) => {
          if (event.key === "Tab") trapTab(event, this.popover.element);
          return false;
        },
        onClose: () => {
          this.colors?.destroy();
          // The variable may already hold a newer picker, which the closing of this one must not
          // clear.
          if (openIcons === this.popover) openIcons = null;
          options.onClose?.();
        },
      },
      buildElement("div", { class: "quimbel-icon-picker__tabs", role: "tablist" }, Object.values(this.tabs)),
      this.search,
      this.grid,
      this.statusLine,
      ...(this.colors ? [this.colors.element] : []),
      buildElement(
        "div",
        { class: "quimbel-icon-picker__footer" },
        createButton({
          label: options.defaultIcon ? "Default icon" : "No icon",
          kind: "quiet",
          // Applies at once. The colour chosen so far still goes along with the null icon.
          onClick: () => {
            this.selected = "";
            this.apply();
          },
        }),
        this.colors && createButton({ label: "Apply", kind: "primary", onClick: () => this.apply() }),
      ),
    );
    // Can be measured only now that the popover is open; a width of 0 counts as 8 cells. A grid
    // 300 pixels wide gets 8 columns, since 300 / 36 is 8.33. At least 1 is needed, because
    // layOutIcons advances by this number and would never end with 0.
    this.columns = Math.max(1, Math.floor((this.grid.clientWidth || 8 * CELL_WIDTH) / CELL_WIDTH));
    this.showTab(parseIconReference(this.selected)?.kind === "emoji" ? "emoji" : "icons");
    this.search.focus();
    // Not awaited: the built-in icons can be used while the set is loading.
    void this.loadIcons();
  }

  private buildTab(tab: Tab, label: string): HTMLButtonElement {
    return buildElement("button", {
      type: "button",
      id: `${this.id}-tab-${tab}`,
      class: "quimbel-icon-picker__tab",
      role: "tab",
      text: label,
      onClick: () => this.showTab(tab),
      onKeydown: (event) => {
        if (event.key !== "ArrowLeft" && event.key !== "ArrowRight") return;
        event.preventDefault();
        const other = tab === "icons" ? "emoji" : "icons";
        this.showTab(other);
        this.tabs[other].focus();
      },
    });
  }

  private showTab(tab: Tab): void {
    this.tab = tab;
    for (const [name, button] of Object.entries(this.tabs)) {
      button.setAttribute("aria-selected", String(name === tab));
      // Only the selected tab is a Tab stop; the arrow keys reach the other one.
      button.tabIndex = name === tab ? 0 : -1;
    }
    this.grid.setAttribute("aria-labelledby", this.tabs[tab].id);
    this.search.placeholder = tab === "icons" ? "Search icons" : "Search emoji";
    this.search.setAttribute("aria-label", this.search.placeholder);
    this.rebuild();
    this.revealActive();
    if (tab === "emoji") void this.loadEmoji();
  }

  /**
   * Gets the icon set and carries on after a failure, too, so that the rebuild can show the
   * message for it.
   */
  private async loadIcons(): Promise<void> {
    try {
      this.setIcons = await loadIconSet();
    } catch {
      this.failed.add("icons");
    }
    // The person may have closed the picker during the wait.
    if (this.popover.isClosed()) return;
    if (this.tab !== "icons") {
      this.refresh();
      return;
    }
    // Whoever looks around already stays where they are.
    const isInUse = document.activeElement === this.grid || this.grid.scrollTop > 0;
    // The arriving icons can shift indexes, so the active item is found again by its reference.
    // Undefined falls back to the selected icon, through the default of the parameter.
    this.rebuild(isInUse ? this.layout.items[this.active]?.ref : undefined);
    if (!isInUse && this.search.value === "") this.revealActive();
  }

  private async loadEmoji(): Promise<void> {
    if (this.emoji || this.failed.has("emoji")) return;
    try {
      this.emoji = await loadEmoji();
    } catch {
      this.failed.add("emoji");
    }
    // On another tab nothing needs to be done here: showTab rebuilds from what was stored when the
    // person comes back.
    if (this.popover.isClosed() || this.tab !== "emoji") return;
    this.rebuild();
    this.revealActive();
  }

  private loadAgain(): void {
    // Must come first, as loadEmoji returns at once while its tab is marked as failed.
    this.failed.delete(this.tab);
    this.showStatus();
    void (this.tab === "icons" ? this.loadIcons() : this.loadEmoji());
  }

  /**
   * Gives the content of the current tab. Search results get an empty title and thus no heading,
   * and layOutIcons drops sections without entries, such as the recent ones before anything was
   * used.
   */
  private sections(): IconSection[] {
    const text = this.search.value.trim();
    const { setIcons, emoji } = this;
    if (this.tab === "emoji") {
      if (!emoji) return [];
      if (text) return [{ title: "", entries: searchIcons(emoji, text) }];
      // Groups come in the order in which their first emoji appears, so the order of the loaded
      // list carries over.
      const groups = Map.groupBy(emoji, ({ group }) => EMOJI_GROUPS[group] ?? "Other");
      return [...groups].map(([title, entries]) => ({ title, entries }));
    }
    if (text) {
      return [{ title: "", entries: [...searchIcons(BUILTIN_ICONS, text), ...searchIcons(setIcons ?? [], text)] }];
    }
    return [
      { title: RECENT, entries: this.recent.map((ref) => this.describe(ref)) },
      { title: "Quimbel", entries: BUILTIN_ICONS },
      { title: "All icons", entries: setIcons ?? [] },
    ];
  }

  /**
   * Only references are stored for recent icons, so label and keywords are looked up. Until the
   * list in question is loaded, the name, or the emoji itself, serves as the label.
   */
  private describe(ref: string): IconEntry {
    const icon = parseIconReference(ref);
    const entries = icon?.kind === "emoji" ? this.emoji : icon?.kind === "lucide" ? this.setIcons : BUILTIN_ICONS;
    const name = icon?.kind === "emoji" ? icon.text : (icon?.name ?? ref);
    return entries?.find((entry) => entry.ref === ref) ?? { ref, label: name, keywords: "" };
  }

  /**
   * Lays out the current sections and draws them. The active item becomes the one to keep or, if
   * it is not listed, the first; that is why Enter in the search field takes the first match when
   * the selected icon is not among the results.
   */
  private rebuild(keep = this.selected): void {
    this.layout = layOutIcons(this.sections(), this.columns);
    this.active = indexOfIcon(this.layout, keep);
    // Gives the scroll bar its full range, although most rows of a long list are not in the
    // document.
    this.content.style.height = `${this.layout.height}px`;
    // The same range, say "0-9", may now stand for other icons.
    this.drawn = "";
    this.draw();
    this.showStatus();
  }

  /**
   * Puts the rows in view, and a few spare ones, into the document. With one heading of 28 pixels
   * above rows of 36, a scroll position of 400 and a height of 240, the first visible row is 11
   * (388 to 424) and the first below the view is 18 (at 640). Rows 8 to 20 are then drawn.
   */
  private draw(): void {
    const { rows } = this.layout;
    const top = this.grid.scrollTop;
    const bottom = top + (this.grid.clientHeight || 240);
    const first = rows.findIndex((row) => row.top + row.height > top);
    const end = rows.findIndex((row) => row.top >= bottom);
    // Without rows the search gives -1, which must not become a negative start for slice.
    const from = Math.max(0, first - SPARE_ROWS);
    const to = Math.min(rows.length, (end < 0 ? rows.length : end) + SPARE_ROWS);
    if (this.drawn !== `${from}-${to}`) {
      this.drawn = `${from}-${to}`;
      this.content.replaceChildren(...rows.slice(from, to).map((row) => this.buildRow(row)));
    }
    // Needed even when the range is the same, since the active item or the selection may have
    // changed.
    this.refresh();
  }

  /**
   * Builds a heading or a row of options. The options are still without a drawing; refresh adds
   * it.
   */
  private buildRow({ top, height, title, items }: IconGridLayout["rows"][number]): HTMLElement {
    const element = buildElement(
      "div",
      { class: title ? "quimbel-icon-picker__group" : "quimbel-icon-picker__row", role: "presentation" },
      title,
      items.map(({ ref, label, index }) =>
        buildElement("div", {
          id: `${this.id}-o${index}`,
          class: "quimbel-icon-picker__option",
          role: "option",
          "aria-label": label,
          title: label,
          "data-icon-ref": ref,
          "data-index": index,
        }),
      ),
    );
    element.style.top = `${top}px`;
    element.style.height = `${height}px`;
    element.style.setProperty("--quimbel-icon-picker-columns", String(this.columns));
    return element;
  }

  /** Marks what is chosen and where the keyboard is, and draws icons whose look has changed. */
  private refresh(): void {
    for (const option of this.content.querySelectorAll<HTMLElement>("[data-icon-ref]")) {
      const isSelected = option.dataset.iconRef === this.selected;
      option.setAttribute("aria-selected", String(isSelected));
      option.classList.toggle("is-active", Number(option.dataset.index) === this.active);
      const paint = isSelected ? this.color : "";
      // A new option has no paint yet, and undefined differs from "", so it is drawn the first
      // time. Later only a changed colour costs a new drawing.
      if (option.dataset.paint === paint) continue;
      option.dataset.paint = paint;
      option.innerHTML = renderIconRef(option.dataset.iconRef, 20, paint);
    }
    const activeId = `${this.id}-o${this.active}`;
    // The active item may be scrolled out of the drawn rows, and the attribute must not name an id
    // that isn't in the document.
    if (this.content.querySelector(`[data-index="${this.active}"]`)) {
      this.grid.setAttribute("aria-activedescendant", activeId);
    } else this.grid.removeAttribute("aria-activedescendant");
    // With nothing selected, the default icon decides whether a colour makes sense.
    const shown = parseIconReference(this.selected || this.options.defaultIcon);
    this.colors?.show(this.color, shown?.kind !== "emoji");
  }

  private showStatus(): void {
    const text = this.search.value.trim();
    const isEmoji = this.tab === "emoji";
    const isFailed = this.failed.has(this.tab);
    // The icons tab already shows the built-in ones, so waiting is mentioned only when a search
    // may still lack results.
    const isLoading = isEmoji ? !this.emoji : !this.setIcons && text !== "";
    let message = "";
    // Failure is checked first, because a list that failed is also still null and would otherwise
    // seem to be loading.
    if (isFailed) message = isEmoji ? "Emoji could not be loaded." : "The icon library could not be loaded.";
    else if (isLoading) message = isEmoji ? "Loading emoji…" : "Loading icons…";
    else if (text && this.layout.items.length === 0) message = `Nothing matches “${text}”.`;
    this.status.textContent = message;
    this.retry.hidden = !isFailed;
    this.statusLine.hidden = message === "";
  }

  private moveInGrid(event: KeyboardEvent): void {
    const { layout, active } = this;
    const last = layout.items.length - 1;
    let next: number | null = null;
    switch (event.key) {
      case "ArrowRight":
        next = active + 1;
        break;
      case "ArrowLeft":
        next = active - 1;
        break;
      case "ArrowDown":
        // In the last row there is no next one, so the item stays active.
        next = indexInNextRow(layout, active, 1) ?? active;
        break;
      case "ArrowUp":
        // Null above the first row: the focus goes to the search field and the active item is
        // kept.
        next = indexInNextRow(layout, active, -1);
        if (next === null) this.search.focus();
        break;
      case "PageDown":
        // Counts items, not rows: with 8 columns it goes 40 further. The column can change where a
        // section ends in a short row.
        next = active + PAGE_ROWS * this.columns;
        break;
      case "PageUp":
        next = active - PAGE_ROWS * this.columns;
        break;
      case "Home":
        next = 0;
        break;
      case "End":
        next = last;
        break;
      case " ":
        this.select(active);
        break;
      case "Enter":
        this.applyActive();
        break;
      default:
        // Leaves other keys, such as Tab, their usual effect, as preventDefault is not reached.
        return;
    }
    event.preventDefault();
    if (next === null || last < 0) return;
    // Paging and the arrows may overshoot. With 20 items, 15 + 40 ends at 19.
    this.active = Math.max(0, Math.min(next, last));
    this.revealActive();
  }

  private revealActive(): void {
    const item = this.layout.items[this.active];
    if (item) {
      const row = this.layout.rows[item.row]!;
      const above = this.layout.rows[item.row - 1];
      // For the first row of a section, its heading is brought into view as well.
      const top = above?.title ? above.top : row.top;
      const { scrollTop, clientHeight } = this.grid;
      if (top < scrollTop) this.grid.scrollTop = top;
      else if (row.top + row.height > scrollTop + clientHeight) {
        this.grid.scrollTop = row.top + row.height - clientHeight;
      }
    }
    // The scroll event comes only later, and not at all if the position stayed the same, so the
    // new active item has to be drawn here.
    this.draw();
  }

  /**
   * One listener serves all options, as they are replaced while scrolling. A press between them
   * finds no option and does nothing.
   */
  private pressItem(event: MouseEvent): void {
    const option = (event.target as Element).closest<HTMLElement>("[data-index]");
    if (!option) return;
    this.active = Number(option.dataset.index);
    this.select(this.active);
    // With a colour to choose as well, a second press or "Apply" takes both.
    if (!this.colors || event.detail > 1) this.apply();
  }

  /**
   * Marks the item as chosen without closing the picker.
   */
  private select(index: number): void {
    const item = this.layout.items[index];
    if (!item) return;
    this.selected = item.ref;
    this.refresh();
  }

  private applyActive(): void {
    if (this.active < 0) return;
    this.select(this.active);
    this.apply();
  }

  /**
   * Ends the picker with the current choice. Whatever colour is set goes along, even with an
   * emoji.
   */
  private apply(): void {
    if (this.selected) rememberRecent(this.selected, this.recent);
    this.popover.close();
    this.options.onApply({ icon: this.selected || null, color: this.color });
  }
}

/**
 * The row of colours. It keeps no choice of its own: presses go out through the callback, and the
 * picker sends the result back in through show.
 */
interface ColorSection {
  readonly element: HTMLElement;
  show(color: string, applies: boolean): void;
  destroy(): void;
}

function createColorSection(onChoose: (color: string) => void): ColorSection {
  const build = (name: string, color: string) => {
    const swatch = buildElement("button", {
      type: "button",
      class: `quimbel-icon-picker__swatch${color ? "" : " quimbel-icon-picker__swatch--none"}`,
      role: "radio",
      "aria-label": name,
      title: name,
      "data-color": color,
      onClick: () => onChoose(color),
    });
    swatch.style.setProperty("--quimbel-icon-picker-swatch", color);
    return swatch;
  };
  // The empty value of "No colour" equals the picker's empty colour, so show marks it like a
  // preset.
  const swatches = [build("No colour", ""), ...COLOR_PRESETS.map(([name, color]) => build(name, color))];
  const custom = buildElement("input", {
    type: "color",
    class: "quimbel-icon-picker__custom",
    role: "radio",
    onInput: () => onChoose(custom.value),
  });
  const stopEnhancing = enhanceColorInput(custom);
  const note = buildElement("p", { class: "quimbel-icon-picker__note", text: "Emoji keep their own colours." });
  const choices: readonly HTMLElement[] = [...swatches, custom];
  const group = buildElement("div", {
    class: "quimbel-icon-picker__swatches",
    role: "radiogroup",
    "aria-label": "Colour",
  });
  group.append(...choices);
  group.addEventListener("keydown", (event) => {
    // Undefined for other keys, which are left alone.
    const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const at = choices.indexOf(document.activeElement as HTMLElement);
    // Adding the length keeps the remainder from being negative: from the first choice, left gives
    // length - 1, the custom field. Moving only shifts the focus and chooses nothing.
    const next = choices[(at + step + choices.length) % choices.length]!;
    for (const choice of choices) choice.tabIndex = choice === next ? 0 : -1;
    next.focus();
  });
  const element = buildElement("div", { class: "quimbel-icon-picker__colors" }, group, note);

  function show(color: string, applies: boolean): void {
    // Compared as plain text, so a preset written in another form than the chosen colour would
    // count as custom.
    const isCustom = color !== "" && !COLOR_PRESETS.some(([, preset]) => preset === color);
    for (const swatch of swatches) {
      const isChosen = swatch.dataset.color === color;
      swatch.setAttribute("aria-checked", String(isChosen));
      swatch.tabIndex = isChosen ? 0 : -1;
      swatch.disabled = !applies;
    }
    // Setting the value from code fires no input event, so this doesn't call onChoose again.
    custom.value = isCustom ? color : CUSTOM_COLOR;
    custom.setAttribute("aria-checked", String(isCustom));
    custom.setAttribute("aria-label", isCustom ? `Custom colour ${color}` : "Custom colour");
    custom.toggleAttribute("data-custom-selected", isCustom);
    custom.tabIndex = isCustom ? 0 : -1;
    custom.disabled = !applies;
    element.classList.toggle("is-disabled", !applies);
    note.hidden = applies;
  }

  return { element, show, destroy: stopEnhancing };
}

/**
 * Gives an empty list when the store can't be read or holds something other than a JSON array.
 */
function readRecent(): readonly string[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(RECENT_KEY) ?? "[]");
    if (!Array.isArray(stored)) return [];
    // Filtered before it is cut, so that unusable entries don't take up any of the 16 places.
    return stored.filter((ref) => parseIconReference(ref) !== null).slice(0, MAX_RECENT);
  } catch {
    return [];
  }
}

function rememberRecent(ref: string, recent: readonly string[]): void {
  // Moves a repeated icon to the front instead of listing it twice: choosing B from A, B, C stores
  // B, A, C.
  const next = [ref, ...recent.filter((other) => other !== ref)].slice(0, MAX_RECENT);
  try {
    localStorage.setItem(RECENT_KEY, JSON.stringify(next));
  } catch {
    // A full or closed store only forgets what was used last.
  }
}
