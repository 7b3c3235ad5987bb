/*
 * Offers folders in a listbox below a text input while the focus stays in that input. A refresh
 * loads the folder tree, flattens and filters it, and draws one option for each match; keys and
 * pointer then move a highlight or choose. The list of paths, the active index and the drawn
 * options have to match one another, so they change together. Loading may take a while, and a
 * counter raised by every refresh and every hide discards answers that come too late.
 */
import { compareNames } from "../../../shared/name-order";
import { buildElement, uniqueElementId } from "../../kit/build-element";
import { makeRoomInDialog } from "../../kit/dialog-room";
import { createIcon } from "../../kit/icons";
import type { FolderTreeNode } from "../../vault/index/listings";
import { folderLabel, folderPathsOf, hasEvery, placeWords } from "./destinations";
import { RecentFolders } from "./recent-folders";
import "./folder-path-picker.css";

export interface FolderPathPickerOptions {
  readonly input: HTMLInputElement;
  getFolderTree(): FolderTreeNode | Promise<FolderTreeNode>;
  /** Holds the list; the input's parent unless given. */
  readonly anchor?: HTMLElement;
  /** A list element of the caller's own. */
  readonly menu?: HTMLElement;
  /**
   * Only an explicit false leaves the root out.
   */
  readonly includeRoot?: boolean;
  readonly onSelect?: (path: string) => void;
  /**
   * Counts as true when left out, and so does the next one.
   */
  readonly closeOnSelect?: boolean;
  readonly rememberOnSelect?: boolean;
  /** Enter takes the first folder at once. */
  readonly highlightFirst?: boolean;
  readonly recent?: Pick<RecentFolders, "list" | "remember">;
}

/** The folders of a list that a typed text means; without one, those that were chosen lately. */
function filterFolderPaths(paths: readonly string[], text: string, recent: readonly string[]): string[] {
  const words = placeWords(text);
  // Keeps the order of the recent list and drops folders that the tree no longer has.
  if (words.length === 0) return [...new Set(recent)].filter((path) => paths.includes(path));
  // Compares with the label, so the root can be found by its shown name. The shortest path comes
  // first: “2024” before “Projects/2024”.
  return paths
    .filter((path) => hasEvery(folderLabel(path), words))
    .sort((a, b) => a.length - b.length || compareNames(a, b));
}

/**
 * Suggests folders under a text input that its owner drives: `refresh` with the input's text when it changes,
 * `handleKeyDown` for each key, `hide` when the focus leaves.
 */
export class FolderPathPicker {
  readonly menu: HTMLElement;
  private readonly recent: Pick<RecentFolders, "list" | "remember">;
  /**
   * In the order of the drawn options, and empty while a status text is shown.
   */
  private paths: readonly string[] = [];
  /**
   * Index into the paths, or -1 when nothing is highlighted.
   */
  private active = -1;
  /** Only the newest request may show what it found. */
  private request = 0;

  constructor(private readonly options: FolderPathPickerOptions) {
    // The function is taken out here only to be checked. It is called on the options later, so
    // that it keeps its `this`.
    const { input, getFolderTree, anchor = input?.parentElement } = options;
    if (!input) throw new TypeError("Folder path picker needs an input");
    if (typeof getFolderTree !== "function") throw new TypeError("Folder path picker needs getFolderTree");
    this.recent = options.recent ?? new RecentFolders();
    this.menu = options.menu ?? buildElement("div");
    this.menu.classList.add("kit-dropdown", "folder-path-picker");
    this.menu.setAttribute("role", "listbox");
    this.menu.tabIndex = -1;
    this.menu.hidden = true;
    anchor?.classList.add("folder-path-picker-anchor");
    // A menu of the caller's own stays where it is, and `destroy` doesn't remove it either.
    if (!options.menu) anchor?.append(this.menu);
    input.setAttribute("aria-autocomplete", "list");
  }

  async refresh(text: string): Promise<void> {
    const request = ++this.request;
    // Also empties the paths, so Enter can't choose from the old list during the wait.
    this.say("Loading folders…");
    try {
      const all = folderPathsOf(await this.options.getFolderTree());
      // Another refresh or a hide may have happened during the await.
      if (request !== this.request) return;
      const paths = this.options.includeRoot === false ? all.filter((path) => path !== "") : all;
      this.show(filterFolderPaths(paths, text, this.recent.list()), text.trim() !== "");
    } catch {
      // The failure of an outdated request must not wipe out a newer list.
      if (request === this.request) this.say("Could not load folders");
    }
  }

