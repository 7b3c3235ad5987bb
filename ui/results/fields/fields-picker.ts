import { messageOf } from "../../../shared/error-message";
import { asPlainObject } from "../../../shared/json/values";
import { usualPropertyConfigPanel } from "../../editor/pane/open-property-config";
import { editProperty } from "../../editor/pane/property-flows";
import { getPropertyDefinitionStore } from "../../note/properties/services";
import type { SearchViewDefinition } from "../../records/search/search-config";
import { MAX_PREVIEW_PARAGRAPHS, TOAST_FAILURE_MS } from "../constants";
import type { SearchView } from "../contract/view";
import { propertyNameOf } from "../group-values";
import { anchorOf } from "../menus/dropdown";
import { buildRelatedNotesSource } from "../related/related-notes";
import { cardPropertiesOf, isCardForm, listAvailableFields } from "./available-fields";
import type { AvailableField, BooleanImageOverride } from "./contracts";
import { PropertyPicker } from "./property-picker";

type ViewOptions = Readonly<Record<string, unknown>>;

const TEXTS: Readonly<Record<string, readonly [heading: string, description: string]>> = {
  table: [
    "Fields / columns",
    "Choose which properties appear as columns. Selecting a property changes this view only.",
  ],
  list: [
    "Properties",
    "Choose which properties appear on list rows. They show in the Standard and Comfortable layouts.",
  ],
  cards: [
    "Card properties",
    "Choose which properties appear on cards. Move displayed properties between the collapsed and expanded sections.",
  ],
};

/** Lets a person choose what the shown view shows of each row. */
export function openFieldsPicker(view: SearchView, from: HTMLElement | Event): void {
  const definition = view.active;
  const inCards = isCardForm(definition);
  const isSplit = inCards && definition.type !== "list";
  const [heading, description] = TEXTS[isSplit ? "cards" : inCards ? "list" : "table"]!;
  const options = asPlainObject(definition.options);
  const items = listAvailableFields(view);
  const expandedKeys = isSplit ? cardPropertiesOf(definition, "expandedCardProperties") : [];
  const expanded = new Set(expandedKeys);
  new PropertyPicker({
    trigger: anchorOf(from),
    openMenu: view.openMenu.bind(view),
    heading,
    description,
    items,
    relatedNotes: buildRelatedNotesSource(view),
    selectedKeys: items.flatMap(({ key, selected }) => (selected && !expanded.has(key) ? [key] : [])),
    expandedKeys,
    allowReorder: inCards,
    splitDisplayedSections: isSplit,
    onSelectionChange: (selected, expandedNow) => {
      if (!inCards) {
        view.parts.management.setVisibleColumns(selected);
        return;
      }
      editOptions(view, ({ expandedCardProperties: _, ...others }) => ({
        ...others,
        cardProperties: selected,
        ...(expandedNow.length > 0 && { expandedCardProperties: expandedNow }),
      }));
    },
    ...(inCards && {
      showFieldLabels: options["showFieldLabels"] !== false,
      onShowFieldLabelsChange: (on: boolean) =>
        editOptions(view, ({ showFieldLabels: _, ...others }) => (on ? others : { ...others, showFieldLabels: false })),
      onBooleanImageSizeChange: (key: string, size: BooleanImageOverride) => setImageSize(view, key, size),
    }),
    ...(isSplit && {
      previewParagraphs: Number(options["previewParagraphs"]) || 0,
      previewParagraphsMax: MAX_PREVIEW_PARAGRAPHS,
      onPreviewParagraphsChange: (count: number) =>
        editOptions(view, ({ previewParagraphs: _, ...others }) =>
          count > 0 ? { ...others, previewParagraphs: count } : others,
        ),
    }),
    ...propertyActions(view),
  });
}

/** What pickers offer besides choosing: making a property, and changing what one is. */
export function propertyActions(view: SearchView): {
  readonly onCreateProperty?: (name: string) => void;
  readonly onEditProperty?: (field: AvailableField) => void;
} {
  if (!view.can.editValues) return {};
  return {
    onCreateProperty: (name) => void createPropertyFromPicker(view, name),
    onEditProperty: (field) => void editPropertyFromPicker(view, field),
  };
}

/** Defines a property of the vault and shows it in the view. */
export async function createPropertyFromPicker(view: SearchView, initialName = ""): Promise<void> {
  if (!view.can.editValues) return;
  const store = getPropertyDefinitionStore();
  try {
    const taken = new Set(Object.keys(await store.loadDefs()));
    const created = await usualPropertyConfigPanel(view.data)(taken, { initialName });
    if (!created || view.isDestroyed) return;
    await store.savePropertyDefinition(created.name, created.def);
    await created.afterStoring?.();
    view.parts.management.addViewProperty(created.name);
  } catch (error) {
    view.showToast(`Could not save property: ${messageOf(error)}`, TOAST_FAILURE_MS);
  }
}

async function editPropertyFromPicker(view: SearchView, { key, source }: AvailableField): Promise<void> {
  try {
    const isChanged = await editProperty(
      source === "builtin" ? key : propertyNameOf(key),
      usualPropertyConfigPanel(view.data),
    );
    if (isChanged && !view.isDestroyed) view.render();
  } catch (error) {
    view.showToast(`Could not save property: ${messageOf(error)}`, TOAST_FAILURE_MS);
  }
}

export function editOptions(view: SearchView, edit: (options: ViewOptions) => ViewOptions): void {
  view.editActiveView((active): SearchViewDefinition => ({ ...active, options: edit(asPlainObject(active.options)) }), {
    presentationOnly: true,
  });
}

function setImageSize(view: SearchView, key: string, size: BooleanImageOverride): void {
  const kept = Object.entries(size).filter(([, side]) => Number.isFinite(side) && side > 0);
  editOptions(view, ({ booleanImageSizes, ...others }) => {
    const { [key]: _, ...rest } = asPlainObject(booleanImageSizes);
    const sizes = kept.length > 0 ? { ...rest, [key]: Object.fromEntries(kept) } : rest;
    return Object.keys(sizes).length > 0 ? { ...others, booleanImageSizes: sizes } : others;
  });
}
