import { inSlices } from "../../../shared/slices";
import { buildElement, shownText } from "../../kit/build-element";
import { openModalFrame } from "../../kit/modal-shell";
import { type EntryRows, queryTerms, type TitledEntry, TitleEntries } from "../../search/title-entries";
import "./template-picker.css";

export interface TemplatePickerItem {
  readonly title: string;
  /** A second, smaller line. */
  readonly detail?: string;
  /** The folder of a note, which finds it where a slash is typed. */
  readonly subdir?: string;
  /** The type of the notes a template is for; shown where there is no detail. */
  readonly targetType?: string;
}

export interface TemplatePickerOptions {
  readonly heading?: string;
  readonly placeholder?: string;
  /** Finds items by their second line, too. */
  readonly searchesDetails?: boolean;
  /** What is looked for at first. */
  readonly query?: string;
  /** Aborting closes the dialog as a cancel does. */
  readonly signal?: AbortSignal;
}

/** Rows are drawn in portions, as far as one scrolls: a vault may have tens of thousands of notes. */
const PORTION = 100;

/**
 * Lets the user pick one of the items by typing a part of its title. They stand as they come until then, and as Quick Open
 * has them after that. Null when dismissed.
 */
export function showTemplatePickerDialog<T extends TemplatePickerItem>(
  items: readonly T[],
  options: TemplatePickerOptions = {},
): Promise<T | null> {
  const { heading = "Insert template", placeholder = "Filter templates…", searchesDetails, query, signal } = options;
  if (signal?.aborted) return Promise.resolve(null);
  return new Promise((resolve) => {
    const shell = openModalFrame({ testIdPrefix: "template-picker", onCancel: () => answer(null), onKey });
    const answer = (item: T | null) => {
      signal?.removeEventListener("abort", shell.cancel);
      shell.close();
      resolve(item);
    };
    const list = buildElement("div", {
      class: "template-picker-list",
      id: `${shell.titleId}-list`,
      role: "listbox",
      tabindex: "-1",
      "aria-labelledby": shell.titleId,
      onScroll: () => {
        if (list.scrollTop + 2 * list.clientHeight > list.scrollHeight) drawMore();
      },
    });
    const input = buildElement("input", {
      type: "text",
      class: "kit-input",
      value: query,
      placeholder,
      role: "combobox",
      "aria-label": placeholder,
      "aria-controls": list.id,
      "aria-expanded": "true",
      autocomplete: "off",
      spellcheck: "false",
      onInput: filter,
    });
    const entries = new TitleEntries<TitledEntry & { readonly item: T }>();
    for (const [at, item] of items.entries()) {
      const { title, subdir = "", detail } = item;
      entries.put(String(at), { title, subdir, item, ...(searchesDetails && detail && { keywords: detail }) });
    }
    void inSlices(entries.readyTexts());
    let shown: EntryRows<T> = items;
    let active = 0;
    shell.card.classList.add("template-picker");
    shell.titleEl.textContent = shownText(heading);
    shell.body.append(input, list);
    shell.footer.remove();
    signal?.addEventListener("abort", shell.cancel);
    if (query) filter();
    else draw();
    input.focus();

    function filter(): void {
      const terms = queryTerms(input.value);
      const found = entries.match(terms);
      shown = terms.length === 0 ? items : { length: found.length, at: (index) => found.at(index)?.item };
      active = 0;
      draw();
    }

    function draw(): void {
      list.replaceChildren();
      list.scrollTop = 0;
      drawMore();
      if (shown.length === 0) list.append(buildElement("p", { role: "status", text: "No matches" }));
      activate(active);
    }

    function drawMore(): void {
      const drawn = list.childElementCount;
      for (let at = drawn; at < Math.min(drawn + PORTION, shown.length); at += 1)
        list.append(createRow(shown.at(at)!, at));
    }

    function createRow(item: T, index: number): HTMLElement {
      const detail = item.detail || (item.targetType && `target-type: ${item.targetType}`);
      return buildElement(
        "button",
        {
          type: "button",
          class: "template-picker-row",
          role: "option",
          id: `${list.id}-${index}`,
          "aria-selected": "false",
          tabindex: "-1",
          // The press already chooses, and the input keeps the focus.
          onMousedown: (event) => {
            event.preventDefault();
            choose(item);
          },
          onClick: () => choose(item),
          onMousemove: () => activate(index),
        },
        buildElement("span", { text: item.title }),
        detail && buildElement("small", { text: detail }),
      );
    }

    function activate(index: number): void {
      list.querySelector('[aria-selected="true"]')?.setAttribute("aria-selected", "false");
      active = index;
      if (active >= list.childElementCount) drawMore();
      if (shown.length > 0) list.children[active]?.setAttribute("aria-selected", "true");
      input.setAttribute("aria-activedescendant", shown.length > 0 ? `${list.id}-${index}` : "");
    }

    function choose(item: T | undefined): void {
      if (item && !shell.isClosed()) answer(item);
    }

    function onKey(event: KeyboardEvent): boolean {
      if (event.target !== input || !["ArrowDown", "ArrowUp", "Enter"].includes(event.key)) return false;
      event.preventDefault();
      if (event.key === "Enter") choose(shown.at(active));
      else if (shown.length > 0) {
        activate(Math.max(0, Math.min(active + (event.key === "ArrowDown" ? 1 : -1), shown.length - 1)));
        list.children[active]?.scrollIntoView?.({ block: "nearest" });
      }
      return true;
    }
  });
}
