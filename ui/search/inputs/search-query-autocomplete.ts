/*
 * Attaches a suggestion list to a query input and keeps it in step with the word at the caret. An
 * input event runs refresh, which picks a source by the kind of word and passes the result to
 * show, at once or when a promise settles. A choice goes through apply, which rewrites the text
 * and fires another input event so that the next suggestions follow. The request counter, the
 * awaited promise and the active row are shared by these closures. No key listener is registered
 * here, so the host must route keydown events through handleKeyDown, and it must call destroy at
 * the end.
 */
import { buildElement } from "../../kit/build-element";
import { keepTyping } from "../../kit/keep-typing";
import { currentPropertyDefinitions } from "../../note/properties/services";
import type { TagCount } from "../../note/tags/records";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { FolderTreeNode } from "../../vault/index/listings";
import { listFolders, listReferenceCandidates, listTagCandidates } from "./candidates";
import { getSearchOperatorHints } from "./operator-hints";
import {
  folderWordAt,
  type QuerySuggestion,
  queryWordAt,
  referenceOf,
  suggestFolders,
  suggestKeysAndValues,
  suggestReferences,
  suggestTags,
} from "./query-suggestions";
import "./search-query-autocomplete.css";

/** A text input, or anything that behaves like one. */
export interface QueryInput {
  value: string;
  /**
   * Null counts as a caret at the end of the text.
   */
  readonly selectionStart: number | null;
  readonly parentElement: HTMLElement | null;
  setSelectionRange(start: number, end: number): void;
  focus(): void;
  setAttribute(name: string, value: string): void;
  removeAttribute(name: string): void;
  dispatchEvent(event: Event): boolean;
  addEventListener(type: string, listener: (event: Event) => void): void;
  removeEventListener(type: string, listener: (event: Event) => void): void;
}

/** The vault whose files a query may name, or null while none is open: a query can be written before that. */
export type QueryVault = () => VaultDataLayer | null;

export interface SearchQueryAutocompleteOptions {
  readonly input: QueryInput;
  /**
   * Called anew for each lookup, so a vault that is opened later is picked up without rebuilding
   * the list.
   */
  readonly vault: QueryVault;
  /** Where the list is placed; the input's parent unless given. */
  readonly anchor?: HTMLElement | null;
  /** The list stands beside its place, where the window has room: what is found under the input stays in sight. */
  readonly isBeside?: boolean;
  /**
   * A menu given here stays where the caller put it: it is neither appended to the anchor nor
   * removed by destroy, only hidden and emptied.
   */
  readonly menu?: HTMLElement;
  /**
   * Gets the whole query text, after the input event for the applied suggestion has been
   * dispatched.
   */
  onApplied?(value: string): void;
  getFolderTree?(): Promise<FolderTreeNode> | FolderTreeNode;
  getTagCandidates?(): Promise<readonly TagCount[]>;
}

export interface SearchQueryAutocomplete {
  readonly menu: HTMLElement;
  refresh(): void;
  hide(): void;
  /** Offer it every key of the input first. True when the key is dealt with. */
  handleKeyDown(event: KeyboardEvent): boolean;
  destroy(): void;
}

/**
 * Focus that comes back within this time cancels the hiding.
 */
const BLUR_DELAY_MS = 150;
/**
 * Counts across all instances, because aria-activedescendant points at rows by id and two lists on
 * one page must not share ids.
 */
let lastMenu = 0;

