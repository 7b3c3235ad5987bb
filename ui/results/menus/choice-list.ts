/*
 * Builds a list of buttons in groups, with a search field above it once there are enough of them.
 * Typing draws the list anew from the options, and the keys work on whatever buttons are drawn at
 * that moment. The element keeps no selection of its own: the focus says where one is, and a click
 * reports the item.
 */
import { buildElement } from "../../kit/build-element";
import { foldText } from "../../search/fold-text";

/**
 * The key is searched as well as the label, so typing either finds the choice.
 */
interface Choice {
  readonly key: string;
  readonly label: string;
}

export interface ChoiceListOptions<Item extends Choice> {
  readonly label: string;
  readonly searchLabel: string;
  readonly groups: readonly { readonly heading?: string | undefined; readonly items: readonly Item[] }[];
  readonly onChoose: (item: Item) => void;
}

/** From this many choices on, typing is faster than looking. */
const SEARCHED_FROM = 9;

/** Things to choose one from: found by typing, with the arrows, or by a press. */
export function createChoiceList<Item extends Choice>(
  options: ChoiceListOptions<Item>,
): { readonly element: HTMLElement; focus(): void } {
  // Counted once over all groups, before filtering: 5 and 4 choices show the field, 8 hide it. It
  // therefore stays while typing shortens the list.
  const count = options.groups.reduce((total, { items }) => total + items.length, 0);
  const list = buildElement("div", {
    class: "quimbel-search-choices",
    role: "listbox",
    tabindex: "-1",
    "aria-label": options.label,
  });
  const search = buildElement("input", {
    type: "search",
    class: "kit-input quimbel-search-dropdown-input",
    placeholder: options.searchLabel,
    "aria-label": options.searchLabel,
    autocomplete: "off",
    spellcheck: "false",
    hidden: count < SEARCHED_FROM,
    onInput: draw,
  });
  // Listens on the wrapper, so keys from the field and from the buttons both arrive here.
  const element = buildElement("div", { class: "quimbel-search-choice-list", onKeydown: takeKey }, search, list);
  draw();

  function draw(): void {
    const sought = foldText(search.value.trim());
    const groups = options.groups.map(({ heading, items }) => ({
      heading,
      items: items.filter(({ key, label }) => foldText(label).includes(sought) || foldText(key).includes(sought)),
    }));
    // A group without a match disappears together with its heading.
    list.replaceChildren(
      ...groups.flatMap(({ heading, items }) =>
        items.length === 0
          ? []
          : [
              ...(heading ? [buildElement("div", { class: "quimbel-search-dropdown-heading", text: heading })] : []),
              ...items.map((item) =>
                buildElement("button", {
                  type: "button",
                  class: "quimbel-search-dropdown-item",
                  role: "option",
                  "data-key": item.key,
                  text: item.label,
                  onClick: () => options.onChoose(item),
                }),
              ),
            ],
      ),
    );
    if (list.childElementCount === 0) {
      list.append(buildElement("p", { class: "quimbel-search-dropdown-empty", text: "Nothing matches." }));
    }
  }

  function takeKey(event: KeyboardEvent): void {
    const items = [...list.querySelectorAll<HTMLElement>('[role="option"]')];
    // This is -1 while the focus is in the field. Arrow Down then goes to the first choice, and
    // stops at the last. Arrow Up from the first goes back to the field, or stays if that is
    // hidden. Enter in the field takes the first match; on a button it is left to the browser.
    const at = items.indexOf(document.activeElement as HTMLElement);
    if (event.key === "Enter" && at < 0) items[0]?.click();
    else if (event.key === "ArrowDown") items[Math.min(at + 1, items.length - 1)]?.focus();
    else if (event.key === "ArrowUp") (items[at - 1] ?? (search.hidden ? items[0] : search))?.focus();
    else return;
    event.preventDefault();
  }

  return {
    element,
    // A hidden field can't take the focus, so the first choice gets it.
    focus: () => (search.hidden ? list.querySelector<HTMLElement>("button") : search)?.focus(),
  };
}
