import { buildElement, type ElementChild } from "../../shell/kit/build-element";

/**
 * The parts of a view, one below the other. Each is drawn anew only when what it shows has changed: inventories come
 * whenever a file does, and nobody may lose what they are typing.
 */
export class DrawnParts {
  private readonly parts = new Map<string, { readonly element: HTMLElement; shown: string }>();

  constructor(private readonly root: HTMLElement) {}

  /** `shown` is all that the part depends on. A part without content takes no room. */
  draw(name: string, shown: unknown, build: () => ElementChild): void {
    const text = JSON.stringify(shown) ?? "";
    const known = this.parts.get(name);
    if (known?.shown === text) return;
    const part = known ?? { element: buildElement("div", { class: "plugin-part", "data-part": name }), shown: text };
    part.shown = text;
    if (!known) {
      this.parts.set(name, part);
      this.root.append(part.element);
    }
    part.element.replaceChildren(...buildElement("div", null, build()).childNodes);
  }

  clear(): void {
    this.parts.clear();
    this.root.replaceChildren();
  }
}
