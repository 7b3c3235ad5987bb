/*
 * Builds the routines page in the given container and passes later navigation on to that same page
 * object. Destroying ends the navigation listener first, so no request reaches a destroyed page.
 */
import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import { RoutinesPage } from "./routines-page";
import "./import-routines.css";

/** Tables that come again and again, and become notes. */
export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  if (!ctx.settingsSection) ctx.setTitle("Import Routines");
  const page = new RoutinesPage(container, ctx);
  const stopListening = ctx.onNavigate((params) => page.navigate(params));
  return {
    focus: () => page.focus(),
    destroy() {
      stopListening();
      page.destroy();
    },
  };
}