/** Offers what can follow in a query: keys, their values, tags, folders and files. */
export function createSearchQueryAutocomplete(options: SearchQueryAutocompleteOptions): SearchQueryAutocomplete {
  // The empty fallback lets a call without options reach the clear error below instead of failing
  // in the destructuring.
  const { input, vault, onApplied } = options ?? {};
  if (!input) throw new TypeError("Search query autocomplete needs an input");
  const anchor = options.anchor ?? input.parentElement;
  const menuId = `search-query-option-${++lastMenu}`;
  const menu = options.menu ?? buildElement("div");
  menu.classList.add("kit-raised", "search-query-autocomplete");
  menu.id ||= `${menuId}-list`;
  menu.setAttribute("role", "listbox");
  menu.setAttribute("aria-label", "Suggestions");
  menu.hidden = true;
  // The browser doesn't close a manual popover on an outside click or on Escape, so closing is
  // left to hide.
  menu.popover = "manual";
  anchor?.classList.add("search-query-autocomplete-anchor");
  if (!options.menu) anchor?.append(menu);
  input.setAttribute("role", "combobox");
  input.setAttribute("aria-expanded", "false");
  input.setAttribute("aria-autocomplete", "list");
  input.setAttribute("aria-controls", menu.id);

  let suggestions: readonly QuerySuggestion[] = [];
  let active = -1;
  /** Only the answer to the latest question is shown. */
  let request = 0;
  /** What is shown belongs to an earlier text until then. */
  let awaited: Promise<void> | null = null;
  let skipsNextRefresh = false;
  let blurTimer: ReturnType<typeof setTimeout> | undefined;

  // Without a vault this gives undefined, which listFolderPaths turns into an empty list.
  const getFolderTree = options.getFolderTree ?? (() => vault()?.listFolderTree());
  const getTagCandidates =
    options.getTagCandidates ??
    (async () => {
      const data = vault();
      return data ? listTagCandidates(data) : [];
    });
  const listFolderPaths = async () => {
    const tree = await getFolderTree();
    return tree ? listFolders(tree) : [];
  };

  // The order of the checks decides: a folder word comes before tags, tags before references, and
  // what none of them claims falls to keys and values. The counter goes up even when the refresh
  // is skipped, so answers still on their way are outdated in each case.
  const refresh = () => {
    const own = ++request;
    awaited = null;
    if (skipsNextRefresh) {
      skipsNextRefresh = false;
      return;
    }
    // Shows the list once it is found, unless a newer refresh or a hide has raised the counter
    // since. A failed lookup hides the list under the same condition, so an old failure can't
    // close a newer list.
    const showLater = (found: Promise<readonly QuerySuggestion[]>) => {
      const answer = found.then(
        (list) => own === request && show(list),
        () => own === request && hide(),
      );
      // The comparison keeps an older promise that settles late from clearing the one that is
      // awaited now.
      const settled = answer.then(() => {
        if (awaited === settled) awaited = null;
      });
      awaited = settled;
    };
    const { value } = input;
    const caret = input.selectionStart ?? value.length;
    const folder = folderWordAt(value, caret);
    if (folder) return showLater(listFolderPaths().then((folders) => suggestFolders(folder, folders)));
    const word = queryWordAt(value, caret);
    if (!word) return hide();
    const tags = suggestTags(word, getTagCandidates);
    if (tags) return showLater(tags);
    const reference = referenceOf(word, currentPropertyDefinitions());
    if (reference) {
      const { key, definition, partial } = reference;
      // The placeholder row is disabled, so it is neither preselected nor applied while the files
      // are being listed.
      const loading = { label: "Loading files…", description: "", insert: "", kind: "value", disabled: true } as const;
      show([{ ...loading, from: word.from, to: word.to, addTrailingSpace: false }]);
      const data = vault();
      const query = typeof definition.query === "string" ? definition.query : "";
      const found = data ? listReferenceCandidates(data, query) : Promise.resolve([]);
      return showLater(found.then((notes) => suggestReferences(word, key, partial, notes)));
    }
    show(suggestKeysAndValues(word, getSearchOperatorHints()));
  };

  // An empty list hides the menu, so an open menu has at least one suggestion.
  const show = (list: readonly QuerySuggestion[]) => {
    const [first] = list;
    if (!first) return hide();
    suggestions = list;
    // A single suggestion that only repeats the typed text isn't preselected. With "Task" between
    // from and to and "task" as the only insert, active stays -1 and Enter goes back to the host
    // instead of being used up here.
    const isTyped =
      list.length === 1 && input.value.slice(first.from, first.to).toLowerCase() === first.insert.toLowerCase();
    // Only a finished value is preselected. For a key, or a value that goes on, Enter stays free
    // until the user moves into the list.
    active = first.kind === "value" && !first.disabled && !first.goesOn && !isTyped ? 0 : -1;
    menu.hidden = false;
    // Older engines and tests have no top layer.
    if (menu.isConnected) menu.showPopover?.();
    input.setAttribute("aria-expanded", "true");
    draw();
    // Placed last, because placeAt measures the menu, which has no size while it is hidden and the
    // wrong one before its rows are drawn.
    if (anchor) placeAt(menu, anchor, options.isBeside);
  };

  const draw = () => {
    const rows = suggestions.map((suggestion, index) =>
      buildElement(
        "div",
        {
          id: `${menuId}-${index}`,
          class: `search-query-autocomplete__item search-autocomplete-item${index === active ? " active" : ""}`,
          role: "option",
          "aria-selected": String(index === active),
          "aria-disabled": suggestion.disabled ? "true" : undefined,
          onMousedown: (event) => {
            // The focus stays in the input.
            event.preventDefault();
            // The choice is made on pressing, not on release. A press on a disabled row does
            // nothing but keep the focus.
            if (!suggestion.disabled) apply(suggestion);
          },
        },
        buildElement("span", { class: "search-query-autocomplete__label", text: suggestion.label }),
        buildElement("span", {
          class: "search-query-autocomplete__hint search-autocomplete-hint",
          text: suggestion.description,
        }),
      ),
    );
    // The hint row goes behind the suggestions, so the index of a row still equals the index of
    // its suggestion. Without an active row the text names Tab alone, since Enter needs one.
    if (suggestions.some(({ disabled }) => !disabled)) {
      const text = active >= 0 ? "Enter or Tab to accept" : "Tab to accept";
      rows.push(buildElement("div", { class: "search-query-autocomplete__accept-hint", "aria-hidden": "true", text }));
    }
    menu.replaceChildren(...rows);
    const row = active >= 0 ? rows[active] : undefined;
    if (row) {
      input.setAttribute("aria-activedescendant", row.id);
      row.scrollIntoView?.({ block: "nearest" });
    } else input.removeAttribute("aria-activedescendant");
  };

  const hide = () => {
    // Outdates answers that are still on their way, which would otherwise open the list again.
    request += 1;
    suggestions = [];
    active = -1;
    if (!menu.hidden && menu.isConnected) menu.hidePopover?.();
    menu.hidden = true;
    menu.replaceChildren();
    input.setAttribute("aria-expanded", "false");
    input.removeAttribute("aria-activedescendant");
  };

  // Replaces the text between from and to and puts the caret behind it. For "ty" with the insert
  // "type" and a trailing space wanted, "ty" becomes "type " with the caret at 5, while "ty foo"
  // becomes "type foo", because the rest already starts with a space.
  const apply = ({ from, to, insert, addTrailingSpace, closeOnApply = false }: QuerySuggestion) => {
    const { value } = input;
    const rest = value.slice(to);
    const inserted = insert + (addTrailingSpace && !rest.startsWith(" ") ? " " : "");
    // Setting the value may speak of an input itself.
    skipsNextRefresh = false;
    hide();
    input.value = value.slice(0, from) + inserted + rest;
    input.setSelectionRange(from + inserted.length, from + inserted.length);
    // The query editor announces the assignment above as input, which runs refresh before the
    // caret is set. This second call drops what that refresh showed or asked for.
    hide();
    input.focus();
    // Set just for the event below, so that other listeners hear of the change while the list
    // stays closed. It is reset afterwards in case refresh wasn't there to use it up.
    skipsNextRefresh = closeOnApply;
    input.dispatchEvent(new Event("input", { bubbles: true }));
    skipsNextRefresh = false;
    onApplied?.(input.value);
  };

  // Wraps at both ends: with three rows, down from 2 gives (2 + 1 + 3) % 3 = 0, and up from 0
  // gives 2. With no active row, down starts at the first and up at the last. Disabled rows can
  // become active too, so handleKeyDown checks for that before it applies one.
  const move = (by: 1 | -1) => {
    const { length } = suggestions;
    active = active < 0 ? (by > 0 ? 0 : length - 1) : (active + by + length) % length;
    draw();
  };

  /** A key that chooses waits for what it is to choose from, and what is typed after it waits, too. */
  const chooseLater = (event: KeyboardEvent, ready: Promise<void>): void => {
    const handOverTyping = keepTyping();
    const { key, code } = event;
    // The key is repeated at the focused element once the answer is shown and awaited is cleared,
    // so it takes the ordinary way through handleKeyDown. The typing is handed over after that,
    // which keeps the order of the keys. Key and code are enough to copy, as only keys without
    // modifiers get here.
    void ready.then(() => {
      const again = new KeyboardEvent("keydown", { key, code, bubbles: true, cancelable: true });
      document.activeElement?.dispatchEvent(again);
      handOverTyping(true);
    });
    event.preventDefault();
    event.stopPropagation();
  };

  // True means that the event was stopped and its default prevented. False leaves it untouched for
  // the host, even where the list was hidden on the way.
  const handleKeyDown = (event: KeyboardEvent): boolean => {
    // During composition these keys belong to the input method.
    const isChoice = /^(Tab|Enter|ArrowDown|ArrowUp)$/.test(event.key) && !event.isComposing;
    if (awaited && isChoice && !event.shiftKey && !event.altKey && !event.metaKey && !event.ctrlKey) {
      chooseLater(event, awaited);
      return true;
    }
    if (menu.hidden || suggestions.length === 0 || event.isComposing) return false;
    const isPlain = !event.shiftKey && !event.altKey && !event.metaKey && !event.ctrlKey;
    const chosen = suggestions[active];
    const isUsable = chosen !== undefined && !chosen.disabled;
    switch (event.key) {
      case "ArrowDown":
      case "ArrowUp":
        move(event.key === "ArrowDown" ? 1 : -1);
        break;
      case "Enter":
      case "Tab": {
        // Shift+Tab keeps its use of moving the focus back.
        if (event.key === "Tab" && event.shiftKey) return false;
        // A plain Tab takes the first usable suggestion even when no row is active. Enter gets no
        // such fallback, so it can still submit the query.
        const first = event.key === "Tab" && isPlain ? suggestions.find(({ disabled }) => !disabled) : undefined;
        const accepted = isUsable ? chosen : first;
        if (!accepted) {
          // What is found shows below, where the list stands.
          hide();
          return false;
        }
        apply(accepted);
        break;
      }
      case "Escape":
        hide();
        break;
      default:
        return false;
    }
    event.preventDefault();
    event.stopPropagation();
    return true;
  };

  const hideSoon = () => {
    blurTimer = setTimeout(hide, BLUR_DELAY_MS);
  };
  const stay = () => clearTimeout(blurTimer);
  input.addEventListener("input", refresh);
  input.addEventListener("focus", stay);
  input.addEventListener("blur", hideSoon);
  return {
    menu,
    refresh,
    hide,
    handleKeyDown,
    destroy() {
      clearTimeout(blurTimer);
      // Also outdates pending answers, so none of them opens the list after this.
      hide();
      input.removeEventListener("input", refresh);
      input.removeEventListener("focus", stay);
      input.removeEventListener("blur", hideSoon);
      if (!options.menu) menu.remove();
    },
  };
}

