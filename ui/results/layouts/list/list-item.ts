/*
 * Builds the element of one result in a list from the row, the view's options and the ports that
 * the list hands in. The options decide first which of date, preview, folder and properties there
 * are; the item is then put together from what remains, followed by a picture and the open button.
 * The properties are read before the picture, because media among them can make the picture
 * unnecessary. Selection, previews and reordering are passed on to the context and the ports.
 */
import { buildElement } from "../../../kit/build-element";
import { createIcon } from "../../../kit/icons";
import { isTaskDone } from "../../../records/routines/task-state";
import type { SearchViewDefinition } from "../../../records/search/search-config";
import { resolveListPresentation } from "../../../records/search/view-options";
import type { ViewRow } from "../../contract/columns";
import type { ListLayoutContext } from "../../contract/layouts";
import { mountCardCoverImage } from "../../media/cover-image";
import { cardOptionsOf } from "../card-options";
import { onCardRelease } from "../cards/card-endings";
import { renderFieldValue, shownFields } from "../cards/card-fields";
import { createSelectButton } from "../cards/select-button";
import { createTaskCheck } from "../cards/task-check";
import { rowDate } from "./row-date";

export const ITEM = "quimbel-search-list-item";
const PROP = "quimbel-search-list-prop";

export interface ListItemPorts {
  readonly context: ListLayoutContext;
  readonly definition: SearchViewDefinition;
  /** Shows the first words of the row's note in the element. */
  readonly attachPreview: (element: HTMLElement) => void;
  readonly startReorder: (event: PointerEvent, item: HTMLElement) => void;
}

/** One result as an item of a list. Pressing it is the list's affair. */
export function buildListItem(row: ViewRow, ports: ListItemPorts): HTMLElement {
  const { context, definition } = ports;
  const { id } = row;
  const look = resolveListPresentation(definition.options);
  // A row is found again by its data-id, for focus, scroll place and late building, so this must
  // be the row's own id.
  const item = buildElement("div", { class: ITEM, "data-id": id, role: "listitem" });
  item.classList.toggle(`${ITEM}--done`, row.type === "task" && isTaskDone(row));
  if (context.selectionMode) item.classList.toggle(`${ITEM}--checked`, context.isSelected(id));

  const date = look.showDate ? rowDate(row, definition) : null;
  const preview = look.previewLines > 0 ? createPreview(ports) : null;
  // Compact lists leave the folder out even when the option asks for it.
  const isPlaced = look.showFolderPath && look.density !== "compact";
  const folder = isPlaced ? context.dataApi.shownPlaceOf(id, shownFolder(row, context.folderPathBase())) : "";
  const { element: fields, hasMedia } = look.showProperties
    ? createFields(row, definition, context)
    : { element: null, hasMedia: false };
  // Parts that do not apply come out as null or false, and the filter at the end drops them. The
  // title is no tab stop but can take focus from script, which is how a row gets its focus back
  // after a new drawing.
  item.append(
    ...[
      context.manual && createHandle(item, ports),
      context.selectionMode && createSelectButton(id, context.isSelected(id), () => context.onToggleSelection(id)),
      createTaskCheck(row, context),
      buildElement(
        "div",
        { class: "quimbel-search-list-body" },
        buildElement("div", { class: "quimbel-search-list-title", role: "link", tabindex: -1, text: titleOf(row) }),
        (date || preview) &&
          buildElement(
            "div",
            { class: "quimbel-search-list-text" },
            date && buildElement("time", { class: "quimbel-search-list-date", text: context.formatDate(date) }),
            preview,
          ),
        (folder || fields) &&
          buildElement(
            "div",
            { class: "quimbel-search-list-more" },
            folder &&
              buildElement(
                "span",
                { class: "quimbel-search-list-folder", title: folder },
                createIcon("folder", 12),
                buildElement("span", { text: folder }),
              ),
            fields,
          ),
      ),
    ].filter((part) => part instanceof HTMLElement),
  );
  // Comes after the body is in, so that the picture stands between the text and the open button.
  if (look.showImage) addThumbnail(item, row, context, hasMedia);
  item.append(buildElement("span", { class: "quimbel-search-list-actions" }, context.createOpenButton(row)));
  return item;
}

export function titleOf(row: ViewRow): string {
  return row.title || "Untitled";
}

/** The folder of a row as seen from the one that the list is about; empty in that folder itself. */
export function shownFolder({ subdir, folder }: Pick<ViewRow, "subdir" | "folder">, base: string | null): string {
  // A subdir wins over a folder; a row with neither has an empty path.
  const path = subdir || folder || "";
  if (base === null || base === "") return path;
  // With the base Work, Work/Plans becomes Plans and Work becomes empty, while Workshop/A stays
  // whole because the slash is part of the test.
  return path === base ? "" : path.startsWith(`${base}/`) ? path.slice(base.length + 1) : path;
}

function createPreview({ attachPreview }: ListItemPorts): HTMLElement {
  const preview = buildElement("span", { class: "quimbel-search-list-preview", "data-search-list-preview": true });
  attachPreview(preview);
  return preview;
}

function createFields(row: ViewRow, definition: SearchViewDefinition, context: ListLayoutContext) {
  const { properties, showFieldLabels } = cardOptionsOf(definition);
  const fields = shownFields(row, properties, context);
  // Null instead of an empty wrapper, so that the line for folder and properties is left out when
  // it has neither.
  const element =
    fields.length === 0
      ? null
      : buildElement(
          "div",
          { class: `${PROP}s` },
          fields.map((field) => {
            const value = buildElement("span", { class: `${PROP}-value` });
            renderFieldValue(value, row, field);
            return buildElement(
              "span",
              { class: `${PROP}${field.kind ? ` ${PROP}--${field.kind}` : ""}`, title: field.label },
              showFieldLabels && buildElement("span", { class: `${PROP}-label`, text: field.label }),
              value,
            );
          }),
        );
  return { element, hasMedia: fields.some(({ kind }) => kind === "media") };
}

/** Videos that the fields already show need no picture of their own. */
function addThumbnail(item: HTMLElement, row: ViewRow, context: ListLayoutContext, skipsOutside: boolean): void {
  const cover = context.resolveCardImage(row);
  // Only an external picture gives way to media in the fields; one that is not external is shown
  // either way.
  if (!cover?.target || (skipsOutside && cover.external)) return;
  const thumbnail = buildElement("div", { class: "quimbel-search-list-thumb", "data-fit": cover.fit });
  item.classList.add(`${ITEM}--thumb`);
  item.append(thumbnail);
  // Thumbnail and class are in place before mounting, so that onUnavailable can undo both whenever
  // it is called.
  const end = mountCardCoverImage(thumbnail, cover.target, {
    dataApi: context.dataApi,
    onUnavailable: () => {
      thumbnail.remove();
      item.classList.remove(`${ITEM}--thumb`);
    },
  });
  // Tied to the item and not to the thumbnail, which may have been removed by then.
  onCardRelease(item, end);
}

function createHandle(item: HTMLElement, { startReorder }: ListItemPorts): HTMLElement {
  const label = "Drag to reorder";
  return buildElement(
    "span",
    {
      class: "quimbel-search-list-handle",
      role: "button",
      "aria-label": label,
      title: label,
      // A click on the handle must not count as pressing the item. The pointer going down is not
      // stopped, and starts the move with the whole item.
      onClick: (event) => event.stopPropagation(),
      onPointerdown: (event) => startReorder(event, item),
    },
    createIcon("drag", 14),
  );
}
