const KINDS = ["pointerdown", "pointermove", "pointerup", "pointercancel"] as const;

/**
 * Keeps what a pen or the mouse writes on a page that isn't open for writing yet, and writes it once it is. The page may
 * get its tools meanwhile and move under the pen, so a stroke that has begun is written when it is whole.
 */
export class EarlyWriting {
  private readonly events: PointerEvent[] = [];
  private readonly listening = new AbortController();
  private readonly place: DOMRect;
  private isDown = false;
  private isOpen = false;

  constructor(
    private readonly page: HTMLElement,
    private readonly down: PointerEvent,
  ) {
    this.place = page.getBoundingClientRect();
    const { signal } = this.listening;
    for (const kind of KINDS) page.addEventListener(kind, (event) => this.take(event), { signal });
    this.take(down);
  }

  /** The page can be written on. */
  open(): void {
    this.isOpen = true;
    if (!this.isDown) this.write();
  }

  drop(): void {
    this.listening.abort();
  }

  private take(event: PointerEvent): void {
    if (event.pointerType !== this.down.pointerType || event === this.events.at(-1)) return;
    if (event.type === "pointerdown") {
      // What the page lies on must not be dragged.
      event.preventDefault();
      // The stroke may end outside of the page.
      this.page.setPointerCapture(event.pointerId);
    }
    const path = event.type === "pointermove" ? event.getCoalescedEvents() : [];
    this.events.push(...(path.length > 0 ? path : [event]));
    this.isDown = event.buttons !== 0 && event.type !== "pointercancel";
    if (!this.isDown && this.isOpen) this.write();
  }

  private write(): void {
    this.drop();
    const { left, top } = this.page.getBoundingClientRect();
    const [dx, dy] = [left - this.place.left, top - this.place.top];
    for (const event of this.events) this.page.dispatchEvent(moved(event, dx, dy));
  }
}

function moved(event: PointerEvent, dx: number, dy: number): PointerEvent {
  const { type, pointerId, pointerType, isPrimary, clientX, clientY, button, buttons, pressure, tiltX, tiltY } = event;
  const pen = { pointerId, pointerType, isPrimary, button, buttons, pressure, tiltX, tiltY };
  return new PointerEvent(type, {
    ...pen,
    clientX: clientX + dx,
    clientY: clientY + dy,
    bubbles: true,
    cancelable: true,
  });
}
