/*
 * Builds the menu's sections for arrangement, card image and list rows out of the shared controls.
 * Settings are read once, when a section is built; after that the controls hold the state, and a
 * change names only what was altered. Two pairs of controls depend on each other, image source
 * with fit and density with preview lines, so their handlers adjust the partner themselves, as the
 * section isn't built again.
 */
import { buildElement } from "../../../kit/build-element";
import { LIST_DENSITIES, type ListDensity } from "../../../records/search/constants";
import type { CardImage } from "../../../records/search/view-options";
import type { CardImageSettings, CardImageSource, CardSettingsMenuOptions, ListLayoutSettings } from "./contracts";
import { type Choice, fieldset, numberField, radioOptions, switchRow } from "./parts";

/**
 * The radios can only give back one of the two values listed here, so onChange is handed on as it
 * is.
 */
export function createArrangement({
  value,
  onChange,
}: NonNullable<CardSettingsMenuOptions["cardArrangement"]>): HTMLElement {
  return fieldset(
    "quimbel-search-card-mode quimbel-search-card-arrangement",
    "Arrangement",
    radioOptions({
      namePrefix: "quimbel-card-arrangement",
      dataName: "card-arrangement",
      choices: [
        { value: "grid", label: "Grid" },
        { value: "feed", label: "Feed" },
      ],
      value,
      onChoose: onChange,
    }),
  );
}

/** Where the pictures of cards come from, and how they fill their place. */
export function createCardImage({ value, sources, onChange }: CardImageSettings): HTMLElement {
  const current = sourceKey(value);
  // A saved property may no longer be among the sources. It then gets an option of its own,
  // disabled, so that the select shows the present state instead of standing blank, and nobody can
  // choose it anew.
  const isKnown = sources.some((source) => sourceKey(source) === current);
  const option = (key: string, text: string, isDisabled = false) =>
    buildElement("option", { value: key, text, disabled: isDisabled });
  const source = buildElement(
    "select",
    {
      class: "kit-input",
      "aria-label": "Card image",
      "data-card-image-source": true,
      onChange: () => {
        // The select holds plain strings, so the entry is found again by its key. The handler may
        // name source and fit before they are set, since it runs only after a choice, when both
        // exist.
        const chosen = sources.find((entry) => sourceKey(entry) === source.value);
        if (!chosen) return;
        fit.disabled = chosen.source === "none";
        // The key is left out where the source has none. Set to undefined, it would overwrite the
        // stored key when the change is laid over the setting. An old key may thus stay beside
        // another source, where sourceKey ignores it.
        onChange({ source: chosen.source, ...(chosen.key !== undefined && { key: chosen.key }) });
      },
    },
    sources.map((entry) => option(sourceKey(entry), entry.label)),
    !isKnown && option(current, "Unavailable property", true),
  );
  // A select takes only a value that one of its options has, so this has to follow the building of
  // the options. Setting it from code fires no change event.
  source.value = current;
  const fit = buildElement(
    "select",
    {
      class: "kit-input",
      "aria-label": "Card image fit",
      "data-card-image-fit": true,
      // The value of a select is just a string to the type checker; anything but "contain" counts
      // as "cover".
      onChange: () => onChange({ fit: fit.value === "contain" ? "contain" : "cover" }),
    },
    option("cover", "Fill (crop to fit)"),
    option("contain", "Show whole image"),
  );
  fit.value = value.fit;
  fit.disabled = value.source === "none";
  const row = (label: string, control: HTMLElement) =>
    buildElement("div", { class: "quimbel-search-layout-select-row" }, buildElement("span", { text: label }), control);
  return fieldset(
    "quimbel-search-board-layout quimbel-search-card-image-settings",
    "Card image",
    row("Show", source),
    row("Fit", fit),
  );
}

/**
 * One string for each source, used as option value and for comparing. A property "banner" becomes
 * "property:banner" and so stays apart from the source "banner".
 */
function sourceKey(image: Pick<CardImageSource, "source" | "key"> | CardImage): string {
  return image.source === "property" ? `property:${image.key ?? ""}` : image.source;
}

const DENSITIES: readonly Choice<ListDensity>[] = [
  { value: "compact", label: "Compact", hint: "Title only" },
  { value: "standard", label: "Standard", hint: "Date, preview, properties and image" },
  { value: "comfortable", label: "Comfortable", hint: "Two-line titles and a larger image" },
];

/**
 * The switch for files kept at top depends on undefined, not on false: a setting of false still
 * gets its row, switched off.
 */
export function createListLayout(settings: ListLayoutSettings): HTMLElement {
  const { previewLinesMax, onChange, defaultPreviewLines } = settings;
  // A density that isn't known falls back to "compact", which also locks the field for preview
  // lines below.
  const density = LIST_DENSITIES.find((known) => known === settings.density) ?? "compact";
  const lines = numberField({
    label: "Preview lines",
    dataName: "list-preview-lines",
    value: settings.previewLines,
    max: previewLinesMax,
    onChange: (previewLines) => onChange({ previewLines }),
  });
  lines.element.disabled = density === "compact";
  return buildElement(
    "div",
    { class: "quimbel-search-list-layout-settings" },
    fieldset(
      "quimbel-search-card-mode quimbel-search-list-density",
      "Rows",
      radioOptions({
        namePrefix: "quimbel-list-density",
        dataName: "list-density",
        choices: DENSITIES,
        value: density,
        onChoose: (chosen) => {
          // Choosing a density puts its default number of lines in the field. show() tells nobody,
          // so the receiver hears of the density alone, and field and setting agree only if it
          // takes the same default.
          lines.show(defaultPreviewLines(chosen));
          lines.element.disabled = chosen === "compact";
          onChange({ density: chosen });
        },
      }),
    ),
    buildElement(
      "div",
      { class: "quimbel-search-card-preview-row" },
      buildElement(
        "span",
        { class: "quimbel-search-card-preview-label" },
        "Preview lines",
        buildElement("span", {
          class: "quimbel-search-card-mode-hint",
          text: `0 hides the preview · max ${previewLinesMax}`,
        }),
      ),
      lines.element,
    ),
    settings.keepAtTop !== undefined &&
      switchRow({
        label: "Show files kept at top first",
        dataName: "list-keep-at-top",
        isOn: settings.keepAtTop,
        onChange: (keepAtTop) => onChange({ keepAtTop }),
      }),
    switchRow({
      label: "Show folder path",
      dataName: "list-folder-path",
      isOn: settings.showFolderPath,
      onChange: (showFolderPath) => onChange({ showFolderPath }),
    }),
  );
}
