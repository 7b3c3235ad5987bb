/*
 * Builds the menu that sets how a view lays out its rows or cards and which picture they show. The
 * controls hold no state of their own: they are built from the view's stored options, and a change
 * goes through `editOptions`, which is handed a function from the old options to the new, before
 * the menu is told to redraw. Several defaults are kept by leaving the option out, so that a
 * missing option and the default mean the same.
 */
import { clamp } from "../../../../shared/clamp";
import { asPlainObject } from "../../../../shared/json/values";
import { currentPropertyDefinitions } from "../../../note/properties/services";
import { buildElement, type ElementChild, uniqueElementId } from "../../../shell/kit/build-element";
import { BOARD_WIDTH_BOUNDS, type ListDensity, MAX_LIST_PREVIEW_LINES } from "../../records/constants";
import {
  type BoardCardWidths,
  type CardImage,
  normalizeCardImage,
  resolveBoardCardWidths,
  resolveListPresentation,
} from "../../records/view-options";
import type { SearchView } from "../contract/view";
import { editOptions } from "../fields/fields-picker";
import { type Dropdown, dropdownHeading, dropdownItem, dropdownSeparator, openDropdown } from "../menus/dropdown";
import "./settings.css";

const DENSITIES: readonly (readonly [ListDensity, label: string, hint: string])[] = [
  ["compact", "Compact", "Title only"],
  ["standard", "Standard", "Date, preview, properties and image"],
  ["comfortable", "Comfortable", "Two-line titles and a larger image"],
];

/** How the rows or cards of the shown layout are laid out, and where their pictures come from. */
export function openLayoutMenu(view: SearchView, event: MouseEvent): void {
  const options = { anchor: event, label: "Layout", align: "end", class: "quimbel-search-settings-menu" } as const;
  openDropdown(view, options, (menu) => {
    // Read inside the callback, so that each run goes by the layout shown at that time. Layouts
    // other than these three get the card image part alone.
    const { type } = view.active;
    const parts: ElementChild[] = [];
    if (type === "bento") parts.push(buildArrangement(view, menu));
    if (type === "list") parts.push(buildListSettings(view, menu));
    if (type === "board") parts.push(buildBoardWidths(view, menu));
    return [...parts, dropdownSeparator(), buildCardImage(view, menu)];
  });
}

function buildArrangement(view: SearchView, menu: Dropdown): ElementChild {
  // Whatever is stored other than "feed" counts as the grid.
  const current = asPlainObject(view.active.options)["layout"] === "feed" ? "feed" : "grid";
  return [
    dropdownHeading("Arrangement"),
    buildRadios(
      [
        ["grid", "Grid", ""],
        ["feed", "Feed", ""],
      ],
      current,
      "cardArrangement",
      (layout) => {
        // The grid is stored as no `layout` at all, in line with how it is read above.
        editOptions(view, ({ layout: _, ...others }) => (layout === "feed" ? { ...others, layout } : others));
        menu.redraw();
      },
    ),
  ];
}

/**
 * A change names just what is to be altered. A member left undefined keeps the stored option as it
 * is.
 */
export interface ListLayoutChange {
  readonly density?: ListDensity;
  /**
   * Stored as given, so the caller has to bring it into range first.
   */
  readonly previewLines?: number;
  readonly keepAtTop?: boolean;
  readonly showFolderPath?: boolean;
}

/** Stores what was changed of a list's layout. Another density starts with its own number of lines. */
export function applyListLayoutChange(view: SearchView, change: ListLayoutChange): void {
  const { density, previewLines, keepAtTop, showFolderPath } = change;
  editOptions(view, (options) => {
    // A copy, so that the options passed in stay untouched.
    const next: Record<string, unknown> = { ...options };
    const set = (name: string, value: unknown) => {
      if (value === undefined) delete next[name];
      else next[name] = value;
    };
    // The folder path is shown by default, so just false is stored. For `keepAtTop` below it is
    // the other way round: just true is stored.
    if (showFolderPath !== undefined) set("showFolderPath", showFolderPath ? undefined : false);
    if (keepAtTop !== undefined) set("keepAtTop", keepAtTop || undefined);
    if (density !== undefined) {
      set("listDensity", density);
      // Must come before the lines are set below. With { density: "standard", previewLines: 2 }
      // the old number is removed first and 2 is then stored; in the other order the 2 would be
      // lost.
      set("listPreviewLines", undefined);
    }
    if (previewLines !== undefined) set("listPreviewLines", previewLines);
    return next;
  });
}

