import type { ViewRow } from "./contract/columns";

/** What opens over the page belongs to where it was opened from. */
const OVER_THE_PAGE = '.kit-popover, .quimbel-toast, [role="dialog"], [role="menu"]';

export interface KeptPlacesPorts {
  isAmongResults(element: Element): boolean;
  /** An editor may stand anywhere in the window. */
  isEditing(): boolean;
  /** The rows may go where they belong. */
  onLeave(): void;
  readonly signal: AbortSignal;
}

/** Whether somebody works among the rows, which then stay where they are until that person goes elsewhere. */
export class KeptPlaces {
  /** Where the person has pressed last, or the keyboard is. */
  private isInside = false;
  private isPressing = false;
  private hasChanged = false;

  constructor(private readonly ports: KeptPlacesPorts) {
    const options = { capture: true, passive: true, signal: ports.signal };
    const listen = (type: string, listener: (event: Event) => void) =>
      document.addEventListener(type, listener, options);
    const press = (isPressing: boolean) => {
      this.isPressing = isPressing;
    };
    listen("pointerdown", ({ target }) => {
      press(true);
      this.follow(target);
    });
    listen("focusin", ({ target }) => this.follow(target));
    // What was pressed must still be there when its click comes.
    for (const type of ["pointerup", "pointercancel"]) {
      listen(type, () => {
        press(false);
        this.leaveSoon();
      });
    }
  }

  get areKept(): boolean {
    return this.hasChanged || this.ports.isEditing();
  }

  /** To be called when a row is changed. */
  keep(): void {
    this.hasChanged ||= this.isInside;
  }

  /** The person asks for other rows, or another order. */
  release(): void {
    this.hasChanged = false;
  }

  private follow(target: EventTarget | null): void {
    const { ports } = this;
    if (!(target instanceof Element) || ports.isEditing()) return;
    this.isInside = ports.isAmongResults(target) || (this.isInside && target.closest(OVER_THE_PAGE) !== null);
    this.leaveSoon();
  }

  private leaveSoon(): void {
    if (this.isInside || !this.hasChanged) return;
    setTimeout(() => {
      if (this.isInside || this.isPressing || !this.hasChanged || this.ports.signal.aborted) return;
      this.hasChanged = false;
      this.ports.onLeave();
    });
  }
}

export interface PlacedRows {
  readonly shown: readonly ViewRow[];
  readonly found: readonly ViewRow[];
  /** The id that a shown row's file has now. Undefined when it is gone. */
  idOf(row: ViewRow): string | undefined;
  /** Whether rows that aren't shown yet may come in. */
  readonly takesNew: boolean;
}

/**
 * What a search found, in the places that the rows have on screen. Those that it doesn't find any more stay, and new ones
 * stand behind the row that they follow in its order.
 */
export function inTheirPlaces({ shown, found, idOf, takesNew }: PlacedRows): readonly ViewRow[] {
  const unplaced = new Map(found.map((row) => [row.id, row]));
  const placed = shown.flatMap((row) => {
    const id = unplaced.has(row.id) ? row.id : idOf(row);
    if (id === undefined) return [];
    const now = unplaced.get(id) ?? row;
    unplaced.delete(id);
    return [now];
  });
  if (!takesNew || unplaced.size === 0) return placed;
  const followers = new Map<ViewRow | null, ViewRow[]>();
  let before: ViewRow | null = null;
  for (const row of found) {
    if (!unplaced.has(row.id)) before = row;
    else followers.set(before, [...(followers.get(before) ?? []), row]);
  }
  return [null, ...placed].flatMap((row) => [...(row ? [row] : []), ...(followers.get(row) ?? [])]);
}
