import { buildElement } from "../../kit/build-element";

export interface PickRow {
  readonly id: string;
  readonly title: string;
  readonly meta?: string;
  /** Stands above the first row of each new group. */
  readonly group?: string | null;
}

export interface PickListOptions {
  /** Its name for a screen reader. */
  readonly label: string;
  readonly onPick: (id: string) => void;
}

/** A list to choose one thing from, by mouse or with the arrow keys. */
export class PickList {
  readonly element: HTMLElement;

  constructor(private readonly options: PickListOptions) {
    this.element = buildElement("div", {
      class: "mp-pick",
      role: "listbox",
      "aria-label": options.label,
      onKeydown: (event) => this.pressKey(event),
    });
  }

  /**
   * Draws the rows anew; `empty` says why there are none, and `more` how to get to those that aren't shown. The focus
   * stays on its row.
   */
  show(rows: readonly PickRow[], selected: string | null, empty = "", more = ""): void {
    const { element } = this;
    const focused = element.contains(document.activeElement) && (document.activeElement as HTMLElement).dataset["id"];
    const reachable = rows.some(({ id }) => id === selected) ? selected : rows[0]?.id;
    let group: string | null = null;
    const children = rows.flatMap((row) => {
      const heading = row.group && row.group !== group ? row.group : null;
      group = row.group ?? null;
      return [
        ...(heading ? [buildElement("div", { class: "mp-pick-group", role: "presentation", text: heading })] : []),
        this.createRow(row, row.id === selected, row.id === reachable),
      ];
    });
    const words = rows.length > 0 ? more : empty;
    const hint = words ? [buildElement("p", { class: "mp-pick-empty", text: words })] : [];
    element.replaceChildren(...children, ...hint);
    if (focused) this.rows.find(({ dataset }) => dataset["id"] === focused)?.focus();
    element.querySelector(`[aria-selected="true"]`)?.scrollIntoView?.({ block: "nearest" });
  }

  /** Moves the focus into the list. */
  focus(): void {
    this.rows.find(({ tabIndex }) => tabIndex === 0)?.focus();
  }

  private get rows(): HTMLElement[] {
    return [...this.element.querySelectorAll<HTMLElement>(".mp-pick-row")];
  }

  private createRow({ id, title, meta }: PickRow, isSelected: boolean, isReachable: boolean): HTMLElement {
    return buildElement(
      "button",
      {
        type: "button",
        class: "kit-row mp-pick-row",
        role: "option",
        "aria-selected": String(isSelected),
        tabindex: isReachable ? "0" : "-1",
        "data-id": id,
        onClick: () => this.options.onPick(id),
      },
      buildElement("span", { class: "kit-row-label mp-pick-title", text: title }),
      meta && buildElement("span", { class: "kit-row-note mp-pick-meta", text: meta }),
    );
  }

  private pressKey(event: KeyboardEvent): void {
    const { rows } = this;
    const at = rows.indexOf(document.activeElement as HTMLElement);
    const next = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: rows.length - 1 }[event.key];
    if (next === undefined || at < 0) return;
    event.preventDefault();
    rows[next]?.focus();
  }
}
