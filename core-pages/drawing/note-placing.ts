import { buildElement } from "../../ui/kit/build-element";

export interface Point {
  readonly x: number;
  readonly y: number;
}

export interface NotePlacingPorts {
  /** The drawing with its tools. */
  readonly editor: HTMLElement;
  /** The middle of what is in view, in pixels of the window; null when nothing is. */
  findCentre(): Point | null;
  /** A place was chosen, in pixels of the window. */
  place(point: Point): void;
}

/** Lets the person choose where in a drawing a new note goes: by a press, or by Enter for the middle. */
export class NotePlacing {
  private readonly listening = new AbortController();
  private veil: HTMLElement | null = null;

  constructor(private readonly ports: NotePlacingPorts) {
    const { signal } = this.listening;
    // Drawings in other tabs listen, too, and the drawing itself must not see these keys.
    document.addEventListener("keydown", (event) => this.pressed(event), { capture: true, signal });
    document.addEventListener(
      "pointerdown",
      ({ target }) => {
        if (!ports.editor.contains(target as Node)) this.stop();
      },
      { capture: true, signal },
    );
  }

  start(): void {
    if (this.veil) return;
    this.veil = buildElement(
      "div",
      {
        class: "drawing-placing",
        onPointerdown: (event) => {
          event.preventDefault();
          this.choose({ x: event.clientX, y: event.clientY });
        },
      },
      buildElement("p", {
        class: "drawing-placing-hint",
        role: "status",
        text: "Click where the note goes. Enter takes the middle, Escape cancels.",
      }),
    );
    this.ports.editor.append(this.veil);
  }

  dispose(): void {
    this.stop();
    this.listening.abort();
  }

  private stop(): void {
    this.veil?.remove();
    this.veil = null;
  }

  private choose(point: Point): void {
    this.stop();
    this.ports.place(point);
  }

  private pressed(event: KeyboardEvent): void {
    const { altKey, ctrlKey, metaKey, shiftKey, key, code, repeat } = event;
    const isPlain = !altKey && !ctrlKey && !metaKey;
    const hasFocus = this.ports.editor.contains(document.activeElement);
    if (this.veil && isPlain && key === "Escape") this.stop();
    else if (this.veil && isPlain && key === "Enter" && hasFocus) {
      const centre = this.ports.findCentre();
      if (!centre) return;
      this.choose(centre);
    } else if (hasFocus && altKey && !ctrlKey && !metaKey && !shiftKey && !repeat && code === "KeyN") this.start();
    else return;
    event.preventDefault();
    event.stopPropagation();
  }
}
