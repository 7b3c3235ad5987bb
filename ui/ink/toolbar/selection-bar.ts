/*
 * Floats a small toolbar beside selected handwriting. The owner calls `update` with the box of the
 * selection and the area around it; the bar then hides, or sets its buttons from the controller,
 * measures itself and moves. Clicks run controller commands directly or open a menu whose entries
 * are built at that moment. The one menu handle is shared by all menu buttons, so opening a menu
 * closes the one before.
 */
import { Bookmark, Highlighter } from "lucide";
import { clamp } from "../../../shared/clamp";
import { buildElement } from "../../kit/build-element";
import { createIconButton } from "../../kit/controls";
import { type MenuEntry, openMenu } from "../../kit/menu";
import type { PopoverHandle } from "../../kit/popover";
import type { InkSelectionBar, InkSelectionBarOptions, InkSelectionPlacement } from "../contracts/controls";
import { HIGHLIGHTER_PALETTE, PEN_PALETTE } from "../editing/tools";
import { paletteEntries, selectionEntries } from "./menu-entries";
import { resolveInkTheme, swatchColor } from "./theme";
import "./toolbar.css";

/** Between the bar and the selection, and between the bar and the edge of the page. */
const GAP = 10;
const MARGIN = 8;

/** What is done most with selected handwriting, beside it. */
export function createInkSelectionBar(options: InkSelectionBarOptions): InkSelectionBar {
  return new SelectionBar(options);
}

class SelectionBar implements InkSelectionBar {
  readonly element: HTMLElement;
  /**
   * The callbacks of these fields read the controller only when clicked, so building the buttons
   * does not need `options` to be set yet.
   */
  private readonly addLink = this.button("Link…", "link", () => this.controller.run("link"));
  private readonly link = this.menuButton("Link", "link", () => this.linkEntries());
  private readonly bookmark = this.button("Add bookmark…", Bookmark, () => this.controller.run("bookmark"));
  private readonly color = this.menuButton("Colour", "theme", () => this.colorEntries(false));
  private readonly highlight = this.menuButton("Highlight", Highlighter, () => this.colorEntries(true));
  private readonly erase = this.button("Delete", "delete", () => this.controller.run("erase-selection"));
  private readonly more = this.menuButton("More selection actions", "more", () => selectionEntries(this.controller));
  private readonly swatch = buildElement("span", { class: "ink-toolbar-swatch", hidden: true });
  private menu: PopoverHandle | null = null;
  /**
   * The transform written last. An `update` that ends at the same place leaves the style alone.
   */
  private place = "";

  constructor(private readonly options: InkSelectionBarOptions) {
    this.color.append(this.swatch);
    this.erase.classList.add("ink-selection-bar-danger");
    const { addLink, link, bookmark, color, highlight, erase, more } = this;
    this.element = buildElement(
      "div",
      { class: "kit-raised ink-selection-bar", role: "toolbar", "aria-label": "Selection", hidden: true },
      [addLink, link, bookmark, color, highlight, erase, more],
    );
    // Pressing a button would otherwise take the focus from the page; the click still arrives.
    this.element.addEventListener("pointerdown", (event) => event.preventDefault());
    document.body.append(this.element);
  }

  update(placement: InkSelectionPlacement | null): void {
    // A placement alone is not enough: the bar also hides while erasing is unavailable or the
    // selection lies wholly outside the area.
    if (!placement || !this.controller.available("erase-selection") || isOutside(placement)) {
      this.hide();
      return;
    }
    // Must come before measuring, because the buttons it hides or shows change the width. The bar
    // is unhidden first for the same reason: a hidden element has no size.
    this.refresh();
    this.element.hidden = false;
    const { width, height } = this.element.getBoundingClientRect();
    const { left, top } = placeBar(placement, width, height);
    const place = `translate(${Math.round(left)}px, ${Math.round(top)}px)`;
    if (place === this.place) return;
    this.place = place;
    this.element.style.transform = place;
  }

  hide(): void {
    if (this.element.hidden) return;
    // Read before anything closes or hides, since both can move the focus. The owner hears of the
    // dismissal only if the focus was in the bar.
    const hadFocus = this.element.contains(document.activeElement);
    this.menu?.close();
    this.menu = null;
    this.element.hidden = true;
    if (hadFocus) this.options.onDismiss();
  }

