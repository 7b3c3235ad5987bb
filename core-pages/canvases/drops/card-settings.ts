/*
 * Opening a card's settings first reads the note, then builds a picker from the note's own
 * properties and the remaining definitions. Choices made there go back as patches through the
 * node's onNodePropsChange callback, while editing a property's definition only renews the node's
 * data. The opener's closure keeps the open menu and a counter, which settle what happens when
 * openings overlap.
 */
import { usualPropertyConfigPanel } from "../../../ui/editor/pane/open-property-config";
import { editPropertyOfCard } from "../../../ui/editor/pane/property-flows";
import { buildElement } from "../../../ui/kit/build-element";
import { openPopover } from "../../../ui/kit/popover";
import { showToast } from "../../../ui/kit/toast";
import { getPropertyDefinitionStore } from "../../../ui/note/properties/services";
import {
  type CardNote,
  CUSTOM_PROPERTY_PREFIX,
  cardPropertyCandidates,
} from "../../../ui/records/item-card/card-properties";
import { MAX_CARD_PREVIEW_PARAGRAPHS } from "../../../ui/records/item-card/constants";
import { normalizeCardPropertyKeys } from "../../../ui/records/item-card/item-card";
import { PropertyPicker } from "../../../ui/results/fields/property-picker";
import type { CanvasEditorInternals } from "../contracts/editor";
import type { CanvasNodeCallbacks, CardSettingsRequest } from "../contracts/node-data";

/** Opens the settings of a card beside its button: what it shows of its note. One menu at a time. */
export function createCardSettingsOpener(editor: CanvasEditorInternals): CanvasNodeCallbacks["onOpenCardSettings"] {
  let latest = 0;
  let menu: PropertyPicker | null = null;
  return (nodeId, request) => {
    // Reading is asynchronous, so a second click can overtake the first. The clicks get 1 and 2;
    // when the first read ends late, 1 is no longer the latest and its menu is not built.
    latest += 1;
    const own = latest;
    void readNote(editor, request).then((note) => {
      if (own !== latest) return;
      menu?.close();
      menu = openMenu(editor, nodeId, request, note);
    });
  };
}

async function readNote(editor: CanvasEditorInternals, { note, target }: CardSettingsRequest): Promise<CardNote> {
  // A card of something other than a note still gets a menu, filled from the definitions alone.
  if (target?.kind !== "meta") return {};
  try {
    // The definitions must be loaded before openMenu takes its snapshot. A failure is only
    // reported, and the menu opens with what the store holds.
    await getPropertyDefinitionStore().loadDefs();
  } catch {
    showToast({ message: "Could not load property definitions." });
  }
  // A note that came with the request saves the read. A failed or empty read becomes an empty
  // note, so the menu opens all the same.
  return (note as CardNote | undefined) ?? (await editor.data.get(target.id).catch(() => null)) ?? {};
}

function openMenu(
  editor: CanvasEditorInternals,
  nodeId: string,
  request: CardSettingsRequest,
  note: CardNote,
): PropertyPicker {
  const definitions = getPropertyDefinitionStore().getPropertyDefinitionsSnapshot();
  // The node is looked up at each change, not at opening, so a choice made after the card has gone
  // does nothing.
  const change = (patch: object) => editor.node(nodeId)?.data.onNodePropsChange(nodeId, { ...patch });
  const showsNote = request.target?.kind === "meta";
  const selectedKeys = normalizeCardPropertyKeys(request.cardProperties);
  const ofNote = cardPropertyCandidates({ note, definitions });
  // Definitions that the note's own candidates already cover are left out of the second list, or
  // their keys would be offered twice.
  const named = new Set(ofNote.map(({ key }) => key));
  const others = Object.entries(definitions)
    .map(
      ([name, { label }]) =>
        ({ key: `${CUSTOM_PROPERTY_PREFIX}${name}`, label: label || name, source: "custom" }) as const,
    )
    .filter(({ key }) => !named.has(key));
  return new PropertyPicker({
    trigger: request.trigger,
    // The switch between text and properties goes above the picker's own content, and only for
    // cards of notes.
    openMenu: (options, ...content) =>
      openPopover(
        { ...options, align: "end" },
        ...(showsNote ? [displayModes(request.displayMode, change)] : []),
        ...content,
      ),
    heading: "Card",
    description: "Choose what this card shows of its note.",
    items: [
      ...ofNote.map((field) => ({ ...field, onFilesHere: true })),
      ...others.map((field) => ({ ...field, definedGlobally: true })),
    ],
    selectedKeys,
    allowReorder: true,
    onSelectionChange: (cardProperties) => change({ cardProperties }),
    showFieldLabels: request.showFieldLabels,
    onShowFieldLabelsChange: (showFieldLabels) => change({ showFieldLabels }),
    ...(showsNote && {
      previewParagraphs: request.previewParagraphs,
      previewParagraphsMax: MAX_CARD_PREVIEW_PARAGRAPHS,
      onPreviewParagraphsChange: (previewParagraphs: number) => change({ previewParagraphs }),
    }),
    onEditProperty: ({ key }) => void editCardProperty(editor, nodeId, key),
  });
}

function displayModes(value: CardSettingsRequest["displayMode"], change: (patch: object) => void): HTMLElement {
  const modes = [
    ["preview", "Text"],
    ["card", "Properties"],
  ] as const;
  const buttons = modes.map(([mode, label]) =>
    buildElement("button", {
      type: "button",
      role: "radio",
      "aria-checked": String(mode === value),
      text: label,
      onClick: () => {
        // The pressed state is moved by hand, because nothing here draws the buttons again. Modes
        // and buttons share their order, so the index finds the mode of each button.
        for (const [index, button] of buttons.entries()) {
          button.setAttribute("aria-checked", String(modes[index]![0] === mode));
        }
        change({ displayMode: mode });
      },
    }),
  );
  return buildElement(
    "div",
    { class: "kit-segmented canvas-card-modes", role: "radiogroup", "aria-label": "What the card shows" },
    buttons,
  );
}

async function editCardProperty(editor: CanvasEditorInternals, nodeId: string, key: string): Promise<void> {
  // Definitions are named without the prefix that card keys carry; a key that lacks it is passed
  // on whole.
  const name = key.startsWith(CUSTOM_PROPERTY_PREFIX) ? key.slice(CUSTOM_PROPERTY_PREFIX.length) : key;
  if (!(await editPropertyOfCard(name, usualPropertyConfigPanel(editor.data)))) return;
  // The new value lies in data beside the props, so the card gets a fresh data object while its
  // settings stay as they are. Other nodes keep their identity.
  const propertyDefinitionsRevision = Date.now();
  editor.replaceNodes(
    editor
      .nodes()
      .map((node) => (node.id === nodeId ? { ...node, data: { ...node.data, propertyDefinitionsRevision } } : node)),
  );
}
