/*
 * Replaces the system's picker of a colour input with a popover of the application, of which at
 * most one is open. A press or key on the input opens a ColorPicker, which keeps its colour as
 * hue, saturation and brightness. New colours run through one path that writes the input's value,
 * sends "input" and redraws; "change" follows once a choice is settled, at the latest on closing.
 * Having no colour is a state beside the value, marked on the input by an attribute. Cancelling
 * restores the state from before, while other ways of closing keep what was picked.
 */
import { buildElement, uniqueElementId } from "../../kit/build-element";
import { normalizeHexColor } from "../../note/properties/color";
import { clampPercent, type HsvColor, hexToHsv, hsvToHex } from "./color-space";
import { openFieldLayer } from "./field-layer";
import { type NamedColor, searchNamedColors } from "./named-colors";
import "./color-picker.css";

export interface ColorInputEnhancement {
  /** Where the picker stands; at the input itself by default. */
  readonly getAnchor?: () => Element | null;
  /** Offers to go without a colour. */
  readonly onClear?: () => void;
  readonly clearLabel?: string;
  /**
   * Counts only together with onClear: without a way to clear, the input is taken to have a
   * colour.
   */
  readonly isCleared?: (() => boolean) | boolean;
}

interface Enhancement {
  options: ColorInputEnhancement;
  readonly remove: () => void;
}

/**
 * Weak keys let an input that nobody holds any more go, together with its record.
 */
const enhanced = new WeakMap<HTMLInputElement, Enhancement>();
let openPicker: ColorPicker | null = null;

/**
 * The values are compared as text with what hsvToHex gives, so a preset spelled differently would
 * not be marked as pressed.
 */
export const COLOR_PRESETS: readonly (readonly [name: string, value: string])[] = [
  ["Red", "#d64545"],
  ["Orange", "#e0823d"],
  ["Amber", "#d9a514"],
  ["Green", "#4c9a5b"],
  ["Teal", "#2f9a94"],
  ["Blue", "#3f7fd0"],
  ["Indigo", "#6366c9"],
  ["Purple", "#9a5fc4"],
  ["Pink", "#d1588f"],
  ["Brown", "#94694a"],
  ["Grey", "#808080"],
  ["White", "#ffffff"],
];
/**
 * Pixels kept free between picker and anchor, and between picker and window edge.
 */
const MARGIN = 8;

/** Lets a colour input open the application's picker in place of the system's. The answer takes that back. */
export function enhanceColorInput(input: HTMLInputElement, options: ColorInputEnhancement = {}): () => void {
  if (!(input instanceof HTMLInputElement) || input.type !== "color") {
    throw new TypeError('enhanceColorInput expects an input[type="color"]');
  }
  let known = enhanced.get(input);
  // A second call for the same input only swaps the options and adds no second set of listeners.
  // They are read on opening, so a picker that is already open keeps its old ones.
  if (known) known.options = options;
  else {
    known = { options, remove: listen(input) };
    enhanced.set(input, known);
  }
  if (options.isCleared !== undefined) input.toggleAttribute("data-color-unset", isCleared(options));
  const mine = known;
  return () => {
    // The record may have been removed and replaced since. A late call of an old answer must not
    // take down the newer one.
    if (enhanced.get(input) !== mine) return;
    if (openPicker?.input === input) openPicker.close(false);
    mine.remove();
    enhanced.delete(input);
  };
}

function isCleared({ onClear, isCleared: state }: ColorInputEnhancement): boolean {
  return Boolean(onClear && (typeof state === "function" ? state() : state));
}

/** Components may shadow an input's `value` to learn what they wrote themselves. What is picked counts as typed. */
function setInputValue(input: HTMLInputElement, value: string): void {
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(input, value);
}

function listen(input: HTMLInputElement): () => void {
  const listeners = new AbortController();
  const { signal } = listeners;
  // Works as a switch: pressing the input of the open picker closes it and gives the focus back. A
  // disabled or detached input opens nothing.
  const open = () => {
    if (openPicker?.input === input) openPicker.close(true);
    else if (!input.disabled && input.isConnected) openColorPicker(input, enhanced.get(input)?.options ?? {});
  };
  input.addEventListener(
    "click",
    (event) => {
      // Keeps the browser from showing the system's picker as well.
      event.preventDefault();
      open();
    },
    { signal },
  );
  input.addEventListener(
    "keydown",
    (event) => {
      if (event.key !== "Enter" && event.key !== " ") return;
      event.preventDefault();
      open();
    },
    { signal },
  );
  // Whatever sends "input" has given the input a colour. The picker relies on this too, as its
  // apply() doesn't remove the mark itself.
  input.addEventListener("input", () => input.removeAttribute("data-color-unset"), { signal });
  return () => listeners.abort();
}

