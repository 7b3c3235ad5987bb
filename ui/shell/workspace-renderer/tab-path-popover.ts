import { buildElement } from "../../kit/build-element";
import { createIcon } from "../../kit/icons";
import { openPopover, type PopoverHandle } from "../../kit/popover";

/** A pointer that only passes over the tabs opens nothing. */
const SHOW_AFTER_MS = 500;
/** Time to travel from the tab into the popover. */
const HIDE_AFTER_MS = 250;
const GAP = 6;

/** Shows where the file of a tab lies; each folder opens in the file browser. One serves all tabs. */
export class TabPathPopover {
  private popover: PopoverHandle | null = null;
  private tab: HTMLElement | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly revealFolder: (path: string) => void) {}

  showSoon(tab: HTMLElement, readPath: () => string | null): void {
    clearTimeout(this.timer);
    if (this.isShownFor(tab)) return;
    // The tab may show another file by then.
    this.timer = setTimeout(() => this.show(tab, readPath()), SHOW_AFTER_MS);
  }

  /** The tab shows another file, or its file has moved. */
  follow(tab: HTMLElement, path: string | null): void {
    if (this.isShownFor(tab)) this.show(tab, path);
  }

  show(tab: HTMLElement, path: string | null): void {
    this.hide();
    if (!path || !tab.isConnected) return;
    const { left, bottom } = tab.getBoundingClientRect();
    this.tab = tab;
    this.popover = openPopover(
      {
        anchor: { x: left, y: bottom + GAP },
        label: "File location",
        role: "navigation",
        class: "ws-tab-path-popover",
        passive: true,
        onKey: (event) => this.handleKey(event),
      },
      ...this.crumbsOf(path),
    );
    this.popover.element.addEventListener("pointerenter", () => clearTimeout(this.timer));
    this.popover.element.addEventListener("pointerleave", () => this.hideSoon());
  }

  hideSoon(): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.hide(), HIDE_AFTER_MS);
  }

  /** The focus left a tab; it may have gone into the popover. */
  leave(to: EventTarget | null): void {
    if (!(to instanceof Node) || !this.popover?.element.contains(to)) this.hide();
  }

  hide(): void {
    clearTimeout(this.timer);
    this.popover?.close();
    this.popover = null;
    this.tab = null;
  }

  /** Moves the focus into the popover, if this tab's is shown. */
  focusFirst(tab: HTMLElement): boolean {
    const first = this.isShownFor(tab) ? this.crumbs()[0] : undefined;
    first?.focus();
    return first !== undefined;
  }

  private isShownFor(tab: HTMLElement): boolean {
    return this.tab === tab && this.popover !== null && !this.popover.isClosed();
  }

  private crumbs(): HTMLElement[] {
    return [...(this.popover?.element.querySelectorAll<HTMLElement>(".ws-tab-path-crumb") ?? [])];
  }

  private crumbsOf(path: string): HTMLElement[] {
    const segments = path.split("/").filter(Boolean);
    const name = segments.pop() ?? "";
    const folders = segments.map((text, index) => ({ text, folder: segments.slice(0, index + 1).join("/") }));
    const crumb = (text: string, folder: string) => [
      buildElement("button", {
        type: "button",
        class: "ws-tab-path-crumb",
        text,
        "aria-label": `Show ${folder || "the vault root"} in the pinned file browser`,
        onClick: () => {
          this.hide();
          this.revealFolder(folder);
        },
      }),
      buildElement("span", { class: "ws-tab-path-separator" }, createIcon("chevron-right", 12)),
    ];
    return [
      ...crumb("Vault", ""),
      ...folders.flatMap(({ text, folder }) => crumb(text, folder)),
      buildElement("span", { class: "ws-tab-path-current", text: name }),
    ];
  }

  private handleKey(event: KeyboardEvent): boolean {
    const crumbs = this.crumbs();
    const at = crumbs.indexOf(document.activeElement as HTMLElement);
    if (event.key === "Escape") {
      const button = this.tab?.querySelector<HTMLElement>(".ws-tab-activate");
      if (at >= 0) queueMicrotask(() => button?.focus());
      return false; // The popover closes itself.
    }
    // Whoever types is done looking; Down goes in from the tab.
    if (at < 0 && event.key !== "ArrowDown") this.hide();
    const step = event.key === "ArrowRight" ? 1 : event.key === "ArrowLeft" ? -1 : 0;
    if (at < 0 || step === 0) return false;
    event.preventDefault();
    event.stopPropagation();
    crumbs[(at + step + crumbs.length) % crumbs.length]?.focus();
    return true;
  }
}
