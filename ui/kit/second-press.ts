import { isTypingKept } from "./keep-typing";
import { isPress } from "./reading-time";

/**
 * For a control whose second press at once is not as others: "next" where it is also meant for the next one that comes into
 * its place, such as the cross of a tab, and "none" where it would make another note or list that nobody wants, or end what
 * the first press has just begun elsewhere.
 */
export const SECOND_PRESS = "data-second-press";

const CONTROL = [
  "button, a[href], summary, label, select, input, textarea",
  ...["button", "link", "tab", "option", "treeitem", "radio", "checkbox", "switch"].map((role) => `[role="${role}"]`),
  '[role^="menuitem"]',
].join();
/** What buttons of one name belong to. */
const ROW =
  'li, tr, article, [role="row"], [role="listitem"], [role="treeitem"], [role="option"], [role="status"] > *, [data-id]';
const TEXT = 'textarea, [contenteditable="true"]';
const PAGE = '[role="tabpanel"]';
const CELL = 'td, [role="gridcell"]';
const QUESTION = '[role="dialog"], [role="alertdialog"], [role="menu"]';
/** It would take the first of a list that nobody has read, or send a form that nobody has filled in. */
const UNANSWERED = '[role="combobox"], [role="option"], [type="email"], [type="password"]';
const DANGER = ".kit-button--danger, .kit-menu-item--danger:focus";

/** As long as systems take two clicks for one double click. Nobody has seen by then what came between them. */
const TOGETHER_MS = 500;
/** How far a hand moves between them, in pixels. */
const NEAR = 6;
/** A menu may lead through others to a dialog. */
const KNOWN_OPENERS = 4;

/**
 * Many people press everything twice, by pointer and by key. The second press counts only for what the first was meant for:
 * not for a row, a question or a text that came into its place meanwhile.
 */
export function keepSecondPress(): () => void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  let clicked: Click | null = null;
  let keyed: KeyPress | null = null;
  /** What was pressed last. It gets the focus back from what it has opened, and may be drawn anew by then. */
  let openers: readonly string[] = [];
  /** The beginning of a press that may not count: whether it belongs to a double click is known a moment later. */
  let held: PointerEvent | null = null;
  /** What follows from a press that doesn't count, such as its click, doesn't count either. */
  let isRefused = false;

  const refuse = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const pointerDown = (event: PointerEvent) => {
    const { isTrusted, button, target } = event;
    if (!isTrusted || !(target instanceof Element)) return;
    isRefused = false;
    keyed = null;
    const control = button === 0 ? controlAt(target) : null;
    held = button === 0 && clicked?.isFollowedBy(event) && !clicked.isMeantFor(control, target) ? event : null;
    // A finger's click comes after all else that it does.
    if (held && event.pointerType !== "touch") event.stopImmediatePropagation();
    else clicked = control && new Click(control, event);
    if (control) openers = [signOf(control), ...openers].slice(0, KNOWN_OPENERS);
  };
  const mouseDown = (event: MouseEvent) => {
    const begun = held;
    held = null;
    if (!begun || !(event.target instanceof Element)) return;
    isRefused = event.detail > 1;
    if (isRefused) return refuse(event);
    const control = controlAt(event.target);
    clicked = control && new Click(control, begun);
    if (begun.pointerType !== "touch") event.target.dispatchEvent(new PointerEvent(begun.type, begun));
  };
  window.addEventListener("pointerdown", pointerDown, options);
  window.addEventListener("mousedown", mouseDown, options);
  // What was dragged wasn't pressed.
  const pointerUp = (event: PointerEvent) => {
    if (event.isTrusted && clicked?.isLeft(event)) clicked = null;
  };
  window.addEventListener("pointerup", pointerUp, options);
  for (const type of ["pointerup", "mouseup", "click", "dblclick"]) {
    window.addEventListener(type, (event) => isRefused && event.isTrusted && refuse(event), options);
  }
  const keyDown = (event: KeyboardEvent) => {
    const { key, repeat, isTrusted, target } = event;
    isRefused = false;
    if (["Control", "Shift", "Alt", "Meta"].includes(key)) return;
    clicked = null;
    if ((key !== "Enter" && key !== " ") || !(target instanceof Element)) keyed = null;
    // It comes again, once what it is for is there.
    else if (isTrusted && isTypingKept()) return;
    else if (keyed?.isFollowedBy(event) && !keyed.mayGoOnAt(target, repeat, openers)) refuse(event);
    else if (!repeat && isTrusted) {
      keyed = new KeyPress(target, event);
      if (isPress(event)) openers = [signOf(target), ...openers].slice(0, KNOWN_OPENERS);
    }
  };
  // Words may also be pasted or spoken, and are followed by a press of their own.
  const input = ({ isTrusted }: Event) => {
    if (isTrusted) keyed = null;
  };
  window.addEventListener("keydown", keyDown, options);
  window.addEventListener("input", input, options);
  return () => listening.abort();
}

/** A press of a control, and what stood around that before it had any effect. */
class Press {
  protected readonly time: number;
  private readonly kind: string;
  private readonly name: string;
  private readonly row: string;
  private readonly before: WeakSet<Element>;
  /** What the rows say that have such a control, too. */
  private readonly otherRows: ReadonlySet<string>;

