/*
 * Puts the application menu into the page, from the button element to the open lists. The button
 * and the keys both end in one toggle, which fetches the sections from the host at each opening
 * and builds a root level from them. A section's row opens a child level beside it; choosing an
 * entry there closes everything and sends the entry's id to the host. The root level and the
 * element that had the focus before are shared by opening and closing, so a page has at most one
 * menu open.
 */
import type { BridgeTransport } from "../../shared/bridge/transport";
import { MENU_STYLES } from "./page-menu-styles";
import { type MenuEntry, type MenuSection, PLATFORM_CHANNELS } from "./platform-channels";

/** The button of the application menu. The interface may place one wherever it likes, with a look of its own in it. */
const MENU_ELEMENT = "quimbel-menu";

/**
 * Draws the application menu in the page. It opens by its button, by F10 and, where systems do so, by Alt.
 * Arrows move through it, letters jump to an entry, Enter chooses, Escape goes one level back.
 */
export function installMenu(transport: BridgeTransport): void {
  // Holds the root level; a submenu hangs from its parent level instead.
  let open: MenuLevel | null = null;
  let before: HTMLElement | SVGElement | null = null;

  // Removing the focused list drops the focus to the body. If it is found elsewhere, something
  // else has taken it and keeps it.
  const close = () => {
    if (!open) return;
    open.dispose();
    open = null;
    // The next keys, and Cut, Copy and Paste, mean the place in which the user was.
    if (document.activeElement === document.body) before?.focus({ preventScroll: true });
  };
  const toggle = async (anchor: DOMRect) => {
    if (open) return close();
    const sections = (await transport.invoke(PLATFORM_CHANNELS.menu)) as readonly MenuSection[];
    // Checked again because a second call may have opened the menu while this one waited for the
    // host.
    if (open || sections.length === 0) return;
    const active = document.activeElement;
    before = active instanceof HTMLElement || active instanceof SVGElement ? active : null;
    open = new MenuLevel(null, "Application menu", { x: anchor.left, y: anchor.bottom + 4 }, close);
    open.fill(
      sections.map(({ label, entries }) => ({
        label,
        submenu: entries,
        // Closing comes first, so that the focus is back in the user's field before a command such
        // as Copy reaches it.
        choose: (entry: MenuEntry) => {
          close();
          transport.invoke(PLATFORM_CHANNELS.runMenuItem, entry.id).catch(reportError);
        },
      })),
    );
  };

  // A name can be defined once per page, so a second installMenu would throw here.
  customElements.define(MENU_ELEMENT, createMenuButton(toggle));

  const toggleByKey = () => {
    const button = document.querySelector(MENU_ELEMENT)?.getBoundingClientRect();
    // A missing or hidden button has no width. The menu then opens from a point near the corner,
    // at x 8 and y 4 + 4 = 8.
    toggle(button?.width ? button : new DOMRect(8, 4, 0, 0)).catch(reportError);
  };
  let altAlone = false;
  const forget = () => {
    altAlone = false;
  };
  // Whoever answers a key may keep it from all others, but then Alt wasn't alone.
  addEventListener(
    "keydown",
    (event) => {
      // Another key pressed during Alt, or Alt held until it repeats, sets this to false, so Alt+F
      // doesn't open the menu on release.
      altAlone = event.key === "Alt" && !event.repeat && transport.platform !== "darwin";
    },
    { capture: true, passive: true },
  );
  // Listens in the bubbling phase, unlike the one above, so that the interface can claim F10 first
  // by preventing its default.
  addEventListener("keydown", (event) => {
    if (event.key !== "F10" || event.shiftKey || event.defaultPrevented) return;
    event.preventDefault();
    toggleByKey();
  });
  addEventListener("keyup", (event) => {
    if (!altAlone || event.key !== "Alt") return;
    altAlone = false;
    event.preventDefault();
    toggleByKey();
  });
  // Alt+Tab, Alt with a click and Alt with the wheel are no wish for the menu either.
  for (const type of ["blur", "pointerdown", "wheel"]) addEventListener(type, forget, { capture: true, passive: true });
}