function openColorPicker(input: HTMLInputElement, options: ColorInputEnhancement): void {
  // The earlier picker goes first, without taking the focus back, and thereby sends any "change"
  // it still owes.
  openPicker?.close(false);
  openPicker = new ColorPicker(input, options);
  openPicker.open();
}

/** The picker of one colour input, from its opening to its end. */
class ColorPicker {
  private readonly anchor: Element;
  /** The colour from before. */
  private readonly initial: { readonly color: string; readonly isUnset: boolean };
  private readonly id = uniqueElementId("color-picker");
  private readonly listeners = new AbortController();
  /**
   * Held apart from the input's value because hex loses the hue of greys and black. At brightness
   * 0 the value is #000000, yet raising the brightness again brings back the old hue.
   */
  private hsv: HsvColor;
  /**
   * True while there is no colour. The input still has a value then, so the value alone can't
   * tell.
   */
  private unset: boolean;
  /** Colours were applied that no "change" has told of yet. */
  private isDirty = false;
  private isClosed = false;
  private results: readonly NamedColor[] = [];
  /**
   * Index into results of the marked one, or -1 for none.
   */
  private active = -1;
  private leaveKeys = () => {};

  private readonly thumb = buildElement("span", { class: "quimbel-color-picker__thumb" });
  private readonly area = buildElement(
    "div",
    {
      class: "quimbel-color-picker__area",
      role: "slider",
      tabindex: "0",
      "aria-label": "Saturation and brightness",
      "aria-valuemin": "0",
      "aria-valuemax": "100",
    },
    this.thumb,
  );
  /**
   * Ends at 359, since 360 would be the same red as 0. Sliding applies each step, and only letting
   * go commits.
   */
  private readonly hue = buildElement("input", {
    type: "range",
    class: "quimbel-color-picker__hue",
    min: 0,
    max: 359,
    "aria-label": "Hue",
    onInput: () => this.apply({ ...this.hsv, h: Number(this.hue.value) }),
    onChange: () => this.commit(),
  });
  private readonly hex = buildElement("input", {
    type: "text",
    class: "quimbel-color-picker__hex kit-input",
    "aria-label": "Hex colour",
    spellcheck: "false",
    autocomplete: "off",
    maxlength: 7,
    onBlur: () => this.takeHex(),
    onKeydown: (event) => {
      if (event.key !== "Enter") return;
      event.preventDefault();
      this.takeHex();
    },
  });
  /** For who may go without a colour. */
  private readonly clear: HTMLElement | null;
  private readonly swatches = COLOR_PRESETS.map(([name, value]) => {
    const swatch = buildElement("button", {
      type: "button",
      class: "quimbel-color-picker__swatch",
      "aria-label": name,
      "data-tooltip": name,
      "data-color": value,
      onClick: () => this.choose(value),
    });
    swatch.style.background = value;
    return swatch;
  });
  private readonly list = buildElement("div", {
    id: `${this.id}-results`,
    class: "quimbel-color-picker__results",
    role: "listbox",
    tabindex: "-1",
    "aria-label": "Named colours",
    hidden: true,
  });
  /**
   * Stands after the list because it needs the list's id when it is built.
   */
  private readonly search = buildElement("input", {
    type: "text",
    class: "quimbel-color-picker__search kit-input",
    placeholder: "Search named colours",
    role: "combobox",
    "aria-label": "Search named colours",
    "aria-autocomplete": "list",
    "aria-expanded": "false",
    "aria-controls": this.list.id,
    autocomplete: "off",
    spellcheck: "false",
    onInput: () => this.findColors(),
    onKeydown: (event) => this.moveInResults(event),
  });
  private readonly popover = buildElement(
    "div",
    { class: "quimbel-color-picker kit-popover", role: "dialog", "aria-label": "Choose a colour", tabindex: "-1" },
    this.area,
    this.hue,
    buildElement("div", { class: "quimbel-color-picker__row" }, this.hex),
    buildElement(
      "div",
      { class: "quimbel-color-picker__swatches", role: "group", "aria-label": "Colours" },
      this.swatches,
    ),
    this.search,
    this.list,
  );

  constructor(
    readonly input: HTMLInputElement,
    private readonly options: ColorInputEnhancement,
  ) {
    this.anchor = options.getAnchor?.() ?? input;
    // Taken before anything is applied, since cancel() compares with it and returns to it.
    this.initial = { color: input.value, isUnset: isCleared(options) };
    this.hsv = hexToHsv(input.value);
    this.unset = this.initial.isUnset;
    this.clear = options.onClear ? this.createClear(options.onClear) : null;
    // The field is already in its row within the popover. Without a parent, after() would insert
    // nothing.
    if (this.clear) this.hex.after(this.clear);
  }

