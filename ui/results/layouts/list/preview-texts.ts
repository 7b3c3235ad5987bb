import type { ViewRow } from "../../contract/columns";
import type { ListLayoutContext } from "../../contract/layouts";
import { nearby } from "../../media/near-viewport";
import { PREVIEW_TEXT_MARGIN } from "../constants";

type TextSource = Pick<ListLayoutContext, "loadPreviewTexts" | "peekPreviewText">;

/** Shows the first words of notes in their items. Those near to what is in view are loaded together, once a frame. */
export class PreviewTexts {
  private readonly ids = new Map<Element, string>();
  private readonly queued = new Map<string, HTMLElement[]>();
  private frame = 0;
  private isDisposed = false;
  private readonly observer = new IntersectionObserver((entries) => {
    for (const { isIntersecting, target } of entries) if (isIntersecting) this.queue(target as HTMLElement);
  }, nearby(PREVIEW_TEXT_MARGIN));

  constructor(private readonly source: () => TextSource) {}

  /** Shows the text of a row as soon as it is known. */
  attach(element: HTMLElement, { id }: ViewRow): void {
    const known = this.source().peekPreviewText(id);
    show(element, known ?? "");
    if (known !== undefined) return;
    this.ids.set(element, id);
    // An element without text has no size, but it has a place.
    this.observer.observe(element);
  }

  detach(element: HTMLElement): void {
    this.observer.unobserve(element);
    this.ids.delete(element);
  }

  dispose(): void {
    this.isDisposed = true;
    cancelAnimationFrame(this.frame);
    this.observer.disconnect();
    this.ids.clear();
  }

  private queue(element: HTMLElement): void {
    const id = this.ids.get(element);
    this.detach(element);
    if (id === undefined) return;
    const waiting = this.queued.get(id);
    if (waiting) waiting.push(element);
    else this.queued.set(id, [element]);
    this.frame ||= requestAnimationFrame(() => void this.load());
  }

  private async load(): Promise<void> {
    this.frame = 0;
    const batch = new Map(this.queued);
    this.queued.clear();
    const texts = await this.source()
      .loadPreviewTexts([...batch.keys()])
      .catch((): Readonly<Record<string, string>> => ({}));
    if (this.isDisposed) return;
    for (const [id, elements] of batch) {
      for (const element of elements) if (element.isConnected) show(element, texts[id] ?? "");
    }
  }
}

function show(element: HTMLElement, text: string): void {
  element.textContent = text;
  element.classList.toggle("quimbel-search-list-preview--empty", text === "");
}
