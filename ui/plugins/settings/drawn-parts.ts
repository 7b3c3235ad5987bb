import { buildElement, type ElementChild } from "../../kit/build-element";

interface Part {
  readonly element: HTMLElement;
  readonly shown: string;
  /** Ends what listens for the content that is there now. */
  readonly content: AbortController;
}

/**
 * The parts of a view, one below the other. Each is drawn anew only when what it shows has changed: inventories come
 * whenever a file does, and nobody may lose what they are typing.
 */
export class DrawnParts {
  private readonly parts = new Map<string, Part>();

  constructor(private readonly root: HTMLElement) {}

  /** `shown` is all that the part depends on. A part without content takes no room. */
  draw(name: string, shown: unknown, build: (signal: AbortSignal) => ElementChild): void {
    const text = JSON.stringify(shown) ?? "";
    const known = this.parts.get(name);
    if (known?.shown === text) return;
    known?.content.abort();
    const content = new AbortController();
    const element = known?.element ?? buildElement("div", { class: "plugin-part", "data-part": name });
    this.parts.set(name, { element, shown: text, content });
    if (!known) this.root.append(element);
    const hadFocus = element.contains(document.activeElement);
    element.replaceChildren(...buildElement("div", null, build(content.signal)).childNodes);
    // A question that is answered takes its buttons along, while others may have to wait for the end of the work.
    if (hadFocus && element.childElementCount === 0) this.root.querySelector<HTMLElement>("button, input")?.focus();
  }

  element(name: string): HTMLElement | null {
    return this.parts.get(name)?.element ?? null;
  }

  clear(): void {
    for (const { content } of this.parts.values()) content.abort();
    this.parts.clear();
    this.root.replaceChildren();
  }
}
