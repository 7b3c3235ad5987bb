/*
 * Builds the ink toolbar and keeps it in step with the edit controller. Clicks go to the
 * controller or to the options, and `update` reads the state back into the buttons, so it has to
 * be called after a change. With `foldIntoMenu` on, `fit` hides what has no room, and
 * `overflowItems` offers the same actions as menu entries. Both rely on the `hidden` flag of
 * groups and tool buttons as the only record of what was folded away.
 */
import { AlignJustify, FoldHorizontal, Minus, MousePointerClick, Pointer, Redo2 } from "lucide";
import { buildElement } from "../../kit/build-element";
import { createIconButton } from "../../kit/controls";
import { joinTabStops } from "../../kit/joined-stops";
import { type MenuEntry, openMenu } from "../../kit/menu";
import type { PopoverHandle } from "../../kit/popover";
import type { InkPage } from "../../records/ink/types";
import type { InkToolbar, InkToolbarOptions } from "../contracts/controls";
import type { InkWidthName } from "../contracts/edit-controller";
import { HIGHLIGHTER_PALETTE, INK_EDIT_COMMANDS, INK_TOOLS, INK_WIDTHS, PEN_PALETTE } from "../editing/tools";
import { joinGroups, paletteEntries, selectionEntries } from "./menu-entries";
import { resolveInkTheme, swatchColor } from "./theme";
import "./toolbar.css";

const RULINGS: readonly InkPage["ruling"][] = ["lined", "grid", "blank"];

/** Groups in the order in which they are hidden when there is no room. Of the tools, only the last may go then. */
const FOLDING = ["Options", "Selection", "Pen", "History"] as const;
/**
 * "Tool" is kept out of the folding names: its group is never hidden as a whole, only single
 * buttons in it.
 */
type GroupName = "Tool" | (typeof FOLDING)[number];

/** The tools, the pen and what else one needs while writing. */
export function createInkToolbar(container: HTMLElement, options: InkToolbarOptions): InkToolbar {
  return new Toolbar(container, options);
}

class Toolbar implements InkToolbar {
  readonly element: HTMLElement;
  private readonly groups = new Map<GroupName, HTMLElement>();
  /**
   * Stays in the order of `INK_TOOLS`, because `overflowItems` pairs the two by index.
   */
  private readonly tools = INK_TOOLS.map(({ name, label, icon, shortcut }) => ({
    name,
    button: createIconButton({
      label,
      icon,
      shortcut,
      pressed: false,
      onClick: () => this.controller.setTool(name),
      attributes: { "data-tool": name },
    }),
  }));
  private readonly swatch = buildElement("span", { class: "ink-toolbar-swatch" });
  private readonly color = buildElement(
    "button",
    { type: "button", class: "kit-icon-button ink-toolbar-button", "aria-haspopup": "menu" },
    this.swatch,
  );
  private readonly width = this.menuButton("Pen width", Minus, () => this.widthEntries());
  /**
   * Labels come from the command table and not from the controller, so these buttons can be made
   * before `options` is set.
   */
  private readonly history = (["undo", "redo"] as const).map((name) => ({
    name,
    button: createIconButton({
      label: INK_EDIT_COMMANDS[name].label,
      icon: name === "undo" ? "undo" : Redo2,
      shortcut: name === "undo" ? "Ctrl+Z" : "Ctrl+Shift+Z",
      onClick: () => this.controller.run(name),
      attributes: { "data-command": name },
    }),
  }));
  private readonly actions = this.menuButton("Selection actions", MousePointerClick, () =>
    selectionEntries(this.controller),
  );
  private readonly gap = createIconButton({
    label: "Eraser closes the gap",
    icon: FoldHorizontal,
    pressed: false,
    // Flips the state as it is at the click. The pressed look follows with the next `update`.
    onClick: () => this.controller.setCloseGap(!this.controller.state().closeGap),
  });
  private readonly finger = createIconButton({
    label: "Draw with finger",
    icon: Pointer,
    pressed: false,
    onClick: () => this.switchFinger(),
  });
  private readonly ruling = this.menuButton("Page ruling", AlignJustify, () => this.rulingEntries());
  /**
   * Observes nothing until the constructor asks for it, which it does only when folding is on.
   */
  private readonly sizes = new ResizeObserver(() => this.fit());
  private menu: PopoverHandle | null = null;
  private isFingerDrawing = false;
  /**
   * The conditions `fit` last worked with; empty at first, so that the first call goes through.
   */
  private fitted = "";

