import { nextTurn } from "../../../shared/fs/next-turn";
import { isTypingKept, keepTyping } from "../../kit/keep-typing";
import { hasOpenKeyLayer } from "../../kit/key-layers";
import { takeFirstKeys } from "../../kit/startup/first-keys";
import { corePageOf } from "../../records/workspace/core-pages";
import type { PageParams, WorkspaceLayout } from "../../records/workspace/layout";
import { findLeaf } from "../../records/workspace/layout-tree";
import type { LeafMountRecord } from "../../records/workspace/leaf-mount";
import type { OpenOptions } from "../../records/workspace/page-context";
import { workspaceState } from "../../records/workspace/workspace-state";
import type { WorkspaceInternals } from "./internals";

/** Hands new parameters to the page that a pane already shows. */
export function dispatchToPage(record: LeafMountRecord, params: PageParams): void {
  if (record.isMounted) record.ctx?._dispatchNavigate?.(params);
}

/**
 * Hands parameters to a tab's page as soon as it is mounted. They are dropped when the tab was closed or shows
 * another page by then.
 */
export function deliverNavigateWhenMounted(w: WorkspaceInternals, leafId: string, params: PageParams): void {
  const record = w.mounts.get(leafId);
  if (!record) return;
  const { pageId } = record;
  const deliver = () => {
    if (w.mounts.get(leafId) === record && record.pageId === pageId) dispatchToPage(record, params);
  };
  const mounting = record.mountPromise ?? (record.isMounted ? null : w.ensureLeafMounted(leafId));
  if (mounting) void mounting.then(deliver);
  else deliver();
}

/** A page that gets the keyboard, as long as the person still looks there. */
interface Goal {
  readonly record: LeafMountRecord;
  isWanted(): boolean;
}

/** How many frames a mounted page gets to have something that can take the focus. */
const FOCUS_FRAMES = 5;

/** Puts the caret into a tab's page as soon as that is there, unless the user has gone elsewhere by then. */
export function focusLeafPage(w: WorkspaceInternals, leafId: string): void {
  const record = w.mounts.get(leafId);
  if (!record) return;
  focusPage({ record, isWanted: () => w.mounts.get(leafId) === record && w.layout.activeLeafId === leafId });
}

function focusPage(goal: Goal): void {
  const { mountPromise } = goal.record;
  const before = document.activeElement;
  if (mountPromise) void mountPromise.then(() => focusSoon(goal, before, FOCUS_FRAMES));
  else focusSoon(goal, before, FOCUS_FRAMES);
}

/** What was typed is shown to the person when the page has no caret by then, nor says that one is due. */
const CARET_PATIENCE_MS = 5000;

/** Whoever has gone on to another page must not find there what was meant for the one before. */
let leaveLast = () => {};

/** The page that somebody has gone to last. One that was asked for before it, and comes later, leaves it the keyboard. */
let goneTo: LeafMountRecord | undefined;

/** The same for a page that somebody asked for: what is typed before its caret is there waits for it. */
export function goToLeafPage(w: WorkspaceInternals, leafId: string): void {
  const record = w.mounts.get(leafId);
  goToPage(w, record, () => w.mounts.get(leafId) === record && w.layout.activeLeafId === leafId);
}

export function goToFloatingPage(w: WorkspaceInternals, floatId: string): void {
  const record = w.floats.mountOf(floatId);
  goToPage(w, record, () => w.floats.mountOf(floatId) === record);
}

/**
 * Makes a layout current and goes to the page that is active there. Whoever opens, moves or splits off a page for a person
 * does it by this: the next letter belongs where they look.
 */
export function showPage(w: WorkspaceInternals, layout: WorkspaceLayout, { keepsFocus }: OpenOptions = {}): void {
  if (layout !== w.layout) w.applyWorkspaceLayout(layout);
  if (!keepsFocus) goToLeafPage(w, layout.activeLeafId);
}

function goToPage(w: WorkspaceInternals, record: LeafMountRecord | undefined, isShown: () => boolean): void {
  leaveLast();
  leaveOtherPages(w, record);
  goneTo = record;
  if (!record) return;
  focusPage({ record, isWanted: () => goneTo === record && isShown() });
  if (!corePageOf(record.pageId)?.takesText || isTypingKept() || hasOpenKeyLayer()) return;
  if (record.mountPromise || !hasCaret(record)) void keepTypingFor(record);
}

