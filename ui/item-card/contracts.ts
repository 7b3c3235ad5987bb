import type { LinkData } from "../editor/kit/preview/ports";
import type { DrawingScene } from "../records/drawing/scene";
import type { ItemTarget } from "../records/item-card/targets";
import type { NoteRecord } from "../vault/data-layer/operations/notes";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import type { NoteMeta } from "../vault/index/records";

interface Cancellable {
  readonly signal?: AbortSignal;
}

/** What cards read of the vault. Every operation may be absent. */
export interface ItemCardDataApi extends Pick<LinkData, "getAssetUrl"> {
  /** For the texts of notes. */
  readonly vault?: VaultDataLayer;
  getMetaById?(id: string): NoteMeta | null;
  /** The same once the index has caught up. */
  ensureMetaById?(id: string, options?: Cancellable): Promise<NoteMeta | null>;
  /** For a note that isn't there any more. */
  titleOfDeleted?(id: string): Promise<string | null>;
  get?(id: string, options?: Cancellable): Promise<NoteRecord | null>;
  getDrawing?(id: string, options?: Cancellable): Promise<DrawingScene>;
  readFileBytes?(path: string, options?: Cancellable): Promise<Uint8Array | null>;
  /** Null when there is no such file. */
  statFile?(path: string, options?: Cancellable): Promise<unknown>;
  subscribe?(target: ItemTarget | null, listener: () => void): () => void;
  /** Another number whenever the target has changed. */
  getRevision?(target: ItemTarget | null): number;
}

/** What a card shows, as far as it is loaded. */
export interface ItemCardData {
  readonly loading: boolean;
  readonly missing: boolean;
  readonly meta: NoteMeta | null;
  /** What a note or file was called that is gone. */
  readonly deletedTitle: string | null;
  /** With the text, when the card shows some of it. */
  readonly note: NoteRecord | null;
  readonly assetUrl: string | null;
  /** Belongs to the card, and ends with what it shows. */
  readonly pdfUrl: string | null;
  readonly drawingSvg: SVGSVGElement | null;
  readonly ink: boolean;
}
