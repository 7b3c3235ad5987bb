import { createEmptyState } from "../../ui/shell/kit/controls";
import { mountVaultPage } from "../../ui/shell/vault-page";
import type { PageParams } from "../../ui/shell/workspace-renderer/records/layout";
import type { PageContext, PageInstance } from "../../ui/shell/workspace-renderer/records/page-context";
import { MealsPage } from "./meals-page";

/** Meals by week, the recipes they are made by, and what is to be bought. */
export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  let page: MealsPage | null = null;
  let wanted: PageParams = ctx.initialParams ?? {};
  ctx.setTitle("Meals");
  ctx.setContext({ docId: null, docType: "meal", selectedText: "" });
  const mounted = mountVaultPage(container, "Meals", (data) => {
    if (data.workspacePolicy.kind !== "personal") {
      const text = "Recipes and meals are kept in a personal vault.";
      container.replaceChildren(createEmptyState({ icon: "meals", title: "Meals is personal-only", text }));
      return { focus() {}, destroy() {} };
    }
    const opened = new MealsPage(container, ctx, data, wanted);
    page = opened;
    wanted = {};
    return {
      focus: () => opened.focus(),
      destroy() {
        opened.destroy();
        if (page === opened) page = null;
      },
    };
  });
  const stopNavigating = ctx.onNavigate((params) => {
    if (page) page.receive(params);
    else wanted = params;
  });
  return {
    ...mounted,
    destroy() {
      stopNavigating();
      mounted.destroy();
    },
  };
}
