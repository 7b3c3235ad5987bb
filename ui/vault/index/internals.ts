import type { IVaultFs } from "../../../shared/fs/types";
import type { LinkIndex } from "../../note/links/ports";
import type { IndexChangeBatch } from "./changes";
import type { FileFamilies } from "./file-families";
import type { OwnWrites } from "./own-writes";
import type { NoteMeta } from "./records";
import type { IndexStore } from "./store";

/** What the operations of the index share. Each family of them is a module of functions that take this. */
export interface IndexInternals {
  readonly store: IndexStore;
  readonly links: LinkIndex<NoteMeta>;
  readonly families: FileFamilies;
  readonly ownWrites: OwnWrites;
  /** The storage that was scanned or loaded last. */
  fs: IVaultFs | null;
  /** The bytes of the index file, on their way for the next load. */
  fetched: { readonly fs: IVaultFs; readonly bytes: Promise<Uint8Array> } | null;
  /** Whoever hears of changes asks for the links to what changed, so many files are only entered after this. */
  readLinks(): Promise<void>;
  commit(batch: IndexChangeBatch): void;
  scheduleSave(): void;
}
