import type { CanvasCardDetail, ReferenceRow } from "../../vault/references/records";
import type { OpenReference, ReferencesPanelPorts } from "./ports";
import type { PreviewLoads } from "./preview-loads";

/** What a row needs of its panel. */
export interface RowHost {
  readonly ports: ReferencesPanelPorts;
  readonly isFlat: boolean;
  readonly onOpen: OpenReference | undefined;
  readonly loads: PreviewLoads;
  /** Aborts with the panel. */
  readonly signal: AbortSignal;
  /** The panel isn't destroyed. */
  isAlive(): boolean;
  /** It is also in use. */
  isActive(): boolean;
  readonly loadDetail: ((row: ReferenceRow) => Promise<CanvasCardDetail>) | null;
}