/**
 * All three are pixels: the greatest height of the list, its distance from the anchor and the
 * distance kept from the window's edge.
 */
const MAX_HEIGHT = 320;
const GAP = 4;
const MARGIN = 8;

/** Beside the input where that is wanted and possible, else under it, or above it where there is more room. */
function placeAt(menu: HTMLElement, anchor: HTMLElement, isBeside = false): void {
  const { left, right, top, bottom } = anchor.getBoundingClientRect();
  // With the anchor's right edge at 600 and a menu 300 wide, 600 + 4 + 300 + 8 = 912 must fit into
  // the window's width.
  if (isBeside && right + GAP + menu.offsetWidth + MARGIN <= window.innerWidth) {
    menu.style.maxHeight = `${Math.min(MAX_HEIGHT, window.innerHeight - top - MARGIN)}px`;
    menu.style.top = `${top}px`;
    menu.style.left = `${right + GAP}px`;
    return;
  }
  const below = window.innerHeight - bottom - GAP - MARGIN;
  const above = top - GAP - MARGIN;
  // In a window 800 high with the anchor from 570 to 600, there are 188 pixels below and 558
  // above. A list of 150 goes below, one of 250 above.
  const isBelow = below >= Math.min(MAX_HEIGHT, menu.scrollHeight) || below >= above;
  menu.style.maxHeight = `${Math.min(MAX_HEIGHT, isBelow ? below : above)}px`;
  // Above the anchor the menu's height counts, so the maximum height has to be set before it is
  // read here.
  menu.style.top = isBelow ? `${bottom + GAP}px` : `${top - GAP - menu.offsetHeight}px`;
  // The left margin wins when the window is narrower than the menu.
  menu.style.left = `${Math.max(MARGIN, Math.min(left, window.innerWidth - menu.offsetWidth - MARGIN))}px`;
}
