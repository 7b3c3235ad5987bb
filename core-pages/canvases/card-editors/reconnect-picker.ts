import { messageOf } from "../../../shared/error-message";
import { asPlainObject } from "../../../shared/json/values";
import {
  BlockPicker,
  type BlockPickerHandle,
  type BlockPickerOptions,
} from "../../../ui/editor/kit/block-links/block-picker";
import type { BlockPickerItem } from "../../../ui/editor/kit/block-links/block-picker-items";
import { buildElement } from "../../../ui/kit/build-element";
import { showToast } from "../../../ui/kit/toast";
import { normalizeCanvas } from "../../../ui/records/canvas/normalize";
import type { CanvasDocument } from "../../../ui/records/canvas/types";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import { cleanMarkdownLine } from "../drops/clean-markdown-line";
import "./card-editors.css";

/** Asks the open canvas to lead a card to another block. Sent from its board, and heard on the document. */
export const CANVAS_BLOCK_RECONNECT = "quimbel:canvas-block-reconnect";

export type ReconnectData = Pick<VaultDataLayer, "ensureBlockAnchor" | "resolveBlock" | "reviseCanvas">;

export type PickedBlock = Pick<BlockPickerItem, "noteId" | "noteTitle" | "noteSubdir" | "block">;

/** The block that a card is to show from now on. */
export interface ReconnectTarget extends PickedBlock {
  readonly blockId: string;
  readonly lastKnownText: string;
}

export interface ReconnectRequest {
  readonly canvasId: string;
  readonly nodeId: string;
  readonly target?: unknown;
  readonly mode?: unknown;
  readonly lastKnownText?: string;
}

/** A picked block with the anchor by which cards find it, which is written into its note when it has none. */
export async function resolvePickedReconnectTarget(pick: PickedBlock, data: ReconnectData): Promise<ReconnectTarget> {
  const { noteId, noteTitle, noteSubdir, block } = pick;
  if (!noteId) throw new TypeError("resolvePickedReconnectTarget: pick.noteId is required");
  if (!block) throw new TypeError("resolvePickedReconnectTarget: pick.block is required");
  const blockId = block.anchorId || (await data.ensureBlockAnchor(noteId, block));
  const resolved = await data.resolveBlock(noteId, blockId).catch(() => null);
  const lastKnownText = cleanMarkdownLine((resolved ?? block).text);
  return { noteId, noteTitle, noteSubdir: noteSubdir ?? "", block, blockId, lastKnownText };
}

/** Leads a card of a stored canvas to another block. What else the canvas holds stays, also what was just added to it. */
export async function reconnectCanvasBlockReference(
  { canvasId, nodeId, mode }: Pick<ReconnectRequest, "canvasId" | "nodeId" | "mode">,
  { noteId, blockId, lastKnownText }: Pick<ReconnectTarget, "noteId" | "blockId" | "lastKnownText">,
  data: ReconnectData,
): Promise<CanvasDocument> {
  if (!canvasId) throw new TypeError("reconnectCanvasBlockReference: canvasId is required");
  if (!nodeId) throw new TypeError("reconnectCanvasBlockReference: nodeId is required");
  let written: CanvasDocument | null = null;
  await data.reviseCanvas(
    canvasId,
    (stored) => {
      const canvas = normalizeCanvas(stored);
      if (!canvas.nodes.some(({ id }) => id === nodeId)) throw new Error(`Canvas node not found: ${nodeId}`);
      const nodes = canvas.nodes.map((node) =>
        node.id === nodeId
          ? { ...node, props: { ...node.props, ...reconnectedProps({ noteId, blockId, lastKnownText }, mode) } }
          : node,
      );
      written = normalizeCanvas({ ...canvas, nodes });
      return written;
    },
    { source: "canvas-reconnect" },
  );
  return written!;
}

/** The props of a card that change when it is led to another block. */
export function reconnectedProps(
  { noteId, blockId, lastKnownText }: Pick<ReconnectTarget, "noteId" | "blockId" | "lastKnownText">,
  mode?: unknown,
) {
  return {
    target: { kind: "block", id: noteId, blockId },
    ...(mode !== undefined && { mode: mode === "section" ? "section" : "paragraph" }),
    lastKnownText,
  };
}

export interface ReconnectPickerOptions {
  /** The note in which the person looks first; the whole vault without one. */
  readonly targetNoteId?: string | null;
  readonly lastKnownText?: string;
  readonly heading?: string;
  readonly initialQuery?: string;
  readonly data: VaultDataLayer;
  readonly picker?: (options: BlockPickerOptions) => BlockPickerHandle;
  readonly onReconnect: (target: ReconnectTarget, pick: PickedBlock) => unknown;
  readonly onError?: (error: unknown) => void;
}

