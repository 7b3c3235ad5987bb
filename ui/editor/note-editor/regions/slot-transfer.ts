import { messageOf } from "../../../../shared/error-message";
import { isWebScheme, readOpeningScheme } from "../../../../shared/links/link-schemes";
import { showToast } from "../../../kit/toast";
import type { RegionWidget } from "../../../records/editor/regions";
import { readVaultDragItems, VAULT_DRAG_TYPE, type VaultDragItem } from "../../../records/navigation/vault-drag";
import { draggedVaultFilePath, imageFilesFromTransfer } from "../../kit/paste/transfers";
import { filterVaultDragTargets, resolveVaultDragTargets } from "../../kit/paste/vault-drag-targets";
import { isImageTarget } from "../../kit/preview/asset-links";
import { editorVault } from "../../kit/state-values";
import type { RegionSlotContext } from "./contracts";
import { drawingWidget, imageWidget, saveRegionImage, widgetFromUrl } from "./new-widgets";

/** Makes a widget of what was dropped or pasted; null when the person changed their mind. */
type MakeWidget = () => Promise<RegionWidget | null>;

/** Lets a slot take images, drawings and web addresses. */
export function attachSlotDropTargets(slot: HTMLElement, context: RegionSlotContext): void {
  slot.addEventListener("dragover", (event) => {
    // What is dragged can't be read before it is dropped.
    if (!isTakenBySlots(event.dataTransfer) || isInSearch(event)) return;
    event.preventDefault();
    event.stopPropagation();
    event.dataTransfer!.dropEffect = "copy";
  });
  slot.addEventListener("drop", (event) => {
    if (!isInSearch(event)) accept(event, event.dataTransfer, context);
  });
  slot.addEventListener("paste", (event) => {
    if (document.activeElement === slot) accept(event, event.clipboardData, context);
  });
  slot.addEventListener("focus", () => {
    // What is pasted goes to the selection, which else stays in the text.
    getSelection()?.collapse(slot, 0);
  });
}

/** Rows and cards of a live search are dragged within it. */
function isInSearch({ target }: Event): boolean {
  return target instanceof Element && target.closest(".quimbel-search") !== null;
}

function isTakenBySlots(transfer: DataTransfer | null): boolean {
  return [VAULT_DRAG_TYPE, "Files", "text/uri-list"].some((type) => transfer?.types.includes(type));
}

function accept(event: Event, transfer: DataTransfer | null, context: RegionSlotContext): void {
  const make = readSlotTransfer(transfer, context);
  if (!make) return;
  event.preventDefault();
  event.stopPropagation();
  void putWidget(context, make);
}

/** Puts a new widget into a slot, and says when it can't be made. */
export async function putWidget(context: RegionSlotContext, make: MakeWidget): Promise<void> {
  try {
    const widget = await make();
    if (widget) await context.setWidget(widget);
  } catch (error) {
    showToast({ message: messageOf(error) });
  }
}

/** A transfer is empty once its event is over, so all of it is read at once. */
export function readSlotTransfer(transfer: DataTransfer | null, slot: RegionSlotContext): MakeWidget | null {
  if (!transfer) return null;
  const items = filterVaultDragTargets(readVaultDragItems(transfer));
  if (items.length > 0) return () => widgetFromItems(items, slot);
  const path = draggedVaultFilePath(transfer);
  if (path && isImageTarget(path)) return async () => imageWidget(path);
  const [image] = imageFilesFromTransfer(transfer);
  if (image) return () => saveRegionImage(image, slot);
  const [address = ""] = (transfer.getData("text/uri-list") || transfer.getData("text/plain")).trim().split(/\r?\n/);
  const isAddress = isWebScheme(readOpeningScheme(address)) && !/\s/.test(address) && URL.canParse(address);
  return isAddress ? async () => widgetFromUrl(address) : null;
}

async function widgetFromItems(
  items: readonly VaultDragItem[],
  { view }: RegionSlotContext,
): Promise<RegionWidget | null> {
  const vault = view.state.facet(editorVault);
  const { targets } = await resolveVaultDragTargets(items, {
    getMetaById: (id) => vault?.getFile(id),
    getFilePlacements: async () => (await vault?.getFilePlacements()) ?? {},
    statFile: async (path) => (await vault?.statFile(path)) ?? null,
  });
  for (const target of targets) {
    if (target.kind === "asset" && isImageTarget(target.path)) return imageWidget(target.path);
    if (target.kind === "meta" && vault?.getFile(target.id)?.type === "drawing") return drawingWidget(target.id);
  }
  throw new Error("A slot takes images, drawings and web addresses.");
}
