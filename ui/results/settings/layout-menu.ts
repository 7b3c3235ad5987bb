/*
 * Turns the stored options of the active view into the values and callbacks of the card properties
 * menu, and writes choices back. openLayoutMenu reads the options once, to show the present state.
 * Changes go through editOptions, whose callbacks build the new options from the ones handed to
 * them, not from that first reading. The arrangement, list and board parts depend on the view's
 * type and are undefined for other types, while the picture part is given for each type. List
 * changes take a path of their own through applyListLayoutChange, because one choice there can
 * reset another.
 */
import { asPlainObject } from "../../../shared/json/values";
import { propertyKindOf } from "../../note/properties/kinds";
import { currentPropertyDefinitions } from "../../note/properties/services";
import { DEFAULT_LIST_PREVIEW_LINES, MAX_LIST_PREVIEW_LINES } from "../../records/search/constants";
import { normalizeCardImage, resolveBoardCardWidths, resolveListPresentation } from "../../records/search/view-options";
import type { SearchView } from "../contract/view";
import { editOptions } from "../fields/fields-picker";
import { openCardPropertiesMenu } from "../layouts/settings-menu/card-properties-menu";
import type { CardImageSource, ListLayoutChange } from "../layouts/settings-menu/contracts";
import { anchorOf } from "../menus/dropdown";

/** How the rows or cards of the shown layout are laid out, and where their pictures come from. */
export function openLayoutMenu(view: SearchView, event: MouseEvent): void {
  const { type } = view.active;
  const options = asPlainObject(view.active.options);
  openCardPropertiesMenu((menu, ...content) => view.openMenu(menu, ...content), {
    trigger: anchorOf(event),
    cardArrangement:
      type === "bento"
        ? {
            value: options["layout"] === "feed" ? "feed" : "grid",
            // The grid is stored as a missing key. Choosing "feed" writes layout: "feed", and
            // choosing "grid" drops the key, which the value above reads as "grid" again.
            onChange: (layout) =>
              editOptions(view, ({ layout: _, ...others }) => (layout === "feed" ? { ...others, layout } : others)),
          }
        : undefined,
    listLayout:
      type === "list"
        ? {
            ...resolveListPresentation(options),
            previewLinesMax: MAX_LIST_PREVIEW_LINES,
            defaultPreviewLines: (density) => DEFAULT_LIST_PREVIEW_LINES[density],
            ...(view.options.topFiles && { keepAtTop: options["keepAtTop"] === true }),
            onChange: (change) => applyListLayoutChange(view, change),
          }
        : undefined,
    boardLayout:
      type === "board"
        ? {
            value: resolveBoardCardWidths(options),
            // The widths are laid over the current options, so keys that the change doesn't name
            // keep their value.
            onChange: (widths) => editOptions(view, (current) => ({ ...current, ...widths })),
            onReset: () =>
              editOptions(
                view,
                ({ autoFitColumns: _, minCardWidth: __, maxCardWidth: ___, cardWidth: ____, ...others }) => others,
              ),
          }
        : undefined,
    cardImage: {
      value: normalizeCardImage(options["cardImage"]),
      sources: cardCoverSources(),
      // A change may name just some of the picture settings. It is therefore laid over the
      // normalized current value, and the whole is normalized once more before it is stored.
      onChange: (change) =>
        editOptions(view, (current) => ({
          ...current,
          cardImage: normalizeCardImage({ ...normalizeCardImage(current["cardImage"]), ...change }),
        })),
    },
  });
}

/** Stores what was changed of a list's layout. Another density starts with its own number of lines. */
function applyListLayoutChange(view: SearchView, change: ListLayoutChange): void {
  // A field that is undefined was not changed, and its stored option stays as it is.
  const { density, previewLines, keepAtTop, showFolderPath } = change;
  editOptions(view, (options) => {
    const next: Record<string, unknown> = { ...options };
    // Setting undefined removes the key, so that a default leaves no trace in the stored options.
    const set = (name: string, value: unknown) => {
      if (value === undefined) delete next[name];
      else next[name] = value;
    };
    // The two switches have opposite defaults. Folder paths are shown unless false is stored, so
    // true removes the key. Keeping at the top is off unless true is stored, so false removes it.
    if (showFolderPath !== undefined) set("showFolderPath", showFolderPath ? undefined : false);
    if (keepAtTop !== undefined) set("keepAtTop", keepAtTop || undefined);
    if (density !== undefined) {
      set("listDensity", density);
      // This has to come before previewLines is applied. A change with a density and previewLines
      // 3 ends with 3 stored, while a density alone ends with no number, and the default of that
      // density counts.
      set("listPreviewLines", undefined);
    }
    if (previewLines !== undefined) set("listPreviewLines", previewLines);
    return next;
  });
}

/** Where the pictures of cards can come from. */
function cardCoverSources(): readonly CardImageSource[] {
  // Only properties whose kind refers to a file can give a picture. A property "cover" without a
  // label becomes the key "custom:cover" with the label "cover".
  const images = Object.entries(currentPropertyDefinitions()).flatMap(([name, definition]): CardImageSource[] =>
    propertyKindOf(definition).refersTo === "file"
      ? [{ source: "property", key: `custom:${name}`, label: definition.label || name }]
      : [],
  );
  return [
    { source: "auto", label: "Auto (banner, then first image in the note)" },
    { source: "banner", label: "Banner only" },
    ...images,
    { source: "none", label: "None" },
  ];
}