  destroy(): void {
    this.menu?.close();
    this.element.remove();
  }

  private get controller() {
    return this.options.controller;
  }

  private refresh(): void {
    const { controller } = this;
    // Whether a link can be removed tells whether there is one. At most one of the two link
    // buttons shows: the plain one without a link, the menu with one, and neither when "link" is
    // unavailable.
    const isLinked = controller.available("remove-link");
    this.addLink.hidden = isLinked || !controller.available("link");
    this.link.hidden = !isLinked || !controller.available("link");
    this.bookmark.disabled = !controller.available("bookmark");
    const color = controller.selectionColor();
    // Only a colour of the pen palette replaces the icon by a swatch. With null, or a key that
    // palette lacks, the icon stays.
    const isPen = color !== null && PEN_PALETTE.has(color);
    this.swatch.hidden = !isPen;
    this.color.querySelector("svg")?.toggleAttribute("hidden", isPen);
    if (isPen) this.swatch.style.setProperty("--swatch", swatchColor(color));
  }

  private linkEntries(): readonly MenuEntry[] {
    const { controller } = this;
    const labels = { "open-link": "Open link", link: "Change link…", "remove-link": "Remove link" } as const;
    return (["open-link", "link", "remove-link"] as const).map((name) => ({
      label: labels[name],
      disabled: !controller.available(name),
      onSelect: () => controller.run(name),
    }));
  }

  private colorEntries(highlighter: boolean): readonly MenuEntry[] {
    const { controller } = this;
    const palette = highlighter ? HIGHLIGHTER_PALETTE : PEN_PALETTE;
    // The theme is read where the bar stands each time the menu opens, so the swatches follow a
    // change of theme.
    return paletteEntries(palette, resolveInkTheme(this.element), controller.selectionColor(), (color) =>
      controller.applyColor({ highlighter, color }),
    );
  }

  private button(
    label: string,
    icon: Parameters<typeof createIconButton>[0]["icon"],
    onClick: () => void,
  ): HTMLButtonElement {
    const button = createIconButton({ label, icon, onClick });
    button.classList.add("ink-selection-bar-button");
    return button;
  }

  private menuButton(
    label: string,
    icon: Parameters<typeof createIconButton>[0]["icon"],
    entries: () => readonly MenuEntry[],
  ): HTMLButtonElement {
    // Entries are made on each click, so what is disabled or checked is up to date.
    const button = this.button(label, icon, () => {
      this.menu?.close();
      this.menu = openMenu({ anchor: button, label, entries: entries() });
    });
    button.setAttribute("aria-haspopup", "menu");
    return button;
  }
}

function isOutside({ box, area }: InkSelectionPlacement): boolean {
  // Boxes that merely touch still count as inside: a bottom of 100 against an area top of 100
  // keeps the bar.
  return box.right < area.left || box.left > area.right || box.bottom < area.top || box.top > area.bottom;
}

/** Above the selection; below it where there is no room; else over it, so that it never leaves the page. */
function placeBar({ box, area }: InkSelectionPlacement, width: number, height: number) {
  // Take an area from 0 to 600 and a bar 40 high. A selection starting at 200 puts the bar at 150.
  // One from 40 to 80 would put it at -10, which is less than 8, so it goes below, to 90.
  let top = box.top - height - GAP;
  if (top < area.top + MARGIN) {
    top = box.bottom + GAP;
    const lowest = area.bottom - height - MARGIN;
    // In the same area the lowest place is 552. A selection from 20 to 590 would need 600, so the
    // bar lies over it at 28. If the selection starts at -300, the outer maximum holds the bar at
    // 8.
    if (top > lowest) top = Math.max(area.top + MARGIN, Math.min(box.top + MARGIN, lowest));
  }
  // Centred on the selection: from 100 to 300 with a bar 120 wide gives 140, then kept within the
  // margins.
  const left = clamp((box.left + box.right - width) / 2, area.left + MARGIN, area.right - width - MARGIN);
  return { left, top };
}
