/*
 * Sets the page's title and context on ctx first, then builds a HabitsPage from the data that
 * mountVaultPage hands to its callback.
 */
import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import { mountVaultPage } from "../../ui/shell/vault-page";
import { HabitsPage } from "./habits-page";
import "./habits.css";

export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  ctx.setTitle("Habits");
  ctx.setContext({ docId: null, docType: "habit", selectedText: "" });
  return mountVaultPage(container, "Habits", (data) => new HabitsPage(container, ctx, data));
}
