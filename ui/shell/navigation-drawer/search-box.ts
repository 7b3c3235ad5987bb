/*
 * Builds the search field, its toggle button and its status line, and passes what is typed on
 * through the ports; the searching itself happens behind them. Text reaches the ports by typing,
 * by find or by clearing, and the outcome comes back through drawStatus. Whether the search is
 * open is kept nowhere but in the hidden flag of the box, which the button, close and show all go
 * by.
 */
import { buildElement } from "../../kit/build-element";
import { createIconButton } from "../../kit/controls";
import { createSearchQueryAutocomplete, type QueryVault } from "../../search/inputs/search-query-autocomplete";
import type { SearchStatus } from "./panel-search";

export interface SearchBoxPorts {
  readonly vault: QueryVault;
  setText(text: string): void;
  /** Gives the focus to what was found. */
  focusResults(): void;
  /** Shows every match on a page; absent in a build without one. */
  openSearchPage?(text: string): void;
}

/** The search field of the panel, with the button that shows it and a line on how the search goes. */
export class SearchBox {
  readonly button = createIconButton({
    label: "Search files and folders",
    icon: "search",
    onClick: () => (this.box.hidden ? this.open() : this.close()),
    attributes: { id: "file-panel-search-toggle", "aria-expanded": "false", "aria-controls": "file-panel-search" },
  });
  private readonly input = buildElement("input", {
    type: "text",
    id: "file-panel-search-input",
    class: "kit-input",
    placeholder: "Search names, or type:task #tag…",
    "aria-label": "Search files and folders",
    autocomplete: "off",
    spellcheck: "false",
    onInput: () => this.ports.setText(this.input.value),
    onKeydown: (event) => this.keyPressed(event),
  });
  private readonly box = buildElement(
    "div",
    { id: "file-panel-search", role: "search", hidden: true },
    this.input,
    createIconButton({
      label: "Clear search",
      icon: "close",
      onClick: () => {
        this.clear();
        this.input.focus();
      },
      attributes: { id: "file-panel-search-clear" },
    }),
  );
  private readonly status = buildElement("div", { id: "file-panel-search-status", role: "status", hidden: true });
  /**
   * Takes the input and the box as they are built, so this field has to stay below those two.
   */
  private readonly suggestions = createSearchQueryAutocomplete({
    input: this.input,
    vault: () => this.ports.vault(),
    anchor: this.box,
    isBeside: true,
  });
  /** The field and, under it, the line. */
  readonly elements: readonly HTMLElement[] = [this.box, this.status];

  constructor(private readonly ports: SearchBoxPorts) {}

  get text(): string {
    return this.input.value.trim();
  }

  /** Searches as if the text had been typed. */
  find(text: string): void {
    this.open();
    // Setting the value from code fires no input event, so the port has to be told separately.
    this.input.value = text;
    this.ports.setText(text);
  }

  close(): void {
    // Without this, closing a box that is already hidden would still send an empty text to the
    // ports.
    if (this.box.hidden) return;
    this.show(false);
    this.clear();
  }

  /**
   * Rebuilds the line from scratch at each call; null hides and empties it. The button appears
   * only if the status allows it and the port exists.
   */
  drawStatus(status: SearchStatus | null): void {
    const { openSearchPage } = this.ports;
    this.status.hidden = !status;
    this.status.classList.toggle("file-panel-search-status-error", status?.isError ?? false);
    this.status.replaceChildren();
    if (status) this.status.append(buildElement("span", { class: "file-panel-search-status-text", text: status.text }));
    if (!status?.canOpenSearch || !openSearchPage) return;
    this.status.append(
      buildElement("button", {
        type: "button",
        class: "file-panel-search-open",
        text: "Open in Search",
        title: "See every match in the Search view, which also pages the results",
        // Reads the field at the press, not when the line was drawn, so later typing counts. It
        // passes the trimmed text, whereas setText gets it as typed.
        onClick: () => openSearchPage(this.text),
      }),
    );
  }

  private open(): void {
    this.show(true);
    this.input.focus();
  }

  private show(shown: boolean): void {
    this.box.hidden = !shown;
    this.button.setAttribute("aria-expanded", String(shown));
  }

  private clear(): void {
    this.suggestions.hide();
    this.input.value = "";
    this.ports.setText("");
  }

  private keyPressed(event: KeyboardEvent): void {
    // The suggestions get each key first, so an Escape or ArrowDown they handle neither closes the
    // search nor moves the focus to the results.
    if (this.suggestions.handleKeyDown(event)) return;
    // Keys that belong to an input method's composition or to a shortcut are left alone.
    if (event.isComposing || event.ctrlKey || event.metaKey || event.altKey) return;
    if (event.key === "Escape") {
      this.close();
      // The field that had the focus is now hidden, so the focus goes to the button that opens it
      // again.
      this.button.focus();
    } else if (event.key === "ArrowDown") this.ports.focusResults();
    else return;
    // Only Escape and ArrowDown get this far; other keys have returned and keep their usual
    // effect.
    event.preventDefault();
    event.stopPropagation();
  }
}
