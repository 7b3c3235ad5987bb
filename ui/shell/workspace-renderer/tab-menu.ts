/*
 * Builds the context menu of one tab and opens it at a given point. Entries are pushed in the
 * order in which they appear; the tab, its group, the region and the favourites decide which are
 * left out or disabled. That state is read once, on opening, and a chosen entry then acts through
 * the workspace or the favourites on the ids captured here.
 */
import { PanelBottom } from "lucide";
import { type MenuEntry, openMenu } from "../../kit/menu";
import type { TabItem } from "../../records/workspace/item-identity";
import type { LayoutLeaf, LayoutTabGroup } from "../../records/workspace/layout";
import type { MaximizedRegionInfo } from "../../records/workspace/layout-operations";
import type { Favourites } from "./ports";
import type { Workspace } from "./workspace-contract";

export interface TabMenuSubject {
  readonly leaf: LayoutLeaf;
  /**
   * Has to be the group that holds `leaf`: the tabs to close are taken from its children, and
   * maximizing goes by its id.
   */
  readonly group: LayoutTabGroup;
  /** What the tab shows, if that is a single item. */
  readonly item: TabItem | null;
  /**
   * Only passed on to the dialog that adds a favourite.
   */
  readonly itemTitle: string;
  readonly region: MaximizedRegionInfo;
}

/** Opens the menu of a tab at a point of the window. */
export function openTabMenu(
  at: { readonly x: number; readonly y: number },
  { leaf, group, item, itemTitle, region }: TabMenuSubject,
  workspace: Workspace,
  favourites: Favourites | undefined,
): void {
  // A pinned tab closes only when it is meant itself.
  const loose = group.children.filter(({ pinned }) => !pinned).map(({ id }) => id);
  // With A pinned and B and C loose, the menu of B has `loose` [B, C] and `others` [C]; the menu
  // of A has [B, C] for both.
  const others = loose.filter((id) => id !== leaf.id);
  const entries: MenuEntry[] = [
    leaf.pinned
      ? { label: "Unpin Tab", icon: "unpin", onSelect: () => workspace.togglePin(leaf.id) }
      : { label: "Pin Tab", icon: "pin", onSelect: () => workspace.togglePin(leaf.id) },
  ];
  if (item && favourites?.isOffered) {
    entries.push(
      favourites.isFavourite(item.id)
        ? { label: "Remove from Favourites", icon: "favourite", onSelect: () => void favourites.remove(item.id) }
        : {
            label: "Add to Favourites",
            icon: "favourite",
            // `void` drops the result, so the menu doesn't wait for the dialog.
            onSelect: () => void favourites.addFavouriteWithDialog(item.id, itemTitle),
          },
    );
  }
  if (item) {
    entries.push({
      label: "Pop Out to Floating Pane",
      icon: "open-outside",
      onSelect: () => workspace.popOut(leaf.id),
    });
  }
  entries.push(
    "separator",
    { label: "Split Right", icon: "panel-right", onSelect: () => workspace.splitLeaf(leaf.id, "horizontal") },
    { label: "Split Down", icon: PanelBottom, onSelect: () => workspace.splitLeaf(leaf.id, "vertical") },
  );
  // The first test keeps "Restore Layout" on offer while a region is maximized, even if
  // `canMaximize` is false.
  if (region.regionGroupIds || region.canMaximize) {
    const restore = region.regionGroupIds !== null;
    entries.push({
      label: restore ? "Restore Layout" : "Maximize Pane",
      icon: restore ? "restore" : "maximize",
      onSelect: () => workspace.toggleMaximize(group.id),
    });
  }
  // "Close" names the leaf without a look at `pinned`, so it works on a pinned tab too. The other
  // two go by the lists above and are disabled when these are empty.
  entries.push(
    "separator",
    { label: "New Tab", icon: "add", onSelect: () => workspace.openInNewTab("notes") },
    "separator",
    { label: "Close", icon: "close", onSelect: () => workspace.closeTabs([leaf.id]) },
    { label: "Close Others", disabled: others.length === 0, onSelect: () => workspace.closeTabs(others) },
    { label: "Close All in Pane", disabled: loose.length === 0, onSelect: () => workspace.closeTabs(loose) },
  );
  const menu = openMenu({ anchor: at, label: `Tab ${leaf.label}`, entries });
  menu.element.classList.add("ws-context-menu");
}
