/*
 * Sets the title and context and mounts MealsPage with the data handed to the callback, but only
 * for a personal workspace; any other kind gets an empty state.
 */
import { createEmptyState } from "../../ui/kit/controls";
import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import { mountAskedPage } from "../../ui/shell/vault-page";
import { MealsPage } from "./meals-page";

/** Meals by week, the recipes they are made by, and what is to be bought. */
export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  ctx.setTitle("Meals");
  ctx.setContext({ docId: null, docType: "meal", selectedText: "" });
  return mountAskedPage(container, ctx, "Meals", (data, wanted) => {
    if (data.workspacePolicy.kind === "personal") return new MealsPage(container, ctx, data, wanted);
    const text = "Recipes and meals are kept in a personal vault.";
    container.replaceChildren(createEmptyState({ icon: "meals", title: "Meals is personal-only", text }));
    // The caller still gets a whole page instance, whose methods have nothing to do.
    return { focus() {}, destroy() {}, receive() {} };
  });
}
