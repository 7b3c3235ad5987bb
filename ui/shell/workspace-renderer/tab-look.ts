/*
 * Works out the caption, file path and icon of a tab from its leaf, the page list and the vault's
 * metadata. `tabLook` takes the icon from the first source that fits: a file path in the params,
 * then a template, then another known item, then the page itself. The icon comes as a function
 * beside a key, so a caller can compare keys and build nodes only after a change.
 */
import { LayoutTemplate } from "lucide";
import { shownText } from "../../kit/build-element";
import { createIcon, pluginIcon } from "../../kit/icons";
import { itemTypePresentation } from "../../note/types/presentation";
import { corePageOf, isPluginPage, type PageEntry, type PageId } from "../../records/workspace/core-pages";
import { shownPath, tabItemOf } from "../../records/workspace/item-identity";
import type { LayoutLeaf } from "../../records/workspace/layout";
import { isTemplate } from "../../vault/index/templates";
import type { ItemRecord, WorkspaceVault } from "./ports";

/** How a tab looks. Two looks with the same `iconKey` have the same icon. */
export interface TabLook {
  readonly text: string;
  /** The vault path of the file that the pane shows. */
  readonly path: string | null;
  readonly iconKey: string;
  createIcon(): Node;
}

const ICON_SIZE = 14;

export function tabLook(
  leaf: Pick<LayoutLeaf, "pageId" | "params" | "label">,
  pages: readonly PageEntry[],
  vault: WorkspaceVault | undefined,
): TabLook {
  const { pageId, params } = leaf;
  // An empty label or title counts as missing, so the page id is the last resort.
  const text = shownText(leaf.label || pages.find(({ id }) => id === pageId)?.title || pageId);
  const item = tabItemOf(pageId, params);
  const meta = item ? findItem(vault, item.id) : null;
  const file = shownPath(pageId, params);
  const path = file ?? pathOf(meta);
  if (file) return { text, path, ...typeIcon({ path: file }) };
  // Has to come before the general case below, or a template would get the icon of its item type.
  if (meta && isTemplate(meta)) {
    return { text, path, iconKey: "template", createIcon: () => createIcon(LayoutTemplate, ICON_SIZE) };
  }
  if (meta) return { text, path, ...typeIcon(meta) };
  return { text, path, ...pageIcon(pageId, pages) };
}

export function findItem(vault: WorkspaceVault | undefined, id: string): ItemRecord | null {
  try {
    return vault?.getMetaById?.(id) ?? null;
  } catch {
    return null; // Between two vaults nothing can be looked up.
  }
}

function pathOf(meta: ItemRecord | null): string | null {
  // An empty `subdir` drops out: "a/b" and "c.md" give "a/b/c.md", while "" and "c.md" give "c.md"
  // without a leading slash.
  return meta?.filename ? [meta.subdir, meta.filename].filter(Boolean).join("/") : null;
}

function typeIcon(item: Parameters<typeof itemTypePresentation>[0]): Pick<TabLook, "iconKey" | "createIcon"> {
  const markup = itemTypePresentation(item, ICON_SIZE).icon;
  // A fragment is emptied when it is inserted, so each call parses the markup anew.
  return { iconKey: markup, createIcon: () => document.createRange().createContextualFragment(markup) };
}

function pageIcon(pageId: PageId, pages: readonly PageEntry[]): Pick<TabLook, "iconKey" | "createIcon"> {
  const page = pages.find(({ id }) => id === pageId);
  const icon = page && isPluginPage(page) ? pluginIcon(page.icon) : (corePageOf(pageId)?.icon ?? "file");
  // The "?" marks a page that isn't in the list yet. Once it is listed, "page:x?" becomes
  // "page:x", and the changed key gets the icon redrawn.
  return { iconKey: `page:${pageId}${page ? "" : "?"}`, createIcon: () => createIcon(icon, ICON_SIZE) };
}
