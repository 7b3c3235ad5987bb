/*
 * Draws a filter button, a dropdown of criteria and a status bar above the editor area, each from
 * the last snapshot that the pane gave. A click changes nothing here: it asks the pane, and the
 * pane's change notice comes back through one update function that redraws the button, the bar and
 * an open dropdown. Because of this round trip the three agree with the pane, whichever of them
 * started the change. The subscription, the popover and the bar last until the extra is disposed.
 */
import { countOf } from "../../../shared/count-of";
import type { ContentFilterCriterion, ContentFilterSnapshot } from "../../../ui/editor/kit/contracts/view-modes";
import { buildElement } from "../../../ui/kit/build-element";
import { createIconButton } from "../../../ui/kit/controls";
import { openPopover, type PopoverHandle } from "../../../ui/kit/popover";
import { foldText } from "../../../ui/search/fold-text";
import type { NoteExtraFactory } from "../contracts";
import "./content-filter.css";

/** Narrows the open note to what has a tag, a mention, a highlight or a callout. The filter lasts while it is open. */
export const createContentFilter: NoteExtraFactory = ({ pane }) => {
  // Null while the pane has no snapshot to give. The dropdown then works with empty lists and no
  // chosen option.
  let state = pane.getContentFilterState();
  // Null while no dropdown is open, so that update and the search field can call it at any time.
  let menu: { readonly popover: PopoverHandle; readonly render: () => void } | null = null;
  const button = createIconButton({
    label: "Filter content",
    icon: "filter",
    onClick: () => open(button),
    attributes: { "aria-haspopup": "dialog" },
  });
  button.classList.add("content-filter-menu-btn");
  const bar = buildElement("div", { class: "content-filter-bar", "aria-live": "polite", hidden: true });
  pane.getEditorAreaEl().before(bar);

  function open(anchor: Element): void {
    // Takes the newest snapshot for the lists and counts, and keeps the last one when the pane has
    // none.
    state = pane.getContentFilterState() ?? state;
    const search = buildElement("input", {
      type: "search",
      class: "kit-input content-filter-tag-search",
      placeholder: "Search tags…",
      "aria-label": "Search tags",
      // Typing narrows only the list of tags. The note's filter stays as it is until an option is
      // chosen.
      onInput: () => menu?.render(),
    });
    const content = buildElement("div", { class: "content-filter-dropdown" }, search);
    const render = () => {
      const parts = dropdownContent(state, search, choose, pane);
      // The parts include the search field itself, and its index tells what goes before and after
      // it. With callouts there are seven parts and the field is at 4: four go before it and two
      // after. Without callouts their heading is missing, and the field is at 3.
      const at = parts.indexOf(search);
      // The search stays in its place: moved, it would lose the word that an input method composes in it.
      for (const part of [...content.children]) if (part !== search) part.remove();
      search.before(...parts.slice(0, at));
      search.after(...parts.slice(at + 1));
      menu?.popover.reposition();
    };
    const choose = (criterion: ContentFilterCriterion) => pane.setContentFilter(criterion);
    // An earlier popover goes before the new one is stored, since its onClose sets menu to null
    // and would otherwise wipe the new entry.
    menu?.popover.close();
    const popover = openPopover(
      {
        anchor: anchor.isConnected ? anchor : button,
        label: "Filter content",
        align: "end",
        onClose: () => {
          menu = null;
        },
      },
      content,
    );
    menu = { popover, render };
    // Until this first render the dropdown holds just the search field. It comes after menu is
    // set, so that the popover is placed again at its full size.
    render();
    search.focus();
  }

  function update(next: ContentFilterSnapshot): void {
    state = next;
    const label = contentFilterLabel(state);
    button.setAttribute("aria-label", state.active ? `Content filter: ${label}` : label);
    button.dataset["tooltip"] = state.active ? `${label}: ${countText(state.matchCount, "0 matches")}` : label;
    button.classList.toggle("active", state.active);
    menu?.render();
    bar.hidden = !state.active;
    bar.replaceChildren(...(state.active ? barContent(state, pane, open) : []));
  }

  const stop = pane.onContentFilterChange(update);
  return {
    isForText: true,
    barElement: button,
    menuEntries: () => [{ label: "Filter content…", icon: "filter", onSelect: () => open(button) }],
    dispose() {
      // The subscription ends first, so that no later notice draws into a bar that is gone.
      stop();
      menu?.popover.close();
      bar.remove();
    },
  };
};

type FilteredPane = Parameters<NoteExtraFactory>[0]["pane"];