  open(): void {
    const { popover, area } = this;
    const { signal } = this.listeners;
    // Has to be in the document before place() measures it and before the area can take the focus.
    document.body.append(popover);
    this.leaveKeys = openFieldLayer(popover, popover, () => {
      // The first call only closes an open list of results, the next one cancels the picker.
      if (this.list.hidden) this.cancel();
      else this.hideResults();
    });
    area.addEventListener("pointerdown", (event) => this.startDragging(event));
    area.addEventListener("keydown", (event) => this.moveInArea(event));
    document.addEventListener(
      "pointerdown",
      ({ target }) => {
        // A press on the input is left to its click handler. Closing here would let the click that
        // follows open the picker again.
        if (popover.contains(target as Node) || target === this.input) return;
        // Its field goes without being left.
        if (document.activeElement === this.hex) this.takeHex();
        this.close(false);
      },
      { capture: true, signal },
    );
    const place = () => this.place();
    // Scroll events of inner elements don't bubble, so only capturing hears every scrolling
    // container that may move the anchor.
    document.addEventListener("scroll", place, { capture: true, passive: true, signal });
    window.addEventListener("resize", place, { signal });
    this.show();
    place();
    area.focus();
    this.tell("quimbel:color-picker-open");
  }

  private createClear(onClear: () => void): HTMLElement {
    return buildElement("button", {
      type: "button",
      class: "quimbel-color-picker__clear kit-button kit-button--quiet kit-button--small",
      text: this.options.clearLabel ?? "No colour",
      onClick: () => {
        this.unset = true;
        // The owner hears of this through onClear. A "change" still due would tell of a colour
        // that has just been given up.
        this.isDirty = false;
        this.input.setAttribute("data-color-unset", "");
        onClear();
        this.show();
      },
    });
  }

  /**
   * The event doesn't bubble, so it must be listened for on the input itself. It hands over the
   * popover, which stands in the body and not near the input.
   */
  private tell(type: string): void {
    this.input.dispatchEvent(new CustomEvent(type, { detail: { popover: this.popover } }));
  }

  /**
   * The value is written before "input" goes out, so that listeners read the new colour. The
   * "change" is only noted as due, because a drag passes through here many times.
   */
  private apply(next: HsvColor): void {
    this.hsv = next;
    this.unset = false;
    this.isDirty = true;
    setInputValue(this.input, hsvToHex(next));
    this.input.dispatchEvent(new Event("input", { bubbles: true }));
    this.show();
  }

  /**
   * Many applied colours end in one "change", and none is sent when nothing was applied since the
   * last.
   */
  private commit(): void {
    if (!this.isDirty) return;
    this.isDirty = false;
    this.input.dispatchEvent(new Event("change", { bubbles: true }));
  }

  private choose(color: string): void {
    this.apply(hexToHsv(color));
    // show() leaves the field alone while it has the focus, as after Enter in it, so the text is
    // set here.
    this.hex.value = color.toUpperCase();
    this.hex.removeAttribute("aria-invalid");
    this.commit();
  }

  private show(): void {
    const { h, s, v } = this.hsv;
    const color = hsvToHex(this.hsv);
    this.area.style.backgroundColor = `hsl(${Math.round(h)} 100% 50%)`;
    // Saturation runs from left to right and brightness from bottom to top: with s 25 and v 80 the
    // thumb stands at 25% from the left and 20% from the top.
    this.thumb.style.left = `${s}%`;
    this.thumb.style.top = `${100 - v}%`;
    this.area.setAttribute("aria-valuenow", String(Math.round(s)));
    this.area.setAttribute("aria-valuetext", `${Math.round(s)}% saturation, ${Math.round(v)}% brightness`);
    // A hue of 359.6 rounds to 360, which the slider doesn't have, and becomes 0.
    this.hue.value = String(Math.round(h) % 360);
    // Doesn't overwrite what somebody is typing.
    if (document.activeElement !== this.hex) this.hex.value = this.unset ? "" : color.toUpperCase();
    this.clear?.setAttribute("aria-pressed", String(this.unset));
    for (const swatch of this.swatches) {
      swatch.setAttribute("aria-pressed", String(!this.unset && swatch.dataset.color === color));
    }
  }

