import type { InkPair } from "../records/note-paths";
import type { InkAttachmentSuffix } from "../records/trash";

/** A change of place of an ink note, with every byte that it moves, so that it can be finished after a crash. */
export interface InkPairPlan {
  readonly operationId: string;
  readonly noteId: string;
  readonly kind: "move" | "trash" | "restore";
  readonly source: InkPair;
  readonly destination: InkPair;
  readonly expectedLifecycleRevision: string;
  /**
   * 1 copies every file and then deletes the old ones. 2 does the same, but first deletes a file whose new name is its
   * old one to the file system. 3, for the trash alone, renames files whose content stays.
   */
  readonly planVersion: 1 | 2 | 3;
  readonly wrapperBefore: Uint8Array;
  readonly wrapperAfter: Uint8Array;
  readonly inkBefore: Uint8Array;
  readonly attachments: readonly InkPairAttachment[];
}

export interface InkPairAttachment {
  readonly suffix: InkAttachmentSuffix;
  readonly bytes: Uint8Array;
}
