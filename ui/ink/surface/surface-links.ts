/*
 * Turns pointer events on the page's input element into actions on the links drawn there. Each
 * event is mapped from window pixels to sheet units and tested against the boxes of the link
 * decorations. A hit leads to a hover note, a followed link or a menu. A tap and the menu's open
 * entry both end in the same lookup by link id, which opens an address, reveals a bookmark or
 * sends an event for a note. Only the hovered id and the last press are kept between events;
 * sheet, layout and placement are asked for anew.
 */
import { copyTextToClipboard } from "../../kit/copy-text";
import type { MenuEntry } from "../../kit/menu";
import { requestHoverDismiss, requestHoverFloat } from "../../kit/note-open-button";
import type { InkLinkTarget, InkSheet } from "../../records/ink/types";
import type { InkEditController } from "../contracts/edit-controller";
import type { InkLinkDecoration } from "../contracts/links";
import type { InkSurfaceOptions } from "../contracts/surface";
import { inkLinkDecorations } from "../links/decorations";
import { openMenuAtPoint } from "../toolbar/menu-entries";
import { toView } from "./overlay";
import type { SurfaceView } from "./surface-view";

export interface SurfaceLinksPorts {
  readonly options: InkSurfaceOptions;
  readonly root: HTMLElement;
  readonly view: SurfaceView;
  controller(): InkEditController | null;
  getSheet(): InkSheet | null;
  isEditing(): boolean;
  notify(text: string): void;
}

/** A press that moved further than this many pixels was no tap. */
const TAP_REACH = 6;

/** Follows the links in handwriting, shows where they lead, and offers what can be done with them. */
export class SurfaceLinks {
  private readonly endings = new AbortController();
  private hovered: string | null = null;
  private pressed: { readonly id: string; readonly x: number; readonly y: number } | null = null;

  constructor(private readonly ports: SurfaceLinksPorts) {
    const { input } = ports.view;
    const { signal } = this.endings;
    input.addEventListener("pointermove", (event) => this.hover(event), { signal });
    input.addEventListener("pointerleave", () => this.setHovered(null), { signal });
    input.addEventListener("pointerdown", (event) => this.press(event), { signal });
    input.addEventListener("click", (event) => this.tap(event), { signal });
    input.addEventListener("contextmenu", (event) => this.showMenu(event), { signal });
  }

  destroy(): void {
    // Takes back the hover note, the class and the tooltip, which aborting the listeners would
    // leave behind.
    this.setHovered(null);
    this.endings.abort();
  }

  /**
   * An address is never missing, as its title is the address itself. An empty name still counts as
   * existing, because only null means gone.
   */
  isMissing({ target }: Pick<InkLinkDecoration, "target">): boolean {
    return this.titleOf(target) === null;
  }

  activate(linkId: string): void {
    const sheet = this.ports.getSheet();
    // Ids are looked up as own keys, so one such as "constructor" can't reach something inherited.
    const target = sheet?.links && Object.hasOwn(sheet.links, linkId) ? sheet.links[linkId]!.target : null;
    if (!sheet || !target) return;
    const { options, notify, view } = this.ports;
    if (target.kind === "url") {
      if (options.links?.openUrl) options.links.openUrl(target.url);
      else window.open(target.url, "_blank", "noopener");
      return;
    }
    if (target.kind === "bookmark") {
      // Answers at once; the view only remembers the id and checks the bookmark again when it next
      // draws.
      if (this.isMissing({ target })) notify("That bookmark no longer exists");
      else view.revealBookmark(target.id);
      return;
    }
    void this.openNote(target, sheet.id);
  }