function buildListSettings(view: SearchView, menu: Dropdown): ElementChild {
  const options = asPlainObject(view.active.options);
  const { density, previewLines, showFolderPath } = resolveListPresentation(options);
  const change = (edit: ListLayoutChange) => {
    applyListLayoutChange(view, edit);
    menu.redraw();
  };
  const lines = buildElement("input", {
    type: "number",
    class: "kit-input",
    min: 0,
    max: MAX_LIST_PREVIEW_LINES,
    step: 1,
    "aria-label": "Preview lines",
    "data-list-preview-lines": true,
    "data-focus-key": "preview-lines",
    disabled: density === "compact",
    onChange: () => {
      // An empty field would become 0 as a number and hide the preview, so it is treated as no
      // number, and the old value is put back.
      const given = lines.value.trim() === "" ? Number.NaN : Number(lines.value);
      if (Number.isNaN(given)) lines.value = String(previewLines);
      else change({ previewLines: clamp(Math.trunc(given), 0, MAX_LIST_PREVIEW_LINES) });
    },
  });
  lines.value = String(previewLines);
  return [
    dropdownHeading("Rows"),
    buildRadios(DENSITIES, density, "listDensity", (next) => change({ density: next as ListDensity })),
    row("Preview lines", lines, `0 hides the preview · max ${MAX_LIST_PREVIEW_LINES}`),
    view.options.topFiles &&
      buildSwitch("Show files kept at top first", options["keepAtTop"] === true, (keepAtTop) => change({ keepAtTop })),
    buildSwitch("Show folder path", showFolderPath, (on) => change({ showFolderPath: on })),
  ];
}

/**
 * The names are the keys of `BoardCardWidths`, so they both read the current width and tell
 * `withWidth` which one was typed.
 */
const WIDTHS: readonly (readonly ["minCardWidth" | "cardWidth" | "maxCardWidth", label: string])[] = [
  ["minCardWidth", "Least width"],
  ["cardWidth", "Card width"],
  ["maxCardWidth", "Most width"],
];

function buildBoardWidths(view: SearchView, menu: Dropdown): ElementChild {
  const current = resolveBoardCardWidths(view.active.options);
  const store = (widths: BoardCardWidths) => {
    // The widths pass the resolver again before they are stored, and other options of the view are
    // kept.
    editOptions(view, (options) => ({ ...options, ...resolveBoardCardWidths(widths) }));
    menu.redraw();
  };
  return [
    dropdownHeading("Columns"),
    buildSwitch("Fit columns to the window", current.autoFitColumns, (autoFitColumns) =>
      store({ ...current, autoFitColumns }),
    ),
    WIDTHS.map(([name, label]) => {
      const input = buildElement("input", {
        type: "number",
        class: "kit-input",
        ...BOARD_WIDTH_BOUNDS,
        placeholder: name === "maxCardWidth" ? "No limit" : "",
        "aria-label": `${label} in pixels`,
        "data-board-layout-width": name,
        "data-focus-key": name,
        // Starts from the widths this menu was built with, not from what the other inputs hold.
        onChange: () => store(withWidth(current, name, input.value)),
      });
      // A missing upper limit is null and leaves the field empty, so that its placeholder shows.
      input.value = String(current[name] ?? "");
      return row(label, input);
    }),
    dropdownItem({
      text: "Use the usual widths",
      onClick: () => {
        // Takes the four width options out instead of storing numbers, so `resolveBoardCardWidths`
        // finds none of them and supplies its own. The underscore names exist just to leave them
        // out of `others`.
        editOptions(
          view,
          ({ autoFitColumns: _, minCardWidth: __, maxCardWidth: ___, cardWidth: ____, ...others }) => others,
        );
        menu.redraw();
      },
    }),
  ];
}

/** The widths after one was typed. The least and the most push each other along. */
export function withWidth(widths: BoardCardWidths, name: keyof BoardCardWidths, text: string): BoardCardWidths {
  const typed = text.trim() === "" ? null : Number(text);
  // An emptied field means "no limit" for the greatest width. For the others it changes nothing,
  // and neither does text that isn't a number.
  if (typed === null) return name === "maxCardWidth" ? { ...widths, maxCardWidth: null } : widths;
  if (Number.isNaN(typed)) return widths;
  const next = { ...widths, [name]: typed };
  if (next.maxCardWidth === null || next.minCardWidth <= next.maxCardWidth) return next;
  // The width just typed wins and the opposite bound gives way. With 200 to 300, a least width of
  // 350 gives 350 to 350, and a greatest width of 150 gives 150 to 150.
  return name === "minCardWidth" ? { ...next, maxCardWidth: typed } : { ...next, minCardWidth: typed };
}

