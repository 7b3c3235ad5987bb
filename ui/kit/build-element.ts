/** These turn the direction in which what follows is read, so that a program's name could end like a picture's. */
const TURNS = /[\u202a-\u202e\u2066-\u2069]/g;

/** A name or a sentence as lists and questions show it: its letters in the order in which they stand there. */
export function shownText(text: string): string {
  return text.replace(TURNS, "");
}

/** What can stand inside an element. Absent and false children are skipped, lists are laid out flat. */
export type ElementChild = Node | string | number | null | undefined | false | readonly ElementChild[];

type ListenerAttributes = {
  readonly [K in keyof HTMLElementEventMap as `on${Capitalize<K>}`]?: ((event: HTMLElementEventMap[K]) => void) | false;
};

/**
 * Attributes of a new element. `class` (or `className`) and `text` are what they say, `on…` adds a
 * listener, true gives an empty attribute; absent and false values are skipped.
 */
export type ElementAttributes = ListenerAttributes & { readonly [name: string]: unknown };

/**
 * Builds an element: `buildElement("button", { type: "button", text: "Save", onClick: save })`.
 * Text is always set as text, never as markup, and as `shownText` gives it, but for what somebody writes on.
 */
export function buildElement<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  attributes?: ElementAttributes | null,
  ...children: ElementChild[]
): HTMLElementTagNameMap[K];
export function buildElement(
  tag: string,
  attributes?: ElementAttributes | null,
  ...children: ElementChild[]
): HTMLElement;
export function buildElement(
  tag: string,
  attributes?: ElementAttributes | null,
  ...children: ElementChild[]
): HTMLElement {
  const element = document.createElement(tag);
  // The browser keeps what stands in a field in its profile, also words of a locked note, unless it is told not to.
  if (tag === "input" || tag === "textarea") element.setAttribute("autocomplete", "off");
  for (const [name, value] of Object.entries(attributes ?? {})) setAttribute(element, name, value);
  appendChildren(element, children);
  return element;
}

/** Adds children to an element by the same rules as `buildElement`. */
function appendChildren(parent: Node, children: readonly ElementChild[]): void {
  for (const child of children) {
    if (child === null || child === undefined || child === false) continue;
    if (Array.isArray(child)) appendChildren(parent, child);
    else parent.appendChild(child instanceof Node ? child : document.createTextNode(shownText(String(child))));
  }
}

function setAttribute(element: HTMLElement, name: string, value: unknown): void {
  if (value === null || value === undefined || value === false) return;
  if (name === "class" || name === "className") element.className = String(value);
  else if (name === "text") setText(element, String(value));
  // The content policy refuses style attributes, but not the object model.
  else if (name === "style") element.style.cssText = String(value);
  else if (name === "disabled") element.toggleAttribute("disabled", Boolean(value));
  else if (name.startsWith("on")) {
    if (typeof value === "function") element.addEventListener(name.slice(2).toLowerCase(), value as EventListener);
  } else element.setAttribute(name, value === true ? "" : String(value));
}

function setText(element: HTMLElement, text: string): void {
  element.textContent = element.localName === "textarea" ? text : shownText(text);
}

/** An element id that no other element has: the prefix, a hyphen and 8 random characters. */
export function uniqueElementId(prefix: string): string {
  const bytes = crypto.getRandomValues(new Uint8Array(8));
  return `${prefix}-${Array.from(bytes, (byte) => (byte % 36).toString(36)).join("")}`;
}