  /**
   * Runs on Enter and again on leaving the field. The "#" may be left out: "6366c9" is read as
   * "#6366c9".
   */
  private takeHex(): void {
    const text = this.hex.value.trim();
    const color = normalizeHexColor(text.startsWith("#") || text === "" ? text : `#${text}`);
    if (color) {
      this.hex.removeAttribute("aria-invalid");
      // The same colour again sends no events, unless there was none: then even the value the
      // input already holds is a new choice.
      if (this.unset || color !== this.input.value) this.choose(color);
      return;
    }
    // Text that is no colour gives way to the present state, and the field is marked invalid. An
    // empty field is no mistake while there is no colour.
    this.hex.value = this.unset ? "" : this.input.value.toUpperCase();
    if (text === "" && this.unset) this.hex.removeAttribute("aria-invalid");
    else this.hex.setAttribute("aria-invalid", "true");
  }

  private startDragging(event: PointerEvent): void {
    if (event.button !== 0) return;
    event.preventDefault();
    this.area.focus();
    // Moves outside the area still reach it, so a drag can go past the edge without getting lost.
    this.area.setPointerCapture(event.pointerId);
    const drag = new AbortController();
    // In an area 200 wide and 100 high that starts at 50, 20, a pointer at 100, 40 gives s = 50 /
    // 200 = 25% and v = 100 - 20 = 80%. The box is measured on each move, as the page may scroll
    // meanwhile.
    const follow = ({ clientX, clientY }: PointerEvent) => {
      const { left, top, width, height } = this.area.getBoundingClientRect();
      const s = clampPercent(((clientX - left) / width) * 100);
      this.apply({ ...this.hsv, s, v: clampPercent(100 - ((clientY - top) / height) * 100) });
    };
    // A cancelled pointer ends the drag like a released one: the last colour stays and is
    // committed.
    const end = () => {
      drag.abort();
      this.commit();
    };
    // A press without any move picks a colour, too.
    follow(event);
    this.area.addEventListener("pointermove", follow, { signal: drag.signal });
    this.area.addEventListener("pointerup", end, { signal: drag.signal });
    this.area.addEventListener("pointercancel", end, { signal: drag.signal });
  }

  /**
   * One point per key press, ten with Shift. This only applies: the "change" waits for the next
   * commit, at the latest in close(). Other keys, such as Tab, pass through.
   */
  private moveInArea(event: KeyboardEvent): void {
    const step = event.shiftKey ? 10 : 1;
    const moves: Readonly<Record<string, readonly [number, number]>> = {
      ArrowLeft: [-step, 0],
      ArrowRight: [step, 0],
      ArrowUp: [0, step],
      ArrowDown: [0, -step],
    };
    const move = moves[event.key];
    if (!move) return;
    event.preventDefault();
    this.apply({ ...this.hsv, s: clampPercent(this.hsv.s + move[0]), v: clampPercent(this.hsv.v + move[1]) });
  }

  private findColors(): void {
    this.results = searchNamedColors(this.search.value);
    this.list.replaceChildren(...this.results.map((result, index) => this.buildResult(result, index)));
    // An index from the earlier results would point at another colour now.
    this.setActive(-1);
    // Without a letter or digit there is nothing to look for, and the list closes whatever the
    // search gave.
    if (!/[a-z0-9]/i.test(this.search.value)) {
      this.hideResults();
      return;
    }
    if (this.results.length === 0) {
      // This line stands in the list but not in results, so the keys can't reach it.
      this.list.append(buildElement("div", { class: "quimbel-color-picker__empty", text: "No named colours found" }));
    }
    this.list.hidden = false;
    this.search.setAttribute("aria-expanded", "true");
    // The list changes the popover's height, which may call for another place.
    this.place();
  }

  private buildResult({ name, value }: NamedColor, index: number): HTMLElement {
    const swatch = buildElement("span", { class: "quimbel-color-picker__result-swatch" });
    swatch.style.setProperty("--result-color", value);
    return buildElement(
      "button",
      {
        type: "button",
        id: `${this.id}-${index}`,
        class: "quimbel-color-picker__result",
        role: "option",
        "aria-selected": "false",
        tabindex: "-1",
        // Keeps the focus in the search field during the press, so the arrow keys go on working.
        // Choosing leaves the list open for trying another.
        onPointerdown: (event) => event.preventDefault(),
        onMousedown: (event) => event.preventDefault(),
        onClick: () => this.choose(value),
      },
      swatch,
      buildElement("span", { class: "quimbel-color-picker__result-name", text: name }),
      buildElement("span", { class: "quimbel-color-picker__result-hex", text: value }),
    );
  }

  private hideResults(): void {
    this.list.hidden = true;
    this.search.setAttribute("aria-expanded", "false");
    this.setActive(-1);
    this.place();
  }

