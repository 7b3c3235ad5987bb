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
  readonly isCleared?: (() => boolean) | boolean;
}

interface Enhancement {
  options: ColorInputEnhancement;
  readonly remove: () => void;
}

const enhanced = new WeakMap<HTMLInputElement, Enhancement>();
let openPicker: { readonly input: HTMLInputElement; close(restoreFocus: boolean): void } | null = null;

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
const MARGIN = 8;

/** Lets a colour input open the application's picker in place of the system's. The answer takes that back. */
export function enhanceColorInput(input: HTMLInputElement, options: ColorInputEnhancement = {}): () => void {
  if (!(input instanceof HTMLInputElement) || input.type !== "color") {
    throw new TypeError('enhanceColorInput expects an input[type="color"]');
  }
  let known = enhanced.get(input);
  if (known) known.options = options;
  else {
    known = { options, remove: listen(input) };
    enhanced.set(input, known);
  }
  if (options.isCleared !== undefined) input.toggleAttribute("data-color-unset", isCleared(options));
  const mine = known;
  return () => {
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
  const open = () => {
    if (openPicker?.input === input) openPicker.close(true);
    else if (!input.disabled && input.isConnected) openColorPicker(input, enhanced.get(input)?.options ?? {});
  };
  input.addEventListener(
    "click",
    (event) => {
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
  input.addEventListener("input", () => input.removeAttribute("data-color-unset"), { signal });
  return () => listeners.abort();
}

function openColorPicker(input: HTMLInputElement, options: ColorInputEnhancement): void {
  openPicker?.close(false);
  const anchor = options.getAnchor?.() ?? input;
  const initial = { color: input.value, isUnset: isCleared(options) };
  const id = uniqueElementId("color-picker");
  const listeners = new AbortController();
  const { signal } = listeners;
  let hsv = hexToHsv(input.value);
  let unset = initial.isUnset;
  /** Colours were applied that no "change" has told of yet. */
  let isDirty = false;
  let isClosed = false;
  let results: readonly NamedColor[] = [];
  let active = -1;

  const thumb = buildElement("span", { class: "quimbel-color-picker__thumb" });
  const area = buildElement(
    "div",
    {
      class: "quimbel-color-picker__area",
      role: "slider",
      tabindex: "0",
      "aria-label": "Saturation and brightness",
      "aria-valuemin": "0",
      "aria-valuemax": "100",
    },
    thumb,
  );
  const hue = buildElement("input", {
    type: "range",
    class: "quimbel-color-picker__hue",
    min: 0,
    max: 359,
    "aria-label": "Hue",
    onInput: () => apply({ ...hsv, h: Number(hue.value) }),
    onChange: commit,
  });
  const hex = buildElement("input", {
    type: "text",
    class: "quimbel-color-picker__hex kit-input",
    "aria-label": "Hex colour",
    spellcheck: "false",
    autocomplete: "off",
    maxlength: 7,
    onBlur: () => takeHex(),
    onKeydown: (event) => {
      if (event.key !== "Enter") return;
      event.preventDefault();
      takeHex();
    },
  });
  const clear =
    options.onClear &&
    buildElement("button", {
      type: "button",
      class: "quimbel-color-picker__clear kit-button kit-button--quiet kit-button--small",
      text: options.clearLabel ?? "No colour",
      onClick: () => {
        unset = true;
        isDirty = false;
        input.setAttribute("data-color-unset", "");
        options.onClear?.();
        show();
      },
    });
  const swatches = COLOR_PRESETS.map(([name, value]) => {
    const swatch = buildElement("button", {
      type: "button",
      class: "quimbel-color-picker__swatch",
      "aria-label": name,
      "data-tooltip": name,
      "data-color": value,
      onClick: () => choose(value),
    });
    swatch.style.background = value;
    return swatch;
  });
  const list = buildElement("div", {
    id: `${id}-results`,
    class: "quimbel-color-picker__results",
    role: "listbox",
    tabindex: "-1",
    "aria-label": "Named colours",
    hidden: true,
  });
  const search = buildElement("input", {
    type: "text",
    class: "quimbel-color-picker__search kit-input",
    placeholder: "Search named colours",
    role: "combobox",
    "aria-label": "Search named colours",
    "aria-autocomplete": "list",
    "aria-expanded": "false",
    "aria-controls": list.id,
    autocomplete: "off",
    spellcheck: "false",
    onInput: () => findColors(),
    onKeydown: (event) => moveInResults(event),
  });
  const popover = buildElement(
    "div",
    { class: "quimbel-color-picker kit-popover", role: "dialog", "aria-label": "Choose a colour", tabindex: "-1" },
    area,
    hue,
    buildElement("div", { class: "quimbel-color-picker__row" }, hex, clear),
    buildElement("div", { class: "quimbel-color-picker__swatches", role: "group", "aria-label": "Colours" }, swatches),
    search,
    list,
  );

  document.body.append(popover);
  const leaveKeys = openFieldLayer(popover, popover, () => {
    if (list.hidden) cancel();
    else hideResults();
  });
  openPicker = { input, close };
  area.addEventListener("pointerdown", startDragging);
  area.addEventListener("keydown", moveInArea);
  document.addEventListener(
    "pointerdown",
    ({ target }) => {
      if (popover.contains(target as Node) || target === input) return;
      // Its field goes without being left.
      if (document.activeElement === hex) takeHex();
      close(false);
    },
    { capture: true, signal },
  );
  document.addEventListener("scroll", place, { capture: true, passive: true, signal });
  window.addEventListener("resize", place, { signal });
  show();
  place();
  area.focus();
  tell("quimbel:color-picker-open");

  function tell(type: string): void {
    input.dispatchEvent(new CustomEvent(type, { detail: { popover } }));
  }

  function apply(next: HsvColor): void {
    hsv = next;
    unset = false;
    isDirty = true;
    setInputValue(input, hsvToHex(next));
    input.dispatchEvent(new Event("input", { bubbles: true }));
    show();
  }

  function commit(): void {
    if (!isDirty) return;
    isDirty = false;
    input.dispatchEvent(new Event("change", { bubbles: true }));
  }

  function choose(color: string): void {
    apply(hexToHsv(color));
    hex.value = color.toUpperCase();
    hex.removeAttribute("aria-invalid");
    commit();
  }

  function show(): void {
    const { h, s, v } = hsv;
    const color = hsvToHex(hsv);
    area.style.backgroundColor = `hsl(${Math.round(h)} 100% 50%)`;
    thumb.style.left = `${s}%`;
    thumb.style.top = `${100 - v}%`;
    area.setAttribute("aria-valuenow", String(Math.round(s)));
    area.setAttribute("aria-valuetext", `${Math.round(s)}% saturation, ${Math.round(v)}% brightness`);
    hue.value = String(Math.round(h) % 360);
    if (document.activeElement !== hex) hex.value = unset ? "" : color.toUpperCase();
    clear?.setAttribute("aria-pressed", String(unset));
    for (const swatch of swatches) {
      swatch.setAttribute("aria-pressed", String(!unset && swatch.dataset.color === color));
    }
  }

  function takeHex(): void {
    const text = hex.value.trim();
    const color = normalizeHexColor(text.startsWith("#") || text === "" ? text : `#${text}`);
    if (color) {
      hex.removeAttribute("aria-invalid");
      if (unset || color !== input.value) choose(color);
      return;
    }
    hex.value = unset ? "" : input.value.toUpperCase();
    if (text === "" && unset) hex.removeAttribute("aria-invalid");
    else hex.setAttribute("aria-invalid", "true");
  }

  function startDragging(event: PointerEvent): void {
    if (event.button !== 0) return;
    event.preventDefault();
    area.focus();
    area.setPointerCapture(event.pointerId);
    const drag = new AbortController();
    const follow = ({ clientX, clientY }: PointerEvent) => {
      const { left, top, width, height } = area.getBoundingClientRect();
      const s = clampPercent(((clientX - left) / width) * 100);
      apply({ ...hsv, s, v: clampPercent(100 - ((clientY - top) / height) * 100) });
    };
    const end = () => {
      drag.abort();
      commit();
    };
    follow(event);
    area.addEventListener("pointermove", follow, { signal: drag.signal });
    area.addEventListener("pointerup", end, { signal: drag.signal });
    area.addEventListener("pointercancel", end, { signal: drag.signal });
  }

  function moveInArea(event: KeyboardEvent): void {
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
    apply({ ...hsv, s: clampPercent(hsv.s + move[0]), v: clampPercent(hsv.v + move[1]) });
  }

  function findColors(): void {
    results = searchNamedColors(search.value);
    list.replaceChildren(...results.map(buildResult));
    setActive(-1);
    if (!/[a-z0-9]/i.test(search.value)) {
      hideResults();
      return;
    }
    if (results.length === 0) {
      list.append(buildElement("div", { class: "quimbel-color-picker__empty", text: "No named colours found" }));
    }
    list.hidden = false;
    search.setAttribute("aria-expanded", "true");
    place();
  }

  function buildResult({ name, value }: NamedColor, index: number): HTMLElement {
    const swatch = buildElement("span", { class: "quimbel-color-picker__result-swatch" });
    swatch.style.setProperty("--result-color", value);
    return buildElement(
      "button",
      {
        type: "button",
        id: `${id}-${index}`,
        class: "quimbel-color-picker__result",
        role: "option",
        "aria-selected": "false",
        tabindex: "-1",
        onPointerdown: (event) => event.preventDefault(),
        onMousedown: (event) => event.preventDefault(),
        onClick: () => choose(value),
      },
      swatch,
      buildElement("span", { class: "quimbel-color-picker__result-name", text: name }),
      buildElement("span", { class: "quimbel-color-picker__result-hex", text: value }),
    );
  }

  function hideResults(): void {
    list.hidden = true;
    search.setAttribute("aria-expanded", "false");
    setActive(-1);
    place();
  }

  function setActive(index: number): void {
    active = index;
    [...list.children].forEach((result, at) => {
      result.setAttribute("aria-selected", String(at === index));
    });
    if (index < 0) search.removeAttribute("aria-activedescendant");
    else {
      search.setAttribute("aria-activedescendant", `${id}-${index}`);
      list.children[index]?.scrollIntoView?.({ block: "nearest" });
    }
  }

  function moveInResults(event: KeyboardEvent): void {
    const count = results.length;
    if (list.hidden || count === 0 || event.isComposing) return;
    if (event.key === "ArrowDown") setActive((active + 1) % count);
    else if (event.key === "ArrowUp") setActive(active <= 0 ? count - 1 : active - 1);
    else if (event.key === "Enter") choose(results[Math.max(0, active)]!.value);
    else return;
    event.preventDefault();
  }

  function place(): void {
    const from = anchor.getBoundingClientRect();
    const { offsetWidth, offsetHeight } = popover;
    const { left, top } = placeColorPicker(
      from,
      { width: window.innerWidth || 1024, height: window.innerHeight || 768 },
      { width: offsetWidth || 286, height: offsetHeight || 470 },
    );
    popover.style.left = `${left}px`;
    popover.style.top = `${top}px`;
  }

  /** Goes back to the colour from before. */
  function cancel(): void {
    const isOther = initial.isUnset ? !unset : unset || input.value !== initial.color;
    if (isOther && initial.isUnset) {
      input.setAttribute("data-color-unset", "");
      options.onClear?.();
    } else if (isOther) choose(initial.color);
    isDirty = false;
    // Owners listen for the key as well, and must hear it before the end.
    setTimeout(() => close(true));
  }

  function close(restoreFocus: boolean): void {
    if (isClosed) return;
    isClosed = true;
    commit();
    listeners.abort();
    leaveKeys();
    popover.remove();
    if (openPicker?.input === input) openPicker = null;
    tell("quimbel:color-picker-close");
    const home = anchor instanceof HTMLElement ? anchor : input;
    if (restoreFocus && home.isConnected) home.focus();
  }
}

/** Below its anchor and centred on it; above where there is no room; within the window in any case. */
function placeColorPicker(
  anchor: Pick<DOMRect, "left" | "top" | "bottom" | "width">,
  viewport: { readonly width: number; readonly height: number },
  picker: { readonly width: number; readonly height: number },
): { readonly left: number; readonly top: number } {
  const within = (place: number, room: number) => Math.round(Math.max(MARGIN, Math.min(place, room - MARGIN)));
  const below = anchor.bottom + MARGIN;
  const above = anchor.top - MARGIN - picker.height;
  const fitsBelow = below + picker.height <= viewport.height - MARGIN;
  return {
    left: within(anchor.left + anchor.width / 2 - picker.width / 2, viewport.width - picker.width),
    top: fitsBelow || above < MARGIN ? within(below, viewport.height - picker.height) : Math.round(above),
  };
}
