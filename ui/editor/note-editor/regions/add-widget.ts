/*
 * Offers the kinds of widget that a region's slot can show, and puts the chosen one there. The
 * picker settles with an entry of a fixed table, and that entry's `make` then gets the widget, at
 * once or after a dialog of its own. Each `make` answers with a widget or null, so the picker
 * needs to know nothing about the kinds. A new kind needs only a new entry in the table.
 */
import type { IconNode } from "lucide";
import { Calculator, ClipboardPaste, Link } from "lucide";
import { readJsonText } from "../../../../shared/json/bounds";
import { buildElement } from "../../../kit/build-element";
import { createButton } from "../../../kit/controls";
import { showConfirmDialog, showPromptDialog } from "../../../kit/dialogs";
import { createIcon, type IconName } from "../../../kit/icons";
import { openModalFrame } from "../../../kit/modal-shell";
import { normalizeLinkAddress } from "../../../note/links/link-addresses";
import { createAggregateWidgetConfig } from "../../../records/canvas/aggregate-widget";
import { NOTE_BLOCKS_BOUNDS } from "../../../records/editor/constants";
import { cloneRegionWidget, normalizeRegionWidget, type RegionWidget } from "../../../records/editor/regions";
import { createSearchWidgetConfig } from "../../../records/search/widget-config";
import { shellActions } from "../../../records/workspace/shell-actions";
import { hasPage } from "../../../records/workspace/workspace-state";
import { isWithheld } from "../../../vault/index/withheld";
import { editorVault } from "../../kit/state-values";
import type { RegionSlotContext } from "./contracts";
import { showRegionImageDialog } from "./image-dialog";
import { aggregateWidget, drawingWidget, searchWidget, widgetFromUrl } from "./new-widgets";
import { putWidget } from "./slot-transfer";

interface WidgetKind {
  readonly label: string;
  readonly icon: IconName | IconNode;
  /**
   * Left out for kinds that can be had at any time.
   */
  readonly isOffered?: () => boolean;
  /** Null when the person changed their mind. */
  make(slot: RegionSlotContext): Promise<RegionWidget | null>;
}

/**
 * The order here is the order of the buttons, and the first one offered gets the focus.
 */
const KINDS: readonly WidgetKind[] = [
  { label: "Image", icon: "image", make: showRegionImageDialog },
  {
    label: "Drawing",
    icon: "drawing",
    // A function, so that it is asked whenever the picker opens and not once when the module
    // loads.
    isOffered: () => shellActions.newNoteFromShell !== undefined && hasPage("drawing"),
    make: addNewDrawingWidget,
  },
  { label: "URL preview", icon: Link, make: askForAddress },
  { label: "Live search", icon: "search", make: async () => searchWidget(createSearchWidgetConfig()) },
  { label: "Aggregate card", icon: Calculator, make: async () => aggregateWidget(createAggregateWidgetConfig()) },
  { label: "Paste definition", icon: ClipboardPaste, make: pasteWidgetDefinition },
];

/** Lets the person choose what a slot shows, and puts it there. */
export async function addWidget(context: RegionSlotContext): Promise<void> {
  const kind = await showAddWidgetPicker();
  // `make` is handed over uncalled, which leaves it to `putWidget` when the widget is made.
  // Without a chosen kind the slot isn't touched.
  if (kind) await putWidget(context, () => kind.make(context));
}

function showAddWidgetPicker(): Promise<WidgetKind | null> {
  return new Promise((resolve) => {
    const shell = openModalFrame({ testIdPrefix: "widget-picker", onCancel: () => resolve(null) });
    shell.card.classList.add("quimbel-region-dialog", "quimbel-region-widget-picker");
    shell.titleEl.textContent = "Add widget";
    // `??` replaces only a missing answer: a kind without `isOffered` counts as true, while a
    // false from `isOffered` stays false and drops the kind.
    const items = KINDS.filter(({ isOffered }) => isOffered?.() ?? true).map((kind) =>
      buildElement(
        "button",
        {
          type: "button",
          class: "quimbel-region-picker-item",
          // The picker closes before the promise settles, because the chosen kind may open the
          // next dialog.
          onClick: () => {
            shell.close();
            resolve(kind);
          },
        },
        createIcon(kind.icon, 20),
        buildElement("span", { text: kind.label }),
      ),
    );
    shell.body.append(buildElement("div", { class: "quimbel-region-picker-items" }, items));
    shell.footer.append(createButton({ label: "Cancel", onClick: () => shell.cancel() }));
    items[0]?.focus();
  });
}

/** The dialog for new notes makes the drawing. Closed without one, it says nothing, and the slot stays as it is. */
function addNewDrawingWidget({ noteId, view }: RegionSlotContext): Promise<RegionWidget | null> {
  return new Promise((resolve) => {
    // The drawing is made private when the note that holds the slot is withheld. If there is no
    // vault or no record of the note, `isWithheld` judges an empty object instead.
    shellActions.newNoteFromShell?.({
      defaultType: "drawing",
      showInsertLinkOption: false,
      isPrivate: isWithheld(view.state.facet(editorVault)?.getFile(noteId) ?? {}),
      onCreated: ({ id }) => resolve(drawingWidget(id)),
    });
  });
}

async function askForAddress(): Promise<RegionWidget | null> {
  const answer = await showPromptDialog({
    heading: "Add a web address",
    message: "A video or a post is shown in the slot, anything else as a link.",
    placeholder: "https://",
    confirmText: "Add",
    // The same function checks the answer here and reads it below, so whatever the dialog accepts
    // also yields an address.
    validate: (text) => (normalizeLinkAddress(text) ? null : "Type the address of a page."),
  });
  const address = normalizeLinkAddress(answer);
  return address ? widgetFromUrl(address) : null;
}

async function pasteWidgetDefinition(): Promise<RegionWidget | null> {
  // A clipboard that may not be read counts as an empty one: both end in null without a message.
  const text = await navigator.clipboard.readText().catch(() => "");
  if (text.trim() === "") return null;
  const json = readJsonText(text, NOTE_BLOCKS_BOUNDS);
  // Text that can't be read as JSON within the bounds and JSON that is no widget both become null,
  // and so lead to the same message.
  const widget = json.ok ? normalizeRegionWidget(json.value) : null;
  if (widget) return cloneRegionWidget(widget);
  await showConfirmDialog({
    heading: "Could not paste widget",
    message: "The clipboard does not contain a widget definition.",
    confirmText: "OK",
  });
  // Reached only once the message has been closed; to the caller it is the same as a change of
  // mind.
  return null;
}
