import { nextTurn } from "../../shared/fs/next-turn";
import { buildElement } from "../../ui/kit/build-element";

/** A list of cards that is to stand on the page. */
export interface CardList {
  /** The group's key, empty for the one list without grouping. */
  readonly key: string;
  readonly label: string;
  readonly header: HTMLElement | null;
  readonly cards: readonly CardRequest[];
}

export interface CardRequest {
  readonly id: string;
  /** A card is built anew when this differs from the last time. */
  readonly signature: readonly unknown[];
  readonly build: () => HTMLElement;
}

interface KnownCard {
  readonly signature: readonly unknown[];
  readonly element: HTMLElement;
}

/** The window answers a key within a frame, so no more is built at once. */
const BUDGET_MS = 12;

interface Slot {
  readonly request: CardRequest;
  /** With the list's key: with several tags, a habit stands in several groups. */
  readonly key: string;
  element: HTMLElement | null;
}

/** Draws lists of cards: only those that changed, and many of them one after the other. */
export class CardLists {
  readonly element = buildElement("div", { class: "habit-lists" });
  private cards = new Map<string, KnownCard>();
  private readonly sections = new Map<string, { section: HTMLElement; list: HTMLElement }>();
  /** Cards that aren't on the page yet, with how far their history is to be scrolled back from this week. */
  private readonly fresh = new Map<HTMLElement, number>();
  private run = 0;

  /** Resolves once all cards are there, or another drawing has begun. Until then, old ones stay in place of new ones. */
  async draw(lists: readonly CardList[]): Promise<void> {
    const run = ++this.run;
    const focused = this.focusedControl();
    const before = this.cards;
    this.cards = new Map();
    const start = performance.now();
    const open: Slot[] = [];
    const drawn = lists.map((list) => {
      const slots = list.cards.map((request): Slot => {
        const key = `${list.key}\n${request.id}`;
        const known = before.get(key);
        const slot = { request, key, element: known?.element ?? null };
        if (known) this.cards.set(key, known);
        if (known && isSame(known.signature, request.signature)) return slot;
        if (performance.now() - start < BUDGET_MS) this.build(slot);
        else open.push(slot);
        return slot;
      });
      return { ...this.section(list), slots };
    });
    const place = () => {
      for (const { list, slots } of drawn)
        setChildren(
          list,
          slots.flatMap(({ element }) => element ?? []),
        );
      for (const [card, scrolledBack] of this.fresh) {
        const history = historyOf(card);
        if (history) history.scrollLeft = history.scrollWidth - history.clientWidth - scrolledBack;
      }
      this.fresh.clear();
      focused?.restore();
    };
    setChildren(
      this.element,
      drawn.map(({ section }) => section),
    );
    place();
    while (open.length > 0) {
      await nextTurn();
      if (run !== this.run) return;
      const turn = performance.now();
      while (open.length > 0 && performance.now() - turn < BUDGET_MS) this.build(open.shift()!);
      place();
    }
  }

  private build(slot: Slot): void {
    const old = slot.element && historyOf(slot.element);
    const scrolledBack = old ? old.scrollWidth - old.clientWidth - old.scrollLeft : 0;
    slot.element = slot.request.build();
    this.fresh.set(slot.element, scrolledBack);
    this.cards.set(slot.key, { signature: slot.request.signature, element: slot.element });
  }

  stop(): void {
    this.run += 1;
  }

  private section({ key, label, header }: CardList): { section: HTMLElement; list: HTMLElement } {
    let known = this.sections.get(key);
    if (!known) {
      known = {
        section: buildElement("section", { class: "habit-group" }),
        list: buildElement("ul", { class: "habit-list", "data-group": key }),
      };
      this.sections.set(key, known);
    }
    known.list.setAttribute("aria-label", label);
    setChildren(known.section, header ? [header, known.list] : [known.list]);
    return known;
  }

  /** The button that has the focus, to be found again in the card that takes its card's place. */
  private focusedControl(): { restore(): void } | null {
    const control = document.activeElement as HTMLElement | null;
    const card = control && this.element.contains(control) ? control.closest<HTMLElement>("[data-habit]") : null;
    if (!control || !card) return null;
    const { date, action } = control.dataset;
    const place = [...card.querySelectorAll("button, input")].indexOf(control);
    const cards = () => [...this.element.querySelectorAll<HTMLElement>("[data-habit]")];
    const known = new Set(cards().map(({ dataset }) => dataset["habit"]));
    return {
      restore: () => {
        if (document.activeElement !== document.body && document.activeElement !== null) return;
        const now = cards();
        // A note of another program gets its id with the first check-in.
        const next =
          now.find(({ dataset }) => dataset["habit"] === card.dataset["habit"]) ??
          now.find(({ dataset }) => !known.has(dataset["habit"]));
        const selector = date ? `[data-date="${date}"]` : action ? `[data-action="${action}"]` : null;
        const same =
          (selector && next?.querySelector<HTMLElement>(selector)) || next?.querySelectorAll("button, input")[place];
        (same as HTMLElement | undefined)?.focus({ preventScroll: true });
      },
    };
  }
}

function isSame(a: readonly unknown[], b: readonly unknown[]): boolean {
  return a.length === b.length && a.every((part, index) => part === b[index]);
}

/** Moves only what stands elsewhere, so that the rest keeps its focus and its place. */
export function setChildren(parent: HTMLElement, children: readonly HTMLElement[]): void {
  const kept = new Set<Element>(children);
  for (const child of [...parent.children]) if (!kept.has(child)) child.remove();
  let at = parent.firstElementChild;
  for (const child of children) {
    if (at === child) at = child.nextElementSibling;
    else parent.insertBefore(child, at);
  }
}

/** The weeks of an expanded card. A long history is wider than the card. */
function historyOf(card: HTMLElement): HTMLElement | null {
  return card.querySelector<HTMLElement>(".habit-history");
}