function createMenuButton(toggle: (anchor: DOMRect) => Promise<void>): CustomElementConstructor {
  return class extends HTMLElement {
    connectedCallback(): void {
      // Runs again whenever the element is moved in the document, and a second attachShadow would
      // throw.
      if (this.shadowRoot) return;
      const root = this.attachShadow({ mode: "open", delegatesFocus: true });
      root.adoptedStyleSheets = [styles()];
      const button = document.createElement("button");
      button.type = "button";
      button.title = "Application menu";
      button.ariaLabel = "Application menu";
      button.ariaHasPopup = "menu";
      for (let line = 0; line < 3; line++) button.append(document.createElement("i"));
      // The button is the slot's fallback: content that the interface puts into the element
      // replaces it. The listeners therefore sit on the element itself and serve both looks.
      const look = document.createElement("slot");
      look.append(button);
      root.append(look);
      this.addEventListener("click", () => toggle(this.getBoundingClientRect()).catch(reportError));
      // A press leaves the caret where it is.
      this.addEventListener("mousedown", (event) => event.preventDefault());
    }
  };
}

/**
 * A section with its submenu, an entry to run, or null for a separator.
 */
type Row =
  | { readonly label: string; readonly submenu: readonly MenuEntry[]; readonly choose: (entry: MenuEntry) => void }
  | { readonly label: string; readonly keys?: string; readonly enabled: boolean; readonly run: () => void }
  | null;

/** One open list: the menu itself, or the entries of one of its sections beside it. */
class MenuLevel {
  private readonly host = document.createElement("div");
  private readonly list = document.createElement("div");
  /**
   * Separators are left out, so the arrow keys pass over them. The order is that of the display.
   */
  private readonly items: HTMLElement[] = [];
  private child: { readonly level: MenuLevel; readonly item: HTMLElement } | null = null;

  constructor(
    private readonly parent: MenuLevel | null,
    label: string,
    private readonly at: { readonly x: number; readonly y: number },
    private readonly closeAll: () => void,
  ) {
    const root = this.host.attachShadow({ mode: "open" });
    root.adoptedStyleSheets = [styles()];
    this.list.role = "menu";
    this.list.ariaLabel = label;
    this.list.tabIndex = -1;
    root.append(this.list);
    // In the top layer, above every dialog of the interface.
    this.host.popover = "manual";
    this.list.addEventListener("keydown", (event) => this.handleKey(event));
    // The root watches for presses on behalf of its submenu too.
    if (!parent) addEventListener("pointerdown", this.closeOutside, true);
    if (!parent) addEventListener("blur", closeAll);
  }

  /**
   * Call once, after construction. The host must be in the document before showPopover, and shown
   * before its size can be measured.
   */
  fill(rows: readonly Row[]): void {
    for (const row of rows) this.list.append(row ? this.buildItem(row) : buildSeparator());
    document.documentElement.append(this.host);
    this.host.showPopover();
    const { width, height } = this.host.getBoundingClientRect();
    // A submenu that would overflow on the right goes to the left of its parent. In a window 1000
    // wide, a list of 180 at x 880 would end at 1060; with the parent's left edge at 700 it moves
    // to 520.
    const left = this.parent && this.at.x + width > innerWidth ? this.parent.left - width : this.at.x;
    // Keeps 4 pixels from the edges. The outer max wins when the list is larger than the window,
    // so its start stays visible.
    this.host.style.left = `${Math.max(4, Math.min(left, innerWidth - width - 4))}px`;
    this.host.style.top = `${Math.max(4, Math.min(this.at.y, innerHeight - height - 4))}px`;
    (this.items[0] ?? this.list).focus();
  }

  dispose(): void {
    this.child?.level.dispose();
    removeEventListener("pointerdown", this.closeOutside, true);
    removeEventListener("blur", this.closeAll);
    this.host.remove();
  }

  private get left(): number {
    return this.host.getBoundingClientRect().left;
  }

  /**
   * A property and not a method, so that adding and removing the listener name the same bound
   * function.
   */
  private readonly closeOutside = (event: PointerEvent) => {
    const path = event.composedPath();
    // The button closes it by itself.
    if (path.some((element) => element instanceof HTMLElement && element.localName === MENU_ELEMENT)) return;
    // The submenu's host hangs from the document element, not from this host, and so needs a check
    // of its own.
    if (!path.includes(this.host) && !(this.child && path.includes(this.child.level.host))) this.closeAll();
  };

