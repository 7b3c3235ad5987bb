import type { LinkBehavior, LinkPolicy } from "../../kit/contracts/link-policy";
import type { TransclusionTarget } from "../../kit/images/image-markup";

/** Where an embed stands. */
export interface TransclusionPlace {
  readonly hostNoteId: string | null;
  /** 0 in the note itself. */
  readonly depth: number;
  /** The notes around the one that holds the embed, outermost first. */
  readonly ancestors: readonly string[];
  readonly linkPolicy: LinkPolicy | null;
}

export interface TransclusionRequest extends TransclusionPlace {
  readonly reference: TransclusionTarget;
  /** What the workspace says about the target; null where it has no say. */
  readonly behavior: LinkBehavior | null;
}
