/*
 * Draws the recently opened items in a side panel, under headings by calendar day, and opens an
 * item or shows its menu. Opening the panel draws the list, and while it is open, changes to the
 * recent items, the vault, the day or the note types draw it anew. Each drawing loads the items
 * again and looks up those not known by path in the vault data, so their names follow the vault.
 * Opening goes through `shellActions`, where an action that isn't set does nothing.
 */
import { calendarDayNumber } from "../../../shared/day-keys";
import { joinPath } from "../../../shared/fs/paths";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { whenDayChanges } from "../../kit/day-change";
import { iconFromMarkup } from "../../kit/icons";
import { type MenuEntry, openMenu } from "../../kit/menu";
import { itemTypePresentation } from "../../note/types/presentation";
import { onNoteTypesChange } from "../../note/types/shared-registry";
import { corePageOf } from "../../records/workspace/core-pages";
import type { RecentItem } from "../../records/workspace/recent-items";
import { shellActions } from "../../records/workspace/shell-actions";
import { hasPage, workspaceState } from "../../records/workspace/workspace-state";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { Favourites } from "../workspace-renderer/ports";
import type { RecentItems } from "../workspace-renderer/recent-items";
import { whenVaultOpens } from "../workspace-vault";
import { SidePanel } from "./side-panel";
import "./recent-panel.css";

const MINUTE_MS = 60_000;

/** What was opened lately, newest first. */
export class RecentPanel {
  readonly panel: SidePanel;
  private data: VaultDataLayer | null = null;

  constructor(
    private readonly recent: RecentItems,
    private readonly favourites: Favourites,
    onToggled: () => void,
  ) {
    this.panel = new SidePanel({
      id: "recent-panel",
      title: "Recent",
      pinLabel: "Pin Recent panel",
      unpinLabel: "Unpin Recent panel",
      // The microtask runs after the current call has finished, so `this.panel` is set even if
      // `SidePanel` calls this while it is being constructed.
      onOpen: () => queueMicrotask(() => this.render()),
      onToggled,
    });
    this.panel.list.id = "recent-list";
    const renderIfOpen = () => {
      if (this.panel.isOpen) this.render();
    };
    recent.subscribeRecentItems(renderIfOpen);
    whenVaultOpens((data) => {
      // Set before the redraw, because `createRow` looks items up in it.
      this.data = data;
      renderIfOpen();
      return undefined;
    });
    whenDayChanges(renderIfOpen);
    onNoteTypesChange(renderIfOpen);
  }

  private render(): void {
    const { list } = this.panel;
    if (!workspaceState.vaultReady) {
      const text = "Connect a vault to see recent files";
      list.replaceChildren(buildElement("p", { class: "side-panel-empty recent-empty", role: "status", text }));
      return;
    }
    const now = new Date();
    const rows: HTMLElement[] = [];
    let heading = "";
    for (const item of this.recent.loadRecentItems()) {
      // Made before the heading, so a day whose items are all left out gets no heading of its own.
      const row = this.createRow(item, now);
      if (!row) continue;
      const day = recentDayHeading(item.openedAt, now);
      // Compares with the row before only, so it relies on the items coming in order of time. Two
      // rows of today and one of yesterday give two headings; if the days alternated, headings
      // would repeat.
      if (day !== heading)
        rows.push(buildElement("h3", { class: "side-panel-heading recent-section-heading", text: day }));
      heading = day;
      rows.push(row);
    }
    list.replaceChildren(...(rows.length > 0 ? rows : [createEmptyState()]));
  }

  /** Null for what is gone, or what this build has no page for. */
  private createRow(item: RecentItem, now: Date): HTMLElement | null {
    const { pageId, params } = item;
    if (!hasPage(pageId)) return null;
    const isFile = corePageOf(pageId)?.item?.kind === "path";
    // The first value in `params` serves as the id, here and in `open`, so the order of the
    // parameters matters.
    const id = Object.values(params)[0];
    // The list remembers what an item was called then.
    const meta = isFile ? undefined : this.data?.getFile(String(id));
    // Items known by path are kept without a record. The others are left out when the vault data
    // doesn't have them, or while there is no data yet.
    if (!isFile && !meta) return null;
    const path = joinPath(meta?.subdir ?? item.subdir, meta?.filename ?? item.filename);
    // An empty title is passed over as well as a missing one, down to the path. The path above
    // falls back only when there is no record, so an empty `subdir` in the record is kept.
    const title = meta?.title || item.title || path || "Untitled";
    const look = itemTypePresentation(meta ?? { filename: item.filename }, 16);
    const icon = buildElement("span", {
      class: "recent-item-icon",
      "aria-hidden": "true",
      "data-icon": look.type,
    });
    icon.append(iconFromMarkup(look.icon));
    return buildElement(
      "button",
      {
        type: "button",
        class: "recent-item",
        title: path,
        onClick: () => this.open(item),
        onContextmenu: (event) => this.openMenu(event, item, title),
      },
      icon,
      buildElement(
        "span",
        { class: "recent-item-text" },
        buildElement("span", { class: "recent-item-title", text: title }),
        buildElement("span", { class: "recent-item-path", text: path }),
      ),
      buildElement(
        "span",
        { class: "recent-item-meta" },
        buildElement("span", { class: "recent-item-type", text: look.label }),
        relativeOpenTime(item.openedAt, now.getTime()),
      ),
    );
  }

