import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import type { LinkBehavior, LinkPolicy } from "../../kit/contracts/link-policy";
import type { TransclusionTarget } from "../../kit/images/image-markup";
import type { NoteProjection } from "../projection/contracts";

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

/** What an embed needs of the text around it. */
export interface EmbedHost {
  readonly vault: VaultDataLayer | null;
  /** Hears what is pressed in the embed. */
  readonly element: HTMLElement;
  isReadOnly(): boolean;
  /** The embed has another height now. */
  onResize(): void;
  /** Fills an embed with a note, or a part of one. */
  showPart(part: EmbeddedPartOptions): EmbeddedPart;
}

export interface EmbeddedPartOptions {
  /** Shows the state, in classes and attributes. */
  readonly card: HTMLElement;
  readonly parent: HTMLElement;
  readonly projection: NoteProjection;
  readonly title: string;
  readonly request: TransclusionRequest;
  /** The notes around the embedded one, outermost first. */
  readonly ancestors: readonly string[];
  /** Where somebody goes on writing. */
  readonly caret: number;
}

export interface EmbeddedPart {
  getCaret?(): number;
  /** The note was deleted while somebody writes in it. */
  tellDeleted?(): void;
  /** Who only reads a note doesn't change another one through it. */
  setHostReadOnly?(readOnly: boolean): void;
  destroy(): void;
}
