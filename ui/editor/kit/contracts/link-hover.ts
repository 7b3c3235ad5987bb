import type { AnchorRect, HoverFloatOptions } from "../../../records/workspace/page-context";
import type { WikilinkClickDetail } from "../preview/wikilinks";

/** What a link under the pointer leads to. `name` is the target without its heading or block. */
export type HoverPayload =
  | string
  | { readonly kind: "pdf"; readonly pdfPath: string; readonly annotationId?: string }
  | {
      readonly kind?: undefined;
      readonly name?: string;
      readonly target: string;
      readonly raw: string;
      readonly sourceNoteId?: string;
    }
  | (WikilinkClickDetail & { readonly name?: string });

/** Shows what a link leads to beside it. */
export interface HoverCallback {
  (payload: HoverPayload, anchorRect: AnchorRect): void;
  /** The pointer has left the link. */
  _scheduleTopDismiss?(): void;
}

/** Opens a preview of the note or file that a title and the options name. */
export type OpenHoverFloat = (title: string, anchorRect: AnchorRect, options: HoverFloatOptions) => void;
