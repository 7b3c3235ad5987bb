const SHOWN_MS = 2600;
const PATIENCE_MS = 4000;

/** Brings rows of a list into view and marks them for a moment. Rows that aren't there yet are waited for. */
export class TaskReveal {
  private stop = () => {};

  constructor(
    private readonly container: HTMLElement,
    private readonly tellMissing: () => void,
  ) {}

  show(ids: readonly string[]): void {
    if (ids.length === 0) return;
    this.stop();
    if (this.mark(ids)) return;
    const observer = new MutationObserver(() => {
      if (this.mark(ids)) this.stop();
    });
    observer.observe(this.container, { childList: true, subtree: true });
    const timer = setTimeout(() => {
      this.stop();
      this.tellMissing();
    }, PATIENCE_MS);
    this.stop = () => {
      observer.disconnect();
      clearTimeout(timer);
      this.stop = () => {};
    };
  }

  dispose(): void {
    this.stop();
  }

  private mark(ids: readonly string[]): boolean {
    const rows = [...this.container.querySelectorAll<HTMLElement>("[data-id]")].filter((row) =>
      ids.includes(row.dataset["id"]!),
    );
    rows[0]?.scrollIntoView({ block: "center", behavior: "smooth" });
    for (const row of rows) {
      row.classList.add("tasks-row-revealed");
      setTimeout(() => row.classList.remove("tasks-row-revealed"), SHOWN_MS);
    }
    return rows.length > 0;
  }
}
