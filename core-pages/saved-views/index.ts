import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import { SavedViewPage } from "./saved-view-page";

/** One Saved View: its name and its live results. */
export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  const page = new SavedViewPage(container, ctx);
  return { focus: () => page.focus(), destroy: () => page.destroy() };
}
