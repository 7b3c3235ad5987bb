import { messageOf } from "../../shared/error-message";
import { buildElement } from "../../ui/kit/build-element";

const UNTITLED = "Untitled Drawing";
const ERROR_CLASS = "drawing-toolbar__title-input--error";

export interface DrawingTitlePorts {
  /** What stands in the field while somebody types. */
  onPreview(title: string): void;
  /** Gives the name that the drawing has then: the person may give a rename up. Rejects when it can't have this one. */
  rename(title: string): Promise<string>;
  /** The keys go on in the drawing. */
  leave(): void;
}

/** The name of a drawing, to be changed in its place. */
export class DrawingTitleInput {
  readonly element: HTMLInputElement;
  private isRenaming = false;
  private isCancelled = false;

  constructor(
    private committed: string,
    private readonly ports: DrawingTitlePorts,
  ) {
    this.element = buildElement("input", {
      type: "text",
      "data-names-file": "",
      class: "drawing-toolbar__title-input",
      placeholder: UNTITLED,
      "aria-label": "Drawing name",
      spellcheck: "false",
      onInput: () => ports.onPreview(this.element.value.trim() || UNTITLED),
      onFocus: () => this.tellError(""),
      onKeydown: (event) => this.pressed(event),
      onBlur: () => void this.commit(),
    });
    this.element.value = committed;
  }

  /** The drawing was renamed elsewhere. */
  follow(title: string): void {
    if (this.isRenaming || document.activeElement === this.element) return;
    this.committed = title;
    this.element.value = title;
  }

  private pressed(event: KeyboardEvent): void {
    if (event.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
    event.preventDefault();
    event.stopPropagation();
    this.isCancelled = event.key === "Escape";
    this.element.blur();
    this.isCancelled = false;
    this.ports.leave();
  }

  private async commit(): Promise<void> {
    const { element, committed, ports } = this;
    const title = element.value.replace(/\s+/g, " ").trim();
    if (this.isCancelled || title === "" || title === committed) {
      element.value = committed;
      ports.onPreview(committed);
      return;
    }
    this.isRenaming = true;
    element.disabled = true;
    try {
      this.committed = await ports.rename(title);
      element.value = this.committed;
      if (this.committed !== title) ports.onPreview(this.committed);
    } catch (error) {
      element.value = committed;
      ports.onPreview(committed);
      this.tellError(messageOf(error));
    } finally {
      element.disabled = false;
      this.isRenaming = false;
    }
  }

  private tellError(message: string): void {
    this.element.title = message;
    this.element.classList.toggle(ERROR_CLASS, message !== "");
    if (message) this.element.setAttribute("aria-invalid", "true");
    else this.element.removeAttribute("aria-invalid");
  }
}