  private async openNote(target: Extract<InkLinkTarget, { kind: "note" }>, sourceNoteId: string): Promise<void> {
    const { id: noteId, bookmarkId } = target;
    const { vault } = this.ports.options;
    // The index may only be about to meet it.
    if (this.isMissing({ target }) && !(await vault.ensureMetaById(noteId).catch(() => null))) {
      const title = await vault.titleOfDeleted(noteId).catch(() => null);
      this.ports.notify(title === null ? "That note no longer exists" : `“${title}” was deleted`);
      return;
    }
    // The id stands in for a title that is empty, or still null although the lookup has just found
    // the note.
    const detail = { noteId, target: this.titleOf(target) || noteId, sourceNoteId, bookmarkId };
    this.ports.root.dispatchEvent(new CustomEvent("wikilinkClick", { bubbles: true, detail }));
  }

  /** Null when what the link leads to no longer exists. */
  private titleOf(target: InkLinkTarget): string | null {
    if (target.kind === "url") return target.url;
    if (target.kind === "note") return this.ports.options.vault.getFile(target.id)?.title ?? null;
    const bookmarks = this.ports.getSheet()?.bookmarks;
    return bookmarks && Object.hasOwn(bookmarks, target.id) ? bookmarks[target.id]!.name : null;
  }

  /**
   * Undoes, in turn, the window offset, any scaling of the element by its ancestors, and the
   * page's placement. With left 50, a shown width of 600 for a layout width of 300, x -20 and
   * scale 0.5, clientX 250 becomes 200, then 100, then 240 in the sheet. Where boxes overlap, the
   * first decoration wins.
   */
  private linkAt({ clientX, clientY }: MouseEvent): InkLinkDecoration | null {
    const { view, getSheet } = this.ports;
    const sheet = getSheet();
    const layout = view.layouts.layoutOf(sheet);
    if (!sheet?.links || !layout) return null;
    const { left, top, width } = view.input.getBoundingClientRect();
    // Both fallbacks to 1 keep an element without width from causing a division by zero.
    const zoom = width / (view.input.offsetWidth || 1) || 1;
    const { scale, x, y } = view.placement();
    const at = { x: ((clientX - left) / zoom - x) / scale, y: ((clientY - top) / zoom - y) / scale };
    const holds = ({ box }: InkLinkDecoration["segments"][number]) =>
      at.x >= box.minX && at.x <= box.maxX && at.y >= box.minY && at.y <= box.maxY;
    return inkLinkDecorations(sheet, layout).find(({ segments }) => segments.some(holds)) ?? null;
  }

  /** In pixels of the window. */
  private placeOf({ segments }: InkLinkDecoration) {
    const { input, placement } = { input: this.ports.view.input, placement: this.ports.view.placement() };
    const { left, top, width } = input.getBoundingClientRect();
    const zoom = width / (input.offsetWidth || 1) || 1;
    // A link in several segments is anchored at its first, and the box ends at that segment's y
    // instead of its maxY. There must be at least one segment, which holds for whatever linkAt
    // returns.
    const { minX, minY, maxX, y } = segments[0]!;
    const box = toView({ minX, minY, maxX, maxY: y }, placement);
    const rect = new DOMRect(
      left + box.minX * zoom,
      top + box.minY * zoom,
      (box.maxX - box.minX) * zoom,
      (box.maxY - box.minY) * zoom,
    );
    return rect;
  }

  // The pointer outside editing

  private hover(event: PointerEvent): void {
    if (event.pointerType !== "mouse" || this.ports.isEditing()) {
      this.setHovered(null);
      return;
    }
    this.setHovered(this.linkAt(event));
  }

  private setHovered(link: InkLinkDecoration | null): void {
    const id = link?.id ?? null;
    // Moving within one link stops here, so its note isn't requested again with every pointer
    // event.
    if (id === this.hovered) return;
    const { view, getSheet } = this.ports;
    if (this.hovered !== null) requestHoverDismiss();
    this.hovered = id;
    view.input.classList.toggle("ink-input--link", link !== null);
    view.input.title = link?.target.kind === "url" ? link.target.url : "";
    if (link?.target.kind !== "note") return;
    const title = this.titleOf(link.target);
    if (title === null) return;
    const { id: noteId } = link.target;
    // The sheet is there, since linkAt finds no link without one.
    requestHoverFloat(title || noteId, this.placeOf(link), { noteId, sourceNoteId: getSheet()!.id });
  }