  /**
   * The focus stays in the search field. Assistive technology learns of the marked result by its
   * id, which must be built as in buildResult().
   */
  private setActive(index: number): void {
    this.active = index;
    [...this.list.children].forEach((result, at) => {
      result.setAttribute("aria-selected", String(at === index));
    });
    if (index < 0) this.search.removeAttribute("aria-activedescendant");
    else {
      this.search.setAttribute("aria-activedescendant", `${this.id}-${index}`);
      this.list.children[index]?.scrollIntoView?.({ block: "nearest" });
    }
  }

  /**
   * The marks go round: of five results, Down leads from 4 to 0, and Up from 0 or from none to 4.
   * Enter without a mark takes the first. Keys that belong to an input method's composition are
   * left to it.
   */
  private moveInResults(event: KeyboardEvent): void {
    const count = this.results.length;
    if (this.list.hidden || count === 0 || event.isComposing) return;
    if (event.key === "ArrowDown") this.setActive((this.active + 1) % count);
    else if (event.key === "ArrowUp") this.setActive(this.active <= 0 ? count - 1 : this.active - 1);
    else if (event.key === "Enter") this.choose(this.results[Math.max(0, this.active)]!.value);
    else return;
    event.preventDefault();
  }

  private place(): void {
    const from = this.anchor.getBoundingClientRect();
    const { offsetWidth, offsetHeight } = this.popover;
    // The fixed sizes stand in where measuring gives 0, as without a layout.
    const { left, top } = placeColorPicker(
      from,
      { width: window.innerWidth || 1024, height: window.innerHeight || 768 },
      { width: offsetWidth || 286, height: offsetHeight || 470 },
    );
    this.popover.style.left = `${left}px`;
    this.popover.style.top = `${top}px`;
  }

  /** Goes back to the colour from before. */
  private cancel(): void {
    // With no colour at first, having one now is the difference; otherwise it is having none, or
    // another value.
    const isOther = this.initial.isUnset ? !this.unset : this.unset || this.input.value !== this.initial.color;
    if (isOther && this.initial.isUnset) {
      this.input.setAttribute("data-color-unset", "");
      // The way back to no colour leads through the owner, as with the clear button, and not
      // through choose().
      this.options.onClear?.();
    } else if (isOther) this.choose(this.initial.color);
    // The colour may have been moved away and back by keys: nothing differs then, but a "change"
    // is still due, which close() would send.
    this.isDirty = false;
    // Owners listen for the key as well, and must hear it before the end.
    setTimeout(() => this.close(true));
  }

  /**
   * Marked as closed first, since listeners of the events sent below may call this again, and the
   * timer of cancel() may come after another end. What was applied is committed before the parts
   * are taken down.
   */
  close(restoreFocus: boolean): void {
    if (this.isClosed) return;
    this.isClosed = true;
    this.commit();
    this.listeners.abort();
    this.leaveKeys();
    this.popover.remove();
    if (openPicker?.input === this.input) openPicker = null;
    this.tell("quimbel:color-picker-close");
    // The focus goes to the anchor where it is an HTML element, else to the input, and nowhere if
    // that has left the document.
    const home = this.anchor instanceof HTMLElement ? this.anchor : this.input;
    if (restoreFocus && home.isConnected) home.focus();
  }
}

/** Below its anchor and centred on it; above where there is no room; within the window in any case. */
function placeColorPicker(
  anchor: Pick<DOMRect, "left" | "top" | "bottom" | "width">,
  viewport: { readonly width: number; readonly height: number },
  picker: { readonly width: number; readonly height: number },
): { readonly left: number; readonly top: number } {
  // In a window 1024 wide, a picker 286 wide under an anchor 40 wide at left 10 would start at
  // -113 and is moved to 8. If the window is too small for both margins, the left or upper one
  // wins.
  const within = (place: number, room: number) => Math.round(Math.max(MARGIN, Math.min(place, room - MARGIN)));
  const below = anchor.bottom + MARGIN;
  const above = anchor.top - MARGIN - picker.height;
  // Window height 768, picker height 470, anchor from 600 to 624: below would end at 1102, past
  // 760, so the picker goes above, at 122. With the anchor from 400 to 424, above would be -78, so
  // it stays below but is pushed up to 290, over the anchor.
  const fitsBelow = below + picker.height <= viewport.height - MARGIN;
  return {
    left: within(anchor.left + anchor.width / 2 - picker.width / 2, viewport.width - picker.width),
    top: fitsBelow || above < MARGIN ? within(below, viewport.height - picker.height) : Math.round(above),
  };
}
