/*
 * Builds the Settings page in the container and forwards navigation to it.
 */
import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import { SettingsPage } from "./settings-page";
import { TAB_CONTENTS } from "./tabs";

export { formatFontSizeRem, parseFontSizeRem } from "./ranges";

export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  ctx.setTitle("Settings");
  const page = new SettingsPage(container, ctx, TAB_CONTENTS);
  const stopListening = ctx.onNavigate((params) => page.navigate(params));
  return {
    focus: () => page.focus(),
    // Stops listening first, so that no navigation reaches a page already taken down.
    destroy() {
      stopListening();
      page.destroy();
    },
  };
}