  constructor(
    container: HTMLElement,
    private readonly options: InkToolbarOptions,
  ) {
    // Not made by `menuButton`, because both label and entries change between pen and highlighter
    // and must be read at the click.
    this.color.addEventListener("click", () => this.open(this.color, this.colorLabel(), this.colorEntries()));
    const group = (name: GroupName, ...children: HTMLElement[]) => {
      const element = buildElement("div", { class: "ink-toolbar-group", role: "group", "aria-label": name }, children);
      this.groups.set(name, element);
      return element;
    };
    this.element = buildElement(
      "div",
      { class: "ink-toolbar", role: "toolbar", "aria-label": "Ink tools" },
      group("Tool", ...this.tools.map(({ button }) => button)),
      group("Pen", this.color, this.width),
      group("History", ...this.history.map(({ button }) => button)),
      group("Selection", this.actions),
      group("Options", this.gap, this.finger, this.ruling),
    );
    this.element.classList.toggle("ink-toolbar--fold", Boolean(options.foldIntoMenu));
    // The page keeps the focus, so that its keys go on working.
    this.element.addEventListener("pointerdown", (event) => event.preventDefault());
    // Has to be in the page before the first `update`, which measures the toolbar through `fit`.
    container.append(this.element);
    joinTabStops(this.element, "button");
    this.update();
    if (options.foldIntoMenu) this.sizes.observe(this.element);
  }

  update(): void {
    const { tool, closeGap, selection } = this.controller.state();
    for (const { name, button } of this.tools) button.setAttribute("aria-pressed", String(name === tool));
    const label = this.colorLabel();
    this.color.setAttribute("aria-label", label);
    this.color.dataset.tooltip = label;
    this.swatch.style.setProperty("--swatch", this.swatchColor());
    this.gap.setAttribute("aria-pressed", String(closeGap));
    // Only the eraser has use for this button. Showing or hiding it changes the width needed,
    // which is why `fit` runs at the end and has this flag in its key.
    this.gap.hidden = tool !== "eraser";
    for (const { name, button } of this.history) button.disabled = !this.controller.available(name);
    this.actions.disabled = selection.strokeIds.length === 0;
    this.ruling.disabled = this.options.getSheet() === null;
    this.fit();
  }

  overflowItems(): readonly MenuEntry[] {
    const { controller, options } = this;
    const { tool, closeGap, selection } = controller.state();
    const hasNoSheet = options.getSheet() === null;
    // Functions and not lists, so that only the groups really hidden have their entries built.
    const entries: Readonly<Record<(typeof FOLDING)[number], () => readonly MenuEntry[]>> = {
      History: () =>
        this.history.map(({ name }) => ({
          label: controller.commands[name].label,
          disabled: !controller.available(name),
          onSelect: () => controller.run(name),
        })),
      Pen: () => [
        { label: this.colorLabel(), swatch: this.swatchColor(), submenu: this.colorEntries() },
        { label: "Pen width", submenu: this.widthEntries() },
      ],
      Selection: () => [
        {
          label: "Selection actions",
          disabled: selection.strokeIds.length === 0,
          submenu: selectionEntries(controller, { "erase-selection": "Erase selection" }),
        },
      ],
      Options: () => [
        ...(tool === "eraser"
          ? [
              {
                label: "Eraser closes the gap",
                checked: closeGap,
                // Uses the value read when the menu was built, so the entry does the opposite of
                // the check mark it shows.
                onSelect: () => controller.setCloseGap(!closeGap),
              },
            ]
          : []),
        { label: "Draw with finger", checked: this.isFingerDrawing, onSelect: () => this.switchFinger() },
        { label: "Page ruling", disabled: hasNoSheet, submenu: this.rulingEntries() },
      ],
    };
    // The order of the buttons in the toolbar, unlike `FOLDING`, which is the order of giving way.
    const order = ["History", "Pen", "Selection", "Options"] as const;
    // The first tool cannot appear here, as `fit` leaves it out of what may be hidden.
    const hiddenTools = INK_TOOLS.filter((_, at) => this.tools[at]!.button.hidden).map(({ name, label }) => ({
      label,
      checked: name === tool,
      onSelect: () => controller.setTool(name),
    }));
    // Empty groups are dropped when joined, so with no hidden tools the menu does not start with a
    // separator.
    return joinGroups([
      hiddenTools,
      ...order.filter((name) => this.groups.get(name)!.hidden).map((name) => entries[name]()),
    ]);
  }

  hasOverflow(): boolean {
    // Looking at the groups is enough: tools are hidden only after all four of them are.
    return FOLDING.some((name) => this.groups.get(name)!.hidden);
  }