  private open({ pageId, params }: RecentItem): void {
    // The row was drawn earlier, so whether the vault is ready is checked again at the click.
    if (!workspaceState.vaultReady) return;
    this.panel.closeTemporary();
    const id = String(Object.values(params)[0]);
    // These four pages have actions of their own that take just the id; other pages get the page
    // id with all parameters.
    if (pageId === "notes") shellActions.navigateToNote?.(id);
    else if (pageId === "canvases") shellActions.navigateToCanvas?.(id);
    else if (pageId === "drawing") shellActions.navigateToDrawing?.(id);
    else if (pageId === "pdf") shellActions.navigateToPdf?.(id);
    else shellActions.shellNavigate?.(pageId, params);
  }

  private openMenu(event: MouseEvent, item: RecentItem, title: string): void {
    event.preventDefault();
    event.stopPropagation();
    const { pageId, params, key } = item;
    const noteId = params["noteId"];
    const entries: MenuEntry[] = [
      { label: "Open", icon: "file", onSelect: () => this.open(item) },
      "separator",
      { label: "Open in new tab", icon: "new-tab", onSelect: () => shellActions.openInNewTab?.(pageId, params) },
    ];
    // Offered only for items with a `noteId` parameter, and not for notes that are favourites
    // already.
    if (typeof noteId === "string" && this.favourites.isOffered && !this.favourites.isFavourite(noteId)) {
      const add = () => void this.favourites.addFavouriteWithDialog(noteId, title);
      entries.push({ label: "Add to favourites", icon: "favourite", onSelect: add });
    }
    // Nothing is redrawn here; that is left to the subscription made in the constructor.
    const remove = () => this.recent.removeRecentItem(key);
    entries.push({ label: "Remove from Recent", icon: "close", danger: true, onSelect: remove });
    openMenu({ anchor: { x: event.clientX, y: event.clientY }, label: title, entries });
  }
}

function createEmptyState(): HTMLElement {
  const create = createButton({ label: "New note", small: true, onClick: () => shellActions.newNoteFromShell?.() });
  create.classList.add("recent-empty-action");
  return buildElement(
    "div",
    { class: "side-panel-empty recent-empty", role: "group", "aria-label": "No recent files" },
    "Files you open will appear here.",
    create,
  );
}

/** Days are those of the calendar, whatever the clocks did in between. */
export function recentDayHeading(time: number, now: Date): "Today" | "Yesterday" | "Earlier" {
  // Subtracts day numbers instead of elapsed time: 23:59 seen at 00:01 gives 1, so "Yesterday"
  // after two minutes. A time ahead of now gives a negative number and counts as today.
  const days = calendarDayNumber(now) - calendarDayNumber(new Date(time));
  return days <= 0 ? "Today" : days === 1 ? "Yesterday" : "Earlier";
}

export function relativeOpenTime(time: number, now: number): string {
  // A time ahead of now counts as 0 minutes. Each unit is floored from the one before, so 119
  // minutes are "1h ago" and 47 hours "1d ago".
  const minutes = Math.floor(Math.max(0, now - time) / MINUTE_MS);
  if (minutes < 1) return "Just now";
  if (minutes < 60) return `${minutes}m ago`;
  const hours = Math.floor(minutes / 60);
  if (hours < 24) return `${hours}h ago`;
  const days = Math.floor(hours / 24);
  if (days < 7) return `${days}d ago`;
  // From seven full days on, the month and day are shown in the format of the runtime's locale,
  // without a year.
  return new Date(time).toLocaleDateString(undefined, { month: "short", day: "numeric" });
}
