/*
 * Opens the settings menu of a card after loading what it offers. Loading takes time, so requests
 * are numbered and the menu handle is shared by all cards: a newer request outdates those still
 * waiting, and its menu replaces the open one.
 */
import { editPropertyOfCard } from "../editor/pane/property-flows";
import { propertyConfigPanel } from "../editor/properties/config/property-config-panel";
import type { PopoverHandle } from "../kit/popover";
import { showToast } from "../kit/toast";
import { getPropertyDefinitionStore } from "../note/properties/services";
import { CUSTOM_PROPERTY_PREFIX, cardPropertyCandidates } from "../records/item-card/card-properties";
import type { ItemCardLook } from "../records/item-card/item-card";
import type { ItemTarget } from "../records/item-card/targets";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { openItemCardMenu } from "./card-menu";

let open: PopoverHandle | null = null;
let latest = 0;

/** Opens the settings of a card for the properties that its note has. Only the last request of all opens a menu. */
export async function openVaultCardMenu(
  data: VaultDataLayer,
  card: ItemCardLook & { readonly target: ItemTarget | null },
  trigger: HTMLElement,
  onChange: (changes: Partial<ItemCardLook>) => void,
): Promise<void> {
  const request = ++latest;
  const { target } = card;
  const store = getPropertyDefinitionStore();
  const noteId = target?.kind === "meta" ? target.id : null;
  if (noteId !== null) {
    // A failure here is only reported. The menu still opens, with the definitions that the store
    // has.
    await store.loadDefs().catch(() => showToast({ message: "Could not load property definitions." }));
  }
  // A note that can't be read counts as none, and the menu then lists no properties.
  const note = noteId === null ? null : await data.get(noteId).catch(() => null);
  // Checked after the last wait, since by now another card may have asked or the trigger may have
  // left the page.
  if (request !== latest || !trigger.isConnected) return;
  open?.close();
  open = openItemCardMenu({
    trigger,
    card,
    properties: note ? cardPropertyCandidates({ note, definitions: store.getPropertyDefinitionsSnapshot() }) : [],
    showSummaryOptions: noteId !== null,
    onChange,
    onEditProperty: ({ key }) =>
      void editPropertyOfCard(key.replace(CUSTOM_PROPERTY_PREFIX, ""), propertyConfigPanel(data)),
  });
}