export function contentFilterLabel(state: Pick<ContentFilterSnapshot, "criterion" | "callouts">) {
  // Only the criterion is taken out here. Destructuring the callouts as well would read them for
  // every label.
  const { criterion } = state;
  switch (criterion?.kind) {
    case "tag":
      return `#${criterion.tag}`;
    case "mention":
      return `@${criterion.mention}`;
    case "highlight":
      return "Has highlight";
    case "callout": {
      const { type } = criterion;
      // To count them takes a look at the whole text, and every note that opens asks for a label.
      return `${state.callouts.find((callout) => callout.type === type)?.label ?? type} callouts`;
    }
    default:
      return "Filter content";
  }
}

/**
 * The wording for zero is the caller's: the tooltip says "0 matches" where the bar says "No
 * matches".
 */
function countText(count: number, none: string): string {
  return count === 0 ? none : countOf(count, "match", "matches");
}

function barContent(state: ContentFilterSnapshot, pane: FilteredPane, open: (anchor: Element) => void): HTMLElement[] {
  // A snapshot that leaves this undefined counts as showing the headings, like the default in the
  // dropdown.
  const showsHeadings = state.showAncestorHeadings !== false;
  const button = (name: string, text: string, title: string, onClick: (event: Event) => void) =>
    buildElement("button", { type: "button", class: `content-filter-bar-${name}`, title, text, onClick });
  const headings = button("context", "Headings", `${showsHeadings ? "Hide" : "Show"} the headings above`, () =>
    pane.setContentFilterHeadingContext(!showsHeadings),
  );
  headings.setAttribute("aria-pressed", String(showsHeadings));
  const clear = button("clear", "×", "Clear content filter", () => pane.clearContentFilter());
  clear.setAttribute("aria-label", "Clear content filter");
  return [
    button("label", contentFilterLabel(state), "Change content filter", ({ currentTarget }) =>
      open(currentTarget as Element),
    ),
    buildElement("span", { class: "content-filter-bar-count", text: countText(state.matchCount, "No matches") }),
    headings,
    clear,
  ];
}

function dropdownContent(
  state: ContentFilterSnapshot | null,
  search: HTMLInputElement,
  choose: (criterion: ContentFilterCriterion) => void,
  pane: FilteredPane,
): HTMLElement[] {
  const { criterion = null, callouts = [], tags = [], showAncestorHeadings = true, active = false } = state ?? {};
  const option = (label: string, wanted: ContentFilterCriterion, count: number | null, mark = "") => {
    // Compares the serialized text, so the order of keys matters: kind comes first in each
    // criterion built below. Without a criterion the right side is "null", which equals no option.
    const isChosen = JSON.stringify(wanted) === JSON.stringify(criterion);
    return buildElement(
      "button",
      {
        type: "button",
        class: `content-filter-option${isChosen ? " content-filter-option--active" : ""}`,
        "aria-pressed": String(isChosen),
        onClick: () => choose(wanted),
      },
      buildElement("span", { class: mark, text: label }),
      count !== null && buildElement("span", { class: "content-filter-option-count", text: count }),
    );
  };
  const heading = (text: string) => buildElement("h3", { class: "content-filter-section-heading", text });
  // The options add # or @ themselves, so one leading sign is dropped from what is typed: " #work"
  // looks for "work". Both sides are folded, or they would not compare alike.
  const query = foldText(search.value.trim().replace(/^[#@]/, ""));
  const found = tags.filter(({ tag }) => foldText(tag).includes(query));
  const keepsHeadings = buildElement("input", {
    type: "checkbox",
    onChange: () => pane.setContentFilterHeadingContext(keepsHeadings.checked),
  });
  // Set from the snapshot at each render, so the box follows a change made by the bar's Headings
  // button too.
  keepsHeadings.checked = showAncestorHeadings;
  return [
    option("Highlighted text", { kind: "highlight" }, null, "content-filter-option-mark"),
    ...(callouts.length > 0 ? [heading("Callouts")] : []),
    buildElement(
      "div",
      { class: "content-filter-callout-list" },
      callouts.map(({ type, label, count }) => option(label, { kind: "callout", type }, count)),
    ),
    heading("Tags and mentions"),
    search,
    found.length === 0
      ? buildElement("p", {
          class: "content-filter-empty",
          text: tags.length === 0 ? "This note's text has no tags." : "No matching tags.",
        })
      : buildElement(
          "div",
          { class: "content-filter-tag-list" },
          found.map(({ tag, kind, count }) =>
            kind === "mention"
              ? option(`@${tag}`, { kind, mention: tag }, count)
              : option(`#${tag}`, { kind: "tag", tag }, count),
          ),
        ),
    buildElement(
      "div",
      { class: "content-filter-dropdown-footer" },
      buildElement("label", { class: "content-filter-heading-toggle" }, keepsHeadings, "Keep headings"),
      buildElement("button", {
        type: "button",
        class: "content-filter-clear",
        text: "Clear",
        disabled: !active,
        onClick: () => pane.clearContentFilter(),
      }),
    ),
  ];
}
