import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import { requireVaultData } from "../../ui/vault/data-layer/workspace-scope";
import { PdfPage, type PdfVault } from "./pdf-page";

/** Shows a PDF of the vault, and what is marked in it. */
export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  return new PdfPage(container, ctx, openVault);
}

function openVault(): PdfVault {
  return requireVaultData();
}