  setFingerDrawing(on: boolean): void {
    // Sets the state and the look without calling `onFingerDrawing`, so the owner can use it
    // without being told of its own change. A click goes through `switchFinger`, which does tell.
    this.isFingerDrawing = on;
    this.finger.setAttribute("aria-pressed", String(on));
  }

  destroy(): void {
    // Ends the observing first, so that removing the element does not set off another fit.
    this.sizes.disconnect();
    this.menu?.close();
    this.element.remove();
  }

  private get controller() {
    return this.options.controller;
  }

  private switchFinger(): void {
    this.setFingerDrawing(!this.isFingerDrawing);
    this.options.onFingerDrawing?.(this.isFingerDrawing);
  }

  private menuButton(label: string, icon: typeof Minus, entries: () => readonly MenuEntry[]): HTMLButtonElement {
    const button = createIconButton({
      label,
      icon,
      onClick: () => this.open(button, label, entries()),
      attributes: { "aria-haspopup": "menu" },
    });
    return button;
  }

  private open(anchor: HTMLElement, label: string, entries: readonly MenuEntry[]): void {
    // At most one menu of the toolbar is open at a time.
    this.menu?.close();
    this.menu = openMenu({ anchor, label, entries });
  }

  private colorLabel(): string {
    return this.controller.state().tool === "highlighter" ? "Highlighter colour" : "Pen colour";
  }

  private swatchColor(): string {
    const { tool, color, highlightColor } = this.controller.state();
    return swatchColor(tool === "highlighter" ? highlightColor : color);
  }

  private colorEntries(): readonly MenuEntry[] {
    const { tool, color, highlightColor } = this.controller.state();
    const theme = resolveInkTheme(this.element);
    // Pen and highlighter each keep a colour of their own; a choice changes only that of the tool
    // in use.
    return tool === "highlighter"
      ? paletteEntries(HIGHLIGHTER_PALETTE, theme, highlightColor, (key) =>
          this.controller.setPen({ highlightColor: key }),
        )
      : paletteEntries(PEN_PALETTE, theme, color, (key) => this.controller.setPen({ color: key }));
  }

  private widthEntries(): readonly MenuEntry[] {
    const present = this.controller.state().width;
    return (Object.keys(INK_WIDTHS) as InkWidthName[]).map((width) => ({
      label: INK_WIDTHS[width].label,
      checked: width === present,
      onSelect: () => this.controller.setPen({ width }),
    }));
  }

  private rulingEntries(): readonly MenuEntry[] {
    // Undefined without a sheet: no entry is checked then, and all are disabled.
    const present = this.options.getSheet()?.page.ruling;
    return RULINGS.map((ruling) => ({
      label: ruling[0]!.toUpperCase() + ruling.slice(1),
      checked: ruling === present,
      disabled: present === undefined,
      onSelect: () => this.controller.setRuling(ruling),
    }));
  }

  /** Hides groups until the rest fits. They are found in the surface's menu then. */
  private fit(): void {
    const { element, groups } = this;
    // Without folding nothing is ever hidden for want of room, and `hasOverflow` stays false.
    if (!this.options.foldIntoMenu) return;
    const available = element.clientWidth;
    // Measuring lays the page out: only what can change the answer is a reason for it.
    const key = `${available} ${this.gap.hidden}`;
    // The observer and each `update` both end up here, often with nothing changed. Whatever else
    // comes to alter the width of the content must be added to the key, or the old answer stays.
    if (key === this.fitted) return;
    this.fitted = key;
    // Taken before everything is shown again, since that wipes out the answer of the last round.
    const had = this.hasOverflow();
    // The order of giving way: the four groups, then the tools from the last to the second.
    // `slice(1)` keeps the first tool in place, however narrow it gets.
    const parts = [
      ...FOLDING.map((name) => groups.get(name)!),
      ...this.tools
        .slice(1)
        .reverse()
        .map(({ button }) => button),
    ];
    // Each round starts from everything shown, so that parts come back when the toolbar grows.
    for (const part of parts) part.hidden = false;
    // A width of 0 means that the toolbar is not laid out; nothing is hidden on the strength of
    // that.
    for (const part of available === 0 ? [] : parts) {
      // Measured anew after each part that goes. Say 300 pixels are available and the content
      // takes 420: without an "Options" of 90 it takes 330, without a "Selection" of 40 it takes
      // 290. `scrollWidth` is then 300, never less than the element's own width, and the loop
      // ends.
      if (element.scrollWidth <= available) break;
      part.hidden = true;
    }
    // Tells only of the change between no hidden group and some. A second group that goes is not
    // announced, so the menu's entries should be asked for when it opens.
    if (this.hasOverflow() !== had) this.options.onOverflowChange?.();
  }
}
