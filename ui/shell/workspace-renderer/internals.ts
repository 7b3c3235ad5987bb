import type { PageEntry, PageId } from "../../records/workspace/core-pages";
import type { PageParams, WorkspaceLayout } from "../../records/workspace/layout";
import type { LeafMountRecord } from "../../records/workspace/leaf-mount";
import type { WorkspacePorts } from "./ports";

/** What the families of workspace operations share: the layout, the mounted pages, and the ways to change them. */
export interface WorkspaceInternals {
  readonly ports: WorkspacePorts;
  readonly pages: readonly PageEntry[];
  readonly layout: WorkspaceLayout;
  readonly mounts: ReadonlyMap<string, LeafMountRecord>;
  readonly floats: {
    /** Takes a floating page down, so that the next drawing mounts it anew. */
    destroyView(floatId: string): void;
    mountOf(floatId: string): LeafMountRecord | undefined;
    mounts(): readonly LeafMountRecord[];
    /** Lets hover previews go: the user opened something. */
    giveWay(): void;
  };
  /** Makes a layout current, draws it and stores it. */
  applyWorkspaceLayout(layout: WorkspaceLayout): void;
  /** Starts a tab's mount when it has none; gives the one under way. */
  ensureLeafMounted(leafId: string): Promise<void> | null;
  /** Takes down what a tab shows and mounts another page in its place. */
  remountLeaf(leafId: string, pageId: PageId, params: PageParams | null): void;
}