/** Nobody has asked for the page that a start shows, so it has to wait until it can tell who has gone elsewhere meanwhile. */
export async function enterFirstPage(w: WorkspaceInternals, leafId: string): Promise<void> {
  const record = w.mounts.get(leafId);
  await record?.mountPromise;
  const leaf = findLeaf(w.layout.root, leafId);
  if (!record || !leaf || w.layout.activeLeafId !== leafId) return;
  // Without a note or a vault there is a button, which a blank between two words would press.
  const isText =
    corePageOf(leaf.pageId)?.takesText === true && (leaf.pageId !== "notes" || leaf.params["noteId"] !== undefined);
  if (takeFirstKeys(isText && workspaceState.vaultReady)) goToLeafPage(w, leafId);
}

/** A dialog that opens before the new page has the focus would give it back to the old one, and with it the pane. */
function leaveOtherPages(w: WorkspaceInternals, next: LeafMountRecord | undefined): void {
  const focused = document.activeElement;
  for (const record of [...w.mounts.values(), ...w.floats.mounts()]) {
    if (record !== next && focused instanceof HTMLElement && record.container.contains(focused)) focused.blur();
  }
}

async function keepTypingFor(record: LeafMountRecord): Promise<void> {
  const before = document.activeElement;
  const handOver = keepTyping();
  let isLeft = false;
  const leave = () => {
    isLeft = true;
    handOver(false);
  };
  leaveLast = leave;
  try {
    await record.mountPromise;
    const until = performance.now() + CARET_PATIENCE_MS;
    const mayCome = () => performance.now() < until || record.container.querySelector("[data-caret-due]") !== null;
    while (!isLeft && !hasCaret(record) && record.container.isConnected && mayCome()) {
      await new Promise(requestAnimationFrame);
      if (!isLeft && isWritingElsewhere(record, before)) leave();
    }
    // Some pages place their caret right after they took the focus.
    await nextTurn();
  } finally {
    if (!isLeft) handOver(hasCaret(record));
    if (leaveLast === leave) leaveLast = () => {};
  }
}

/** Somebody went on to a field by a key. */
function isWritingElsewhere({ container }: LeafMountRecord, before: Element | null): boolean {
  const now = document.activeElement;
  if (!now || now === before || container.contains(now) || hasOpenKeyLayer()) return false;
  return now.matches('input, textarea, [contenteditable="true"]');
}

/** A page that is still on the way to another place, as to another day, has the focus where it was before. */
function hasCaret({ container }: LeafMountRecord): boolean {
  const now = document.activeElement;
  return now !== null && now !== container && container.contains(now) && !now.closest("[data-caret-due]");
}

function focusSoon(goal: Goal, before: Element | null, frames: number): void {
  const { record } = goal;
  if (!goal.isWanted()) return;
  // What is typed into a dialog that was opened meanwhile must not end up in a note.
  const isCovered = hasOpenKeyLayer();
  if (record.instance?.focus && !isCovered) record.instance.focus();
  else if (frames > 0) {
    requestAnimationFrame(() => focusSoon(goal, before, frames - 1));
    return;
  }
  const isFree = () => {
    const now = document.activeElement;
    return (now === before || now === document.body) && !record.container.contains(now) && !hasOpenKeyLayer();
  };
  if (!isFree()) return;
  // The focus has all laid out that the page just drew, which is a task of its own.
  void nextTurn().then(() => {
    if (!goal.isWanted() || !isFree()) return;
    record.instance?.focus?.();
    if (isFree()) waitInPage(record);
  });
}

/** A page that has nothing to focus yet takes the keys itself, and hands them on with what it draws next. */
function waitInPage(record: LeafMountRecord): void {
  const { container } = record;
  const drawn = new MutationObserver(() => {
    if (document.activeElement === container) record.instance?.focus?.();
  });
  container.tabIndex = -1;
  container.focus({ preventScroll: true });
  drawn.observe(container, { childList: true, subtree: true });
  container.addEventListener(
    "focusout",
    () => {
      drawn.disconnect();
      container.removeAttribute("tabindex");
    },
    { once: true },
  );
}
