import { messageOf } from "../../shared/error-message";
import { showToast } from "../../ui/kit/toast";
import { mealPlanningSlots } from "../../ui/records/meals/planning-settings";
import type { DateKey } from "../../ui/records/routines/date-keys";
import type { PageContext } from "../../ui/records/workspace/page-context";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { getSettings } from "../../ui/vault/settings/settings";

/** What the tabs of the page and the flows that start there have in common. */
export class PageServices {
  isDestroyed = false;

  constructor(
    readonly data: VaultDataLayer,
    readonly ctx: PageContext,
  ) {}

  /** Does something with the vault. When it fails the person is told, and the answer is null. */
  async attempt<T>(failure: string, work: () => T | Promise<T>): Promise<{ readonly value: T } | null> {
    try {
      return { value: await work() };
    } catch (error) {
      console.warn(`[meals] ${failure}`, error);
      showToast({ message: failure, detail: { label: "Why?", text: messageOf(error) } });
      return null;
    }
  }

  openNote(noteId: string): void {
    this.ctx.navigate("notes", { noteId });
  }

  /** Tells of something new, with a way to it. */
  announce(message: string, noteId?: string): void {
    showToast({ message, ...(noteId && { action: { label: "Open", onClick: () => this.openNote(noteId) } }) });
  }
}

/** Where the page's texts end and the person's settings begin. */
export function readPlannerSettings() {
  const { mealPlanning, general } = getSettings();
  return { slots: mealPlanningSlots(mealPlanning), weekStart: general.weekStart };
}

/** Shows the menu that a note has in the list of files, with further entries first. False when it has none. */
export function openNoteMenu(
  id: string,
  event: MouseEvent,
  items: readonly { readonly label: string; readonly onSelect: () => void }[] = [],
): boolean {
  // A press of a key on the button has no place of its own.
  const { left, bottom } = (event.target as Element).getBoundingClientRect();
  const isPointed = event.clientX !== 0 || event.clientY !== 0;
  const place = isPointed ? { x: event.clientX, y: event.clientY } : { x: left, y: bottom };
  const request = new CustomEvent("quimbel:file-contextmenu", {
    cancelable: true,
    detail: { kind: "meta", id, ...place, items },
  });
  return !window.dispatchEvent(request);
}

export type MealsTab = "plan" | "recipes" | "shopping";
export const MEALS_TABS: readonly { readonly id: MealsTab; readonly label: string }[] = [
  { id: "plan", label: "Plan" },
  { id: "recipes", label: "Recipes" },
  { id: "shopping", label: "Shopping" },
];

/** A part of the page. */
export interface TabView {
  readonly panel: HTMLElement;
  /** Stand in the page's header. */
  readonly actions: readonly HTMLElement[];
  /** Called when it is chosen, and when the vault has changed while it is shown. */
  refresh(): void;
  destroy(): void;
}

export interface TabPorts {
  readonly services: PageServices;
  /** The line under the page's title, as long as the tab is shown. */
  setSubtitle(text: string): void;
}

export type PlanDay = { readonly date: DateKey; readonly slot: string };