  private canTap(): boolean {
    return !this.ports.isEditing() && this.ports.options.openLinksOnTap !== false;
  }

  private press(event: PointerEvent): void {
    // Every press replaces the last one, so a press beside all links also forgets an earlier link.
    const link = this.canTap() && event.button === 0 ? this.linkAt(event) : null;
    this.pressed = link && { id: link.id, x: event.clientX, y: event.clientY };
  }

  /**
   * Follows the link that was pressed, not the one under the release. Moving by 4 and 4 pixels is
   * about 5.7 and still a tap; 5 and 4 is about 6.4 and isn't. Editing may have begun since the
   * press, hence the second check.
   */
  private tap(event: MouseEvent): void {
    const { pressed } = this;
    this.pressed = null;
    if (!pressed || !this.canTap()) return;
    if (Math.hypot(event.clientX - pressed.x, event.clientY - pressed.y) > TAP_REACH) return;
    event.preventDefault();
    event.stopPropagation();
    this.activate(pressed.id);
  }

  // The menu

  private showMenu(event: MouseEvent): void {
    const link = this.linkAt(event);
    if (!link) return;
    event.preventDefault();
    event.stopPropagation();
    const { left, bottom } = this.placeOf(link);
    // What changes a link works on the selected writing.
    const { strokeIds = [] } = this.ports.getSheet()?.links?.[link.id] ?? {};
    // Has to come before menuEntries, which asks the controller whether the link can be removed.
    if (this.ports.isEditing()) this.ports.controller()?.selectStrokes(strokeIds);
    openMenuAtPoint({ x: left, y: bottom }, this.menuEntries(link), {
      label: "Link",
      returnFocus: this.ports.view.input,
    });
  }

  private menuEntries({ id, target }: InkLinkDecoration): readonly MenuEntry[] {
    const title = this.titleOf(target);
    const entries: MenuEntry[] = [];
    if (title === null) {
      const label = target.kind === "bookmark" ? "Linked bookmark is missing" : "Linked note is missing";
      entries.push({ label, disabled: true, onSelect() {} });
    } else {
      // The link is looked up again by id when chosen, so one that is gone by then does nothing.
      entries.push({ label: openLabel(target, title), icon: "link", onSelect: () => this.activate(id) });
    }
    if (target.kind === "url") {
      entries.push({ label: "Copy address", icon: "copy", onSelect: () => void this.copy(target.url) });
    }
    // Outside editing this is null, which leaves only the entries for opening and copying.
    const controller = this.ports.isEditing() ? this.ports.controller() : null;
    if (controller?.available("remove-link")) {
      const change = title === null ? "Choose another note…" : target.kind === "url" ? "Edit link…" : "Change link…";
      if (this.ports.options.links)
        entries.push({ label: change, icon: "edit", onSelect: () => controller.run("link") });
      entries.push({ label: "Remove link", icon: "delete", onSelect: () => controller.run("remove-link") });
    }
    return entries;
  }

  /**
   * A failed copy ends in a message, as the menu entry doesn't wait for the promise.
   */
  private async copy(address: string): Promise<void> {
    try {
      await copyTextToClipboard(address);
      this.ports.notify("Address copied");
    } catch {
      this.ports.notify("Address could not be copied");
    }
  }
}

/**
 * An empty title is handled before the quoted forms, which would otherwise show empty quotation
 * marks. A bookmark named Plan gives Go to “Plan”.
 */
function openLabel(target: InkLinkTarget, title: string): string {
  if (target.kind === "url") return `Open ${target.url}`;
  if (title === "") return "Open link";
  if (target.kind === "bookmark") return `Go to “${title}”`;
  return target.bookmarkId ? `Open “${title}” (bookmark)` : `Open “${title}”`;
}