  constructor(
    readonly element: Element,
    { timeStamp }: Event,
  ) {
    this.time = timeStamp;
    this.kind = kindOf(element);
    this.name = nameOf(element);
    const controls = [...document.querySelectorAll(CONTROL)];
    this.before = new WeakSet(controls);
    const rows = new Set(controls.filter((other) => kindOf(other) === this.kind).map((other) => other.closest(ROW)));
    rows.delete(element.closest(ROW));
    this.otherRows = new Set([...rows].map(textOf));
    this.row = textOf(element.closest(ROW));
  }

  /** Whether it stood there for itself, or stands now for what another one stood for. */
  isAnother(control: Element): boolean {
    if (control !== this.element && this.before.has(control)) return true;
    const row = textOf(control.closest(ROW));
    return row !== "" && row !== this.row && this.otherRows.has(row);
  }

  /** Whether it is the same control, also drawn anew. */
  isSame(control: Element): boolean {
    if (this.isAnother(control) || kindOf(control) !== this.kind) return false;
    return control === this.element ? control.getAttribute(SECOND_PRESS) !== "none" : nameOf(control) === this.name;
  }
}

class Click extends Press {
  private readonly x: number;
  private readonly y: number;
  private readonly box: DOMRect;

  constructor(element: Element, event: PointerEvent) {
    super(element, event);
    this.x = event.clientX;
    this.y = event.clientY;
    this.box = element.getBoundingClientRect();
  }

  /** Whether another one comes at once where this control stood. */
  isFollowedBy({ clientX: x, clientY: y, timeStamp }: PointerEvent): boolean {
    const { left, right, top, bottom } = this.box;
    const isThere = x >= left && x <= right && y >= top && y <= bottom;
    return isThere && timeStamp - this.time < TOGETHER_MS && Math.hypot(x - this.x, y - this.y) < NEAR;
  }

  /** Whether the pointer has gone elsewhere since. */
  isLeft({ clientX: x, clientY: y }: PointerEvent): boolean {
    return Math.hypot(x - this.x, y - this.y) >= NEAR;
  }

  isMeantFor(control: Element | null, target: Element): boolean {
    const text = textAround(target);
    if (text && text === textAround(this.element)) return true;
    if (!control) return false;
    return this.isSame(control) || [this.element, control].every((each) => each.getAttribute(SECOND_PRESS) === "next");
  }
}

class KeyPress {
  private readonly key: string;
  private readonly time: number;
  private readonly text: Element | null;
  private readonly page: Element | null;
  private readonly list: string | null;
  /** Null for a key that writes. */
  private readonly press: Press | null;

  constructor(
    private readonly element: Element,
    event: KeyboardEvent,
  ) {
    this.key = event.key;
    this.time = event.timeStamp;
    this.text = textAround(element);
    this.page = element.closest(PAGE);
    this.list = listOf(element);
    this.press = isPress(event) ? new Press(element, event) : null;
  }

  /** A key that is held, or that was typed ahead and is handed over now, was seen by nobody either. */
  isFollowedBy({ key, repeat, isTrusted, timeStamp }: KeyboardEvent): boolean {
    return key === this.key && (repeat || !isTrusted || timeStamp - this.time < TOGETHER_MS);
  }

  /**
   * Quick hands answer what they know. So only what a second press would harm is kept from it: a text that was opened, what
   * deletes, the next one of a list, and what would open again.
   */
  mayGoOnAt(target: Element, isHeld: boolean, openers: readonly string[]): boolean {
    const { element, press, page } = this;
    if (target.getAttribute(SECOND_PRESS) === "none") return false;
    if (target === element || press?.isSame(target)) return true;
    if (this.text && this.text === textAround(target)) return true;
    if (isHeld) return false;
    // One goes on through the cells of a table without looking, and opens no more than their value.
    if (target.matches(CELL)) return true;
    const isText = textAround(target) !== null;
    const isSamePage = target.closest(PAGE) === page;
    const isGone = !element.isConnected || element.matches(":disabled");
    const isField = element.matches("input");
    // From a title one writes on in the text below it.
    if (!press || (isField && !isGone && isSamePage)) return true;
    if (isText && !element.contains(target)) return false;
    const question = target.closest(QUESTION);
    if (question && !question.contains(element) && !press.isAnother(target)) {
      return !question.querySelector(DANGER) && !target.matches(UNANSWERED);
    }
    // Whoever has written one title goes on to the next.
    if (!isGone || isField) return true;
    return !openers.includes(signOf(target)) && (this.list === null || listOf(target) !== this.list);
  }
}

function controlAt(target: Element): Element | null {
  const control = target.closest(CONTROL);
  return control instanceof HTMLLabelElement ? (control.control ?? control) : control;
}

function textAround(element: Element): Element | null {
  const text = element.closest(`${TEXT}, [contenteditable="false"]`);
  return text?.matches(TEXT) ? text : null;
}

/** The list in whose rows a control stands, also when that is drawn anew. */
function listOf(element: Element): string | null {
  const list = element.closest(ROW)?.parentElement;
  return list ? kindOf(list) : null;
}

function textOf(row: Element | null): string {
  return row?.textContent.slice(0, 200) ?? "";
}

function kindOf({ localName, classList }: Element): string {
  return `${localName}.${classList[0]}`;
}

function signOf(element: Element): string {
  return `${kindOf(element)} ${nameOf(element)}`;
}

/** Steppers and counters say a number that changes with each press. */
function nameOf(element: Element): string {
  return element.id || (element.getAttribute("aria-label") ?? element.textContent.slice(0, 80)).replace(/\d+/g, "");
}
