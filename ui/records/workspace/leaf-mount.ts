import type { PageId } from "./core-pages";
import type { PageParams } from "./layout";
import type { NavSnapshot, PageContext, PageInstance, PageModule } from "./page-context";
import type { PagePlace } from "./page-place";

/** One step of a pane's history. */
export interface NavEntry {
  readonly page: PageId;
  readonly params: PageParams | null;
  /** Where the person was in the page when they left it. */
  readonly place?: PagePlace;
}

/**
 * What one pane of the workspace shows and where it has been. It lives as long as the pane; a change of page is
 * an unmount followed by a mount in the same record.
 */
export interface LeafMountRecord {
  readonly container: HTMLElement;
  /** Tells where the person is in the page now. */
  readonly follower: { take(): PagePlace };
  module: PageModule | null;
  instance: PageInstance | null;
  ctx: PageContext | null;
  pageId: PageId;
  /** Whether a page stands in the pane, or what it shows in place of one that failed. */
  isMounted: boolean;
  navHistory: NavEntry[];
  navIndex: number;
  /** True while a step back or forward is being applied: such a step records nothing. */
  navigatingHistory: boolean;
  /** What the next mount gets as its `initialParams`. */
  pendingNav: PageParams | null;
  mountPromise: Promise<void> | null;
  /** Advanced by every unmount. A mount that began under an older one destroys its own result. */
  mountGeneration: number;
  navSnapshotProvider?: (() => NavSnapshot | null | undefined) | null;
}