/** Lets a person choose the block that a reference should lead to: in its note first, then in the whole vault. */
export function openReconnectBlockPicker(options: ReconnectPickerOptions): Pick<BlockPickerHandle, "close"> {
  const { targetNoteId = null, lastKnownText = "", picker = BlockPicker, data, onReconnect } = options;
  const { heading = "Reconnect missing block", initialQuery = "", onError = showFailure } = options;
  let isClosed = false;
  let current = open(targetNoteId ? "note" : "vault");

  function open(scope: "note" | "vault"): BlockPickerHandle {
    const isInNote = scope === "note";
    const handle = picker({
      dataModule: data,
      noteId: isInNote ? targetNoteId : null,
      scope,
      heading,
      message: isInNote
        ? "Choose the block this reference should point to."
        : "Search the vault for the block this reference should point to.",
      initialQuery,
      async onPick(pick) {
        try {
          await onReconnect(await resolvePickedReconnectTarget(pick, data), pick);
        } catch (error) {
          onError(error);
        }
      },
    });
    decorateReconnectPicker(handle.element, {
      lastKnownText,
      showVaultFallback: isInNote,
      onVaultFallback() {
        if (isClosed) return;
        current.close();
        current = open("vault");
      },
    });
    return handle;
  }

  return {
    close() {
      isClosed = true;
      current.close();
    },
  };
}

export interface ReconnectDecoration {
  readonly lastKnownText: string;
  readonly showVaultFallback: boolean;
  readonly onVaultFallback: () => void;
}

/** Shows in a block picker what the missing block said, and offers to look in the whole vault. */
export function decorateReconnectPicker(element: HTMLElement | null, decoration: ReconnectDecoration): void {
  const inside = ".quimbel-block-picker-dialog";
  const dialog = element?.matches(inside) ? element : element?.querySelector<HTMLElement>(inside);
  const search = dialog?.querySelector(".quimbel-block-picker-search");
  const actions = dialog?.querySelector(".quimbel-block-picker-actions");
  const { lastKnownText, showVaultFallback, onVaultFallback } = decoration;
  if (lastKnownText && search && !dialog?.querySelector(".quimbel-reconnect-reference")) {
    search.before(
      buildElement(
        "div",
        { class: "quimbel-reconnect-reference" },
        buildElement("small", { text: "Last known text" }),
        buildElement("p", { text: lastKnownText }),
      ),
    );
  }
  if (showVaultFallback && actions && !actions.querySelector(".quimbel-reconnect-vault-search")) {
    actions.prepend(
      buildElement("button", {
        type: "button",
        class: "kit-button quimbel-reconnect-vault-search",
        text: "Search vault",
        onClick: (event: MouseEvent) => {
          event.preventDefault();
          event.stopPropagation();
          onVaultFallback();
        },
      }),
    );
  }
}

export interface ReconnectPorts extends Pick<ReconnectPickerOptions, "data" | "picker" | "onError"> {
  /** Writes the card's new target. A canvas that is open does it on its board; any other in its file. */
  readonly reconnect?: (request: ReconnectRequest, target: ReconnectTarget) => unknown;
}

/** Asks for the block that one card should show, and leads the card there. */
export function startCanvasBlockReconnect(request: ReconnectRequest, ports: ReconnectPorts): void {
  const { data, reconnect, ...others } = ports;
  const target = asPlainObject(request.target);
  openReconnectBlockPicker({
    ...others,
    data,
    targetNoteId: target["kind"] === "block" && typeof target["id"] === "string" ? target["id"] : null,
    lastKnownText: request.lastKnownText ?? "",
    onReconnect: (found) =>
      reconnect ? reconnect(request, found) : reconnectCanvasBlockReference(request, found, data),
  });
}

/** Hears the requests of cards until the answer is called. `accepts` leaves those of other boards alone. */
export function installCanvasBlockReconnectListener(
  ports: ReconnectPorts & { readonly accepts?: (board: EventTarget | null) => boolean },
): () => void {
  const { accepts = () => true, onError = showFailure } = ports;
  const listen = (event: Event) => {
    if (!accepts(event.target)) return;
    const request = asPlainObject((event as CustomEvent).detail) as unknown as ReconnectRequest;
    try {
      startCanvasBlockReconnect(request, ports);
    } catch (error) {
      onError(error);
    }
  };
  document.addEventListener(CANVAS_BLOCK_RECONNECT, listen);
  return () => document.removeEventListener(CANVAS_BLOCK_RECONNECT, listen);
}

function showFailure(error: unknown): void {
  showToast({ message: `The card could not be reconnected: ${messageOf(error)}` });
}
