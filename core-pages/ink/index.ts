import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import { mountVaultPage } from "../../ui/shell/vault-page";
import { InkPage } from "./ink-page";
import "./ink.css";

/** The handwritten notes of the vault, and one of them to write on. */
export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  return mountVaultPage(container, "Ink", (data) => new InkPage(container, ctx, data));
}
