/*
 * Turns requests for a page into calls on the workspace and entries in the recent items. Ways to
 * notes, files and plain pages run through `shellNavigate`, which may wait for the vault, then
 * records the page and opens it in the active leaf. The assistant's ways and `sendToPage` call the
 * workspace directly, so they neither wait nor record here, and do nothing while it is null.
 */
import { CORE_PAGES, corePageOf, type PageId } from "../records/workspace/core-pages";
import type { PageParams } from "../records/workspace/layout";
import { leavesOf } from "../records/workspace/layout-tree";
import { recentItemKey, recentItemParams } from "../records/workspace/recent-items";
import type { AssistantScope, ShellActions } from "../records/workspace/shell-actions";
import type { WorkspaceState } from "../records/workspace/workspace-state";
import { nowAndOnceVaultIsOpen, onceVaultIsOpen } from "./vault-opening";
import type { ItemRecord } from "./workspace-renderer/ports";
import type { RecentItems } from "./workspace-renderer/recent-items";
import type { Workspace } from "./workspace-renderer/workspace-contract";

export interface PageNavigationPorts {
  readonly state: WorkspaceState;
  /** Null until the workspace has started. */
  workspace(): Workspace | null;
  readonly recentItems: Pick<RecentItems, "recordRecentOpen">;
  findItem(id: string): ItemRecord | null | undefined;
  closeDrawer?(): void;
  /** Answers a search in a build without a page for it. */
  findInDrawer?(query: string): void;
}

/**
 * Remembers what the workspace shows by now, however one got there: by a link, from a search, in another tab. What is
 * in front already stays as it is, as after a start.
 */
export function rememberShownPage(
  pageId: PageId,
  params: PageParams,
  { recentItems, findItem }: Pick<PageNavigationPorts, "findItem"> & { readonly recentItems: RecentItems },
): void {
  const kept = recentItemParams(pageId, params);
  if (!kept || recentItems.loadRecentItems()[0]?.key === recentItemKey(pageId, kept)) return;
  const id = itemIdOf(params);
  // Null covers two cases that the next check tells apart: a page that names no item is recorded
  // without one, an item that isn't found is not recorded.
  const meta = id === null ? null : findItem(id);
  // A note that the vault doesn't know yet has no title to be remembered by.
  if (id === null || meta) recentItems.recordRecentOpen({ pageId, params, meta });
}

/**
 * `Required` makes actions that are optional in `ShellActions` mandatory here, so leaving one out
 * of the returned object doesn't compile.
 */
type NavigationActions = Required<
  Pick<
    ShellActions,
    | "shellNavigate"
    | "sendToPage"
    | "navigateToNote"
    | "navigateToCanvas"
    | "navigateToTask"
    | "navigateToDrawing"
    | "navigateToPdf"
    | "navigateToJournalToday"
    | "navigateToTasks"
    | "navigateToSearch"
    | "openPage"
    | "openAiForScope"
    | "openAiForQuestion"
  >
>;