  /** True when the key was meant for the list. */
  handleKeyDown(event: KeyboardEvent): boolean {
    // The order matters, since `takesKey` acts on the key as well as judging it. A hidden list
    // must not react.
    if (this.menu.hidden || !this.takesKey(event)) return false;
    event.preventDefault();
    // Keeps Escape from also reaching handlers further out, such as those of a dialog around the
    // input.
    event.stopPropagation();
    return true;
  }

  hide(): void {
    this.request++;
    // Clears the paths and the highlight, but shows the menu while doing so. Hiding it therefore
    // has to come last.
    this.say("");
    this.menu.replaceChildren();
    this.menu.hidden = true;
  }

  destroy(): void {
    this.hide();
    if (!this.options.menu) this.menu.remove();
  }

  private takesKey({ key, shiftKey }: KeyboardEvent): boolean {
    const { length } = this.paths;
    // Undefined at -1, so Enter without a highlight isn't taken and keeps its usual effect. With
    // three folders, down leads from -1 to 0 and from 2 back to 0, and up leads from -1 or 0 to 2.
    const chosen = this.paths[this.active];
    if (key === "Escape") this.hide();
    else if (key === "ArrowDown" && length > 0) this.activate((this.active + 1) % length);
    else if (key === "ArrowUp" && length > 0) this.activate(this.active <= 0 ? length - 1 : this.active - 1);
    else if ((key === "Enter" || (key === "Tab" && !shiftKey)) && chosen !== undefined) this.choose(chosen);
    else return false;
    return true;
  }

  private show(paths: readonly string[], searched: boolean): void {
    if (paths.length === 0) {
      this.say(searched ? "No matching folders" : "No recently selected folders");
      return;
    }
    this.paths = paths;
    this.menu.replaceChildren(
      ...paths.map((path, index) =>
        buildElement(
          "div",
          {
            id: uniqueElementId("folder-path-option"),
            class: "folder-path-picker__item",
            role: "option",
            "aria-selected": "false",
            // The pointer reports many moves over one item; only a change of item needs work.
            onPointermove: () => index !== this.active && this.activate(index),
            onMousedown: (event) => {
              // Keeps the focus in the input. Otherwise it would leave on the press, and an owner
              // that hides the list then would do so too early.
              event.preventDefault();
              this.choose(path);
            },
          },
          buildElement("span", { class: "folder-path-picker__icon", "aria-hidden": "true" }, createIcon("folder", 14)),
          buildElement("span", { class: "folder-path-picker__label", text: folderLabel(path) }),
        ),
      ),
    );
    if (this.options.highlightFirst) {
      const hint = { class: "folder-path-picker__accept-hint", "aria-hidden": "true", text: "Enter or Tab to choose" };
      // Without the class of an item the hint isn't counted by `activate`, so indexes still fit
      // the paths.
      this.menu.append(buildElement("div", hint));
      this.activate(0);
    } else this.activate(-1);
    makeRoomInDialog(this.options.input, this.menu);
  }

  private say(text: string): void {
    this.paths = [];
    this.menu.replaceChildren(buildElement("div", { class: "folder-path-picker__status", role: "status", text }));
    this.activate(-1);
  }

  private activate(index: number): void {
    // Opens the menu as well, whatever the index. The options must be drawn before, because they
    // are looked up in the menu.
    this.active = index;
    this.menu.hidden = false;
    const items = this.menu.querySelectorAll(".folder-path-picker__item");
    for (const [at, item] of items.entries()) {
      item.classList.toggle("active", at === index);
      item.setAttribute("aria-selected", String(at === index));
    }
    const item = items[index];
    // The focus never moves to an option, so this attribute is what tells assistive technology
    // which one is highlighted.
    if (item) this.options.input.setAttribute("aria-activedescendant", item.id);
    else this.options.input.removeAttribute("aria-activedescendant");
    item?.scrollIntoView({ block: "nearest" });
  }

  private choose(path: string): void {
    if (this.options.rememberOnSelect !== false) this.recent.remember(path);
    // Runs before the list is hidden. A refresh started in this callback is therefore discarded,
    // unless closeOnSelect is false.
    this.options.onSelect?.(path);
    if (this.options.closeOnSelect !== false) this.hide();
  }
}
