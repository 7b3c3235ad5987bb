import { announce } from "../kit/announce";
import { buildElement } from "../kit/build-element";
import { TOAST_MS } from "./constants";

/** How long it takes to leave. */
const LEAVING_MS = 300;

/** Short outcomes at the foot of a view. A later message takes the place of an earlier one, with its time. */
export class ViewToast {
  private element: HTMLElement | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly container: HTMLElement) {}

  show(text: string, forMs?: number): void {
    clearTimeout(this.timer);
    if (!this.element) {
      const element = buildElement("div", { class: "quimbel-search-toast" });
      this.element = element;
      this.container.append(element);
      requestAnimationFrame(() => element.classList.add("quimbel-search-toast--visible"));
    }
    this.element.classList.add("quimbel-search-toast--visible");
    this.element.textContent = text;
    announce(text);
    if (forMs !== undefined) this.dismiss(forMs);
  }

  dismiss(delay = TOAST_MS): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => {
      this.element?.classList.remove("quimbel-search-toast--visible");
      this.timer = setTimeout(() => this.remove(), LEAVING_MS);
    }, delay);
  }

  remove(): void {
    clearTimeout(this.timer);
    this.element?.remove();
    this.element = null;
  }
}