/** The shell's ways to a page. All of them go through `shellNavigate`, which remembers what was opened. */
export function createPageNavigation(ports: PageNavigationPorts): NavigationActions {
  const { state } = ports;

  const open: NavigationActions["shellNavigate"] = (pageId, params = {}, options) => {
    // Checked when the page is opened, not when it is asked for: an unknown page is dropped
    // silently, before anything is recorded or the drawer closes.
    if (!state.pages.some(({ id }) => id === pageId)) return;
    const kept = recentItemParams(pageId, params);
    // The first kept value is taken as the item's id, so `recentItemParams` has to put the id
    // first. With `{ noteId: "n1" }` kept, "n1" is looked up.
    const meta = kept && ports.findItem(String(Object.values(kept)[0]));
    ports.recentItems.recordRecentOpen({ pageId, params, meta });
    if (options?.closeDrawer) ports.closeDrawer?.();
    ports.workspace()?.openInActiveLeaf(pageId, params, options);
  };
  const shellNavigate: NavigationActions["shellNavigate"] = (...page) => {
    // Without a workspace, `open` would record the page but show nothing, so even a page that
    // needs no vault waits until there is one.
    const canShow = corePageOf(page[0])?.needsNoVault === true && ports.workspace() !== null;
    (canShow ? nowAndOnceVaultIsOpen : onceVaultIsOpen)(() => open(...page));
  };

  return {
    shellNavigate,
    sendToPage: (message) => ports.workspace()?.sendToActivePage(message),
    navigateToNote: (noteId) => shellNavigate("notes", { noteId }),
    navigateToCanvas: (canvasId) => shellNavigate("canvases", { canvasId }),
    navigateToTask: (noteId) => shellNavigate("notes", { noteId }),
    navigateToDrawing: (drawingId) => shellNavigate("drawing", { drawingId }),
    navigateToPdf: (pdfPath, annotationId) =>
      shellNavigate("pdf", { pdfPath, ...(annotationId !== undefined && { annotationId }) }),
    navigateToJournalToday: () => shellNavigate("journal", { focusToday: true }),
    navigateToTasks: () => shellNavigate("tasks"),
    navigateToSearch(searchQuery) {
      // `open` ignores a page that isn't in `state.pages`, so the search would be lost without
      // this check.
      if (state.pages.some(({ id }) => id === "search")) shellNavigate("search", { searchQuery });
      else ports.findInDrawer?.(searchQuery);
    },
    openPage: ({ id }) => shellNavigate(id),

    openAiForScope(given) {
      const scope = asScope(given);
      const workspace = ports.workspace();
      const root = state.workspace?.root;
      // An assistant tab is reused only for the same scope; one about another file stays as it is,
      // and a new tab opens.
      const open = root && leavesOf(root).find((leaf) => leaf.pageId === "ai" && isSameScope(leaf.params.scope, scope));
      if (!open) {
        workspace?.openInNewTab("ai", { scope });
        return;
      }
      // The leaf has to be in front first, because the message goes to whichever page is active.
      workspace?.activateLeaf(open.id);
      workspace?.sendToActivePage({ type: "navigate", scope });
    },

    openAiForQuestion({ question, scope, origin }, paneId) {
      // A question of nothing but spaces counts as none, and no pane is opened for it.
      const asked = typeof question === "string" ? question.trim() : "";
      if (!asked) return;
      const params: PageParams = {
        scope: asScope(scope),
        question: asked,
        conversationId: newConversationId(),
        origin,
      };
      const workspace = ports.workspace();
      // Activated before the page opens, so that its right-hand side is meant.
      if (paneId) workspace?.activateLeaf(paneId);
      workspace?.openPageToRight("ai", params);
    },
  };
}

function asScope(value: unknown): AssistantScope {
  // Only tells objects from other values; the fields stay unchecked. Undefined becomes `{ type:
  // "none" }`, which is how a pane without a scope matches a request without one.
  return typeof value === "object" && value !== null ? (value as AssistantScope) : { type: "none" };
}

/** A pane without a scope is about nothing in particular. */
function isSameScope(shown: unknown, wanted: AssistantScope): boolean {
  const { type, fileId } = asScope(shown);
  if (type !== wanted.type) return false;
  // File scopes match by id: "a" matches "a" but not "b". Two scopes without a subject match; a
  // type other than these two never does, even with itself.
  return type === "file" ? fileId === wanted.fileId : type === "none";
}

export function newConversationId(): string {
  // Browsers offer `randomUUID` only in secure contexts. The fallback joins the time with random
  // base-36 digits, where `slice(2)` cuts off the leading "0.".
  return crypto.randomUUID?.() ?? `ai-${Date.now()}-${Math.random().toString(36).slice(2)}`;
}

const NOTE_PARAMS = CORE_PAGES.flatMap(({ item }) => (item?.kind === "note" ? [item.param] : []));

/** The item of the vault that a pane's parameters name. */
export function itemIdOf(params: PageParams): string | null {
  // Should several parameters be set, the order of `CORE_PAGES` decides, not the order in
  // `params`. Empty strings and other types are passed over.
  const id = NOTE_PARAMS.map((param) => params[param]).find((value) => typeof value === "string" && value !== "");
  return (id as string | undefined) ?? null;
}