/** Where the pictures of cards can come from. */
export function cardCoverSources(): readonly {
  readonly image: Partial<CardImage>;
  /**
   * Identifies the choice in the select. For a property "Cover" it is "property:custom:Cover",
   * which `buildCardImage` has to spell the same way to find the current choice.
   */
  readonly key: string;
  readonly label: string;
}[] {
  // Offers the vault's properties of type "image", whether or not a note has a value for them.
  const images = Object.entries(currentPropertyDefinitions()).flatMap(([name, { type, label }]) => {
    const key = `custom:${name}`;
    return type === "image"
      ? [{ image: { source: "property", key } as const, key: `property:${key}`, label: label || name }]
      : [];
  });
  return [
    { image: { source: "auto" }, key: "auto", label: "Auto (banner, then first image in the note)" },
    { image: { source: "banner" }, key: "banner", label: "Banner only" },
    ...images,
    { image: { source: "none" }, key: "none", label: "None" },
  ];
}

function buildCardImage(view: SearchView, menu: Dropdown): ElementChild {
  const current = normalizeCardImage(asPlainObject(view.active.options)["cardImage"]);
  const store = (change: Partial<CardImage>) => {
    // The change is laid over the whole current setting, so choosing another source keeps the fit,
    // and the other way round.
    editOptions(view, (options) => ({ ...options, cardImage: normalizeCardImage({ ...current, ...change }) }));
    menu.redraw();
  };
  const sources = cardCoverSources();
  const currentKey = current.source === "property" ? `property:${current.key}` : current.source;
  // If the stored property no longer exists or isn't an image any more, a disabled option is added
  // for it. Without that the select would have no option for the current key and would show
  // nothing as chosen.
  const source = buildElement(
    "select",
    {
      class: "kit-input",
      "aria-label": "Card image",
      "data-card-image-source": true,
      "data-focus-key": "image-source",
      // A value that matches no source gives an empty change, which stores the current setting
      // again.
      onChange: () => store(sources.find(({ key }) => key === source.value)?.image ?? {}),
    },
    sources.map(({ key, label }) => buildElement("option", { value: key, text: label })),
    !sources.some(({ key }) => key === currentKey) &&
      buildElement("option", { value: currentKey, disabled: true, text: "Unavailable property" }),
  );
  // Set after the options were added, since a select can take on just the value of an option that
  // it has.
  source.value = currentKey;
  const fit = buildElement(
    "select",
    {
      class: "kit-input",
      "aria-label": "Card image fit",
      "data-card-image-fit": true,
      "data-focus-key": "image-fit",
      disabled: current.source === "none",
      onChange: () => store({ fit: fit.value === "contain" ? "contain" : "cover" }),
    },
    buildElement("option", { value: "cover", text: "Fill (crop to fit)" }),
    buildElement("option", { value: "contain", text: "Show whole image" }),
  );
  fit.value = current.fit;
  return [dropdownHeading("Card image"), row("Show", source), row("Fit", fit)];
}

function buildRadios(
  choices: readonly (readonly [value: string, label: string, hint: string])[],
  current: string,
  name: string,
  onChoose: (value: string) => void,
): HTMLElement {
  // The browser lets one radio button be checked per group name, so each set gets a name of its
  // own and can't uncheck another.
  const group = uniqueElementId("quimbel-layout");
  return buildElement(
    "div",
    { role: "radiogroup" },
    choices.map(([value, label, hint]) => {
      const input = buildElement("input", {
        type: "radio",
        name: group,
        value,
        "data-focus-key": `${name}-${value}`,
        onChange: () => onChoose(value),
      });
      input.checked = value === current;
      // `name` must be in camel case: "listDensity" becomes the attribute data-list-density, while
      // a hyphen before a small letter would throw.
      input.dataset[name] = value;
      return buildElement(
        "label",
        { class: "kit-check quimbel-search-layout-choice" },
        input,
        buildElement(
          "span",
          null,
          label,
          hint && buildElement("span", { class: "quimbel-search-layout-hint", text: hint }),
        ),
      );
    }),
  );
}

/**
 * The label doubles as the focus key, so two switches in one menu need different labels to keep
 * those keys apart.
 */
function buildSwitch(label: string, on: boolean, onChange: (on: boolean) => void): HTMLElement {
  const input = buildElement("input", {
    type: "checkbox",
    role: "switch",
    "data-focus-key": label,
    // The change event comes after the browser has flipped the box, so `checked` is already the
    // new state.
    onChange: () => onChange(input.checked),
  });
  input.checked = on;
  return buildElement("label", { class: "kit-check quimbel-search-layout-choice" }, input, label);
}

/**
 * The hint becomes the tooltip of the whole line, control included.
 */
function row(label: string, control: HTMLElement, hint?: string): HTMLElement {
  return buildElement(
    "div",
    { class: "quimbel-search-ctx-field", title: hint },
    buildElement("span", { class: "quimbel-search-ctx-label", text: label }),
    control,
  );
}
