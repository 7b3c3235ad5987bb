import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import { mountVaultPage } from "../../ui/shell/vault-page";
import { DrawingPage } from "./drawing-page";
import "./drawing.css";

export { isDrawingCardNearViewport } from "./viewport";

/** The drawings of the vault, and one of them to draw on. */
export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  return mountVaultPage(container, "Drawing", (data) => new DrawingPage(container, ctx, data));
}