  private buildItem(row: NonNullable<Row>): HTMLElement {
    const item = document.createElement("div");
    item.role = "menuitem";
    item.tabIndex = -1;
    const label = document.createElement("span");
    label.textContent = row.label;
    const aside = document.createElement("small");
    item.append(label, aside);
    this.items.push(item);
    if ("submenu" in row) {
      aside.textContent = "›";
      aside.ariaHidden = "true";
      item.ariaHasPopup = "menu";
      const open = () => this.openChild(item, row.label, row.submenu, row.choose);
      item.addEventListener("click", open);
      onPointerMoved(item, open);
      return item;
    }
    aside.textContent = row.keys ?? "";
    item.ariaDisabled = String(!row.enabled);
    // A disabled entry can still take the focus, but choosing it does nothing.
    item.addEventListener("click", () => row.enabled && row.run());
    onPointerMoved(item, () => item.focus());
    return item;
  }

  private openChild(
    item: HTMLElement,
    label: string,
    entries: readonly MenuEntry[],
    choose: (entry: MenuEntry) => void,
  ): void {
    // Pointer moves within the same item arrive here again and again and must not rebuild its
    // submenu.
    if (this.child?.item === item) return;
    // Closing hands the focus to the old item; filling the new level below then moves it into the
    // new submenu.
    this.closeChild();
    const box = item.getBoundingClientRect();
    const level = new MenuLevel(this, label, { x: box.right, y: box.top - 5 }, this.closeAll);
    this.child = { level, item };
    item.ariaExpanded = "true";
    level.fill(
      entries.map((entry) =>
        entry.label === undefined
          ? null
          : { label: entry.label, keys: entry.keys, enabled: entry.enabled === true, run: () => choose(entry) },
      ),
    );
  }

  /**
   * Also called by the child level, for ArrowLeft and Escape, which is how the focus gets back to
   * the item that opened it.
   */
  private closeChild(): void {
    if (!this.child) return;
    this.child.level.dispose();
    this.child.item.ariaExpanded = null;
    this.child.item.focus();
    this.child = null;
  }

  private handleKey(event: KeyboardEvent): void {
    // Is -1 while the list itself has the focus.
    const at = this.items.findIndex((item) => item.matches(":focus"));
    const count = this.items.length;
    // Wraps at both ends: among five items, -1 becomes 4 and 5 becomes 0. An empty list gives no
    // valid index, and nothing happens.
    const focus = (index: number) => this.items[(index + count) % count]?.focus();
    if (event.key === "ArrowDown") focus(at + 1);
    else if (event.key === "ArrowUp") focus(at < 0 ? -1 : at - 1);
    else if (event.key === "Home") focus(0);
    else if (event.key === "End") focus(-1);
    else if (event.key === "Enter" || event.key === " ") this.items[at]?.click();
    else if (event.key === "ArrowRight" && this.items[at]?.ariaHasPopup) this.items[at].click();
    else if (event.key === "ArrowLeft" && this.parent) this.parent.closeChild();
    else if (event.key === "Escape" && this.parent) this.parent.closeChild();
    else if (event.key === "Escape" || event.key === "Tab" || event.key === "F10") this.closeAll();
    else if (event.key.length === 1 && !event.ctrlKey && !event.metaKey && !event.altKey) {
      const letter = event.key.toLocaleLowerCase();
      // The search starts after the focused entry and ends with it: at 1 of four, the order is 2,
      // 3, 0, 1. Repeating a letter thus steps through the entries that begin with it.
      const next = this.items.map((_, step) => (at + 1 + step) % count);
      focus(next.find((index) => this.items[index]?.textContent?.toLocaleLowerCase().startsWith(letter)) ?? at);
    } else return;
    // Keys not handled above have returned already and stay with the page. Without these two
    // calls, F10 would close the menu here and open it again at the window's listener.
    event.preventDefault();
    event.stopPropagation();
  }
}

/** A menu that opens under a resting pointer must not take that for a choice. */
function onPointerMoved(item: HTMLElement, act: () => void): void {
  item.addEventListener("pointermove", ({ movementX, movementY }) => {
    if (movementX !== 0 || movementY !== 0) act();
  });
}

function buildSeparator(): HTMLElement {
  const line = document.createElement("hr");
  line.role = "separator";
  return line;
}

/**
 * Made at first use, then shared by the button and the levels.
 */
let sheet: CSSStyleSheet | null = null;

/** A constructed sheet, since the page's policy refuses style elements that a script writes. */
function styles(): CSSStyleSheet {
  if (!sheet) {
    sheet = new CSSStyleSheet();
    sheet.replaceSync(MENU_STYLES);
  }
  return sheet;
}
