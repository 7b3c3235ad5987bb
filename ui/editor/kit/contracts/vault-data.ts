import type { WorkspacePolicy } from "../../../vault/data-layer/workspace/workspace-context";
import type { LinkData } from "../preview/ports";

/** What the editor's commands ask of the open vault. As with links, every operation may be missing. */
export interface EditorVaultData extends LinkData {
  /** An address under which the window can show a file. */
  getAssetUrl?(reference: string, options?: { readonly sourceNoteId?: string }): Promise<string | null>;
  /** Where files can lie. */
  readonly workspacePolicy?: Pick<WorkspacePolicy, "roots">;
  /** Stores a file. A name without a folder goes to the vault's folder for attachments. */
  saveAsset?(path: string, file: Blob): Promise<unknown>;
  /** The places that people gave files in the navigation. */
  getFilePlacements?(): Promise<{ readonly links?: readonly { readonly id: string; readonly target?: unknown }[] }>;
  statFile?(path: string): Promise<{ readonly kind: string } | null>;
  /** What the note's blocks file holds, or null without one. */
  getNoteBlocks?(noteId: string): Promise<unknown>;
  /** Changes the blocks from what their file holds at that moment. Null leaves it. */
  reviseNoteBlocks?(
    noteId: string,
    revise: (stored: unknown) => unknown,
    options: { readonly source: string },
  ): Promise<unknown>;
  /** Calls after each write of the note's blocks file, also by other programs. */
  onNoteBlocksChange?(noteId: string, listener: () => void): () => void;
}
