/*
 * Lets the person pick a shopping list or ask for a new one, and resolves when the dialog closes.
 * The pick is held in `chosen`, which `show` sets while it redraws the list. Without any lists a
 * short text takes their place, and the main button creates one.
 */
import { buildElement } from "../../../ui/kit/build-element";
import { openMealDialog } from "../../../ui/meals/dialogs/meal-dialog";
import { mealShortDate } from "../../../ui/meals/dialogs/meal-labels";
import { PickList } from "../../../ui/meals/dialogs/pick-list";
import type { ShoppingListEntry } from "../../../ui/vault/meals/contracts/shopping";

/** Asks for a shopping list: its id, or "new". Null when cancelled. */
export function showShoppingListPicker(lists: readonly ShoppingListEntry[]): Promise<string | null> {
  const dialog = openMealDialog<string>({ heading: "Add to shopping list", width: "480px" });
  // The first list is picked from the start, so "Add" works at once. Null only when there are no
  // lists.
  let chosen = lists[0]?.id ?? null;
  // `show` is declared below, but the callback runs only on a pick, when it already exists.
  const list = new PickList({ label: "Shopping list", onPick: (id) => show(id) });
  const show = (id: string | null) => {
    chosen = id;
    list.show(lists.map(describeList), chosen);
  };
  list.element.classList.add("mp-pick--short");
  const none = "No shopping lists yet — a new one will be created.";
  dialog.body.append(lists.length > 0 ? list.element : buildElement("p", { class: "mp-status", text: none }));
  dialog.button("Cancel", () => dialog.close(null));
  // Last month's list is no place for what is needed now.
  if (lists.length > 0) dialog.button("New list", () => dialog.close("new"));
  // With no lists `chosen` is null, and the answer is "new".
  const add = dialog.button(lists.length > 0 ? "Add" : "Create list", () => dialog.close(chosen ?? "new"), {
    primary: true,
  });
  show(chosen);
  add.focus();
  return dialog.closed;
}

function describeList({ id, title, from, to, openCount }: ShoppingListEntry) {
  // The dates need both ends. A count of 0 reads "all done", while a missing count says nothing.
  const about = [
    from && to && `${mealShortDate(from)} – ${mealShortDate(to)}`,
    openCount === 0 ? "all done" : openCount && `${openCount} to buy`,
  ];
  return { id, title, meta: about.filter(Boolean).join(" · ") };
}
