/*
 * Binds an open editor to one ink note and to the workspace in which it was opened. The recovery
 * scope remembers that workspace, and its `assertActive` throws once another is there or the
 * caller's check ends the work. The binding's reads and commits run this before and after they
 * wait, so a result from a former workspace isn't handed on. An editor calls `prepareEditing`
 * first, because `assertCanEdit` only looks whether this window is the writer and doesn't try to
 * become it.
 */
import type { DataLayerInternals } from "../internals";
import type { InkEditorBinding, InkRecoveryScope } from "../operations/ink";
import { isSameWorkspace } from "../workspace/workspace-context";
import { assertCanWriteInk, hasSyncConflict } from "./ink-commits";
import { claimStrayInk } from "./ink-copies";
import type { InkSources } from "./ink-sources";
import { type InkEditorEvents, watchInkOwner } from "./ink-watch";
import { acquireInkWriter, isInkWriter } from "./ink-writer";

const NOTHING = () => {};

/** Where this device keeps handwriting of the vault that isn't in its files yet. */
export function captureInkRecoveryScope(
  { deps, workspace }: DataLayerInternals,
  check: () => void = NOTHING,
): InkRecoveryScope {
  const { inkStorageIdentity } = deps;
  const { context } = workspace;
  if (!inkStorageIdentity || context.kind === "unavailable") throw new Error("Ink storage identity unavailable");
  // Whoever is writing as a shared folder gets a new key goes on, and finds later what was kept before.
  const key =
    context.kind === "personal"
      ? ["ink-v1", inkStorageIdentity, "personal"]
      : ["ink-v1", inkStorageIdentity, context.shareSpaceId, context.originVaultId];
  // The key is a JSON list rather than joined text, so its parts can't run into each other: "a"
  // and "b-c" differ from "a-b" and "c".
  const scope = {
    storageKey: JSON.stringify(key),
    // `context` is the one captured above, while `workspace.context` is read anew at each call.
    // That difference is what shows a switch.
    assertActive() {
      check();
      if (!isSameWorkspace(workspace.context, context)) throw new Error("Ink workspace changed");
    },
  };
  // A scope that is already out of date is never handed out.
  scope.assertActive();
  return Object.freeze(scope);
}

export function captureInkEditor(
  data: DataLayerInternals,
  sources: InkSources,
  events: InkEditorEvents,
  noteId: string,
  check?: () => void,
): InkEditorBinding {
  const scope = captureInkRecoveryScope(data, check);
  const { assertActive } = scope;
  return Object.freeze({
    ...scope,
    incarnation: incarnationOf(data.index.getInkPairToken(noteId)),
    async prepareEditing() {
      assertActive();
      // False means that another window may be writing. It isn't an error, unlike a workspace that
      // has changed.
      if (!(await acquireInkWriter(data))) return false;
      // What is read here need not be read again.
      const { status } = await data.readInk(noteId, { check: assertActive });
      assertActive();
      // Only a corrupt sheet leads to a search for stray handwriting. The check just before keeps
      // this from starting in a workspace that has been left.
      if (status === "corrupt") await claimStrayInk(data, noteId);
      return true;
    },
    assertCanEdit() {
      assertActive();
      // Nothing here waits, so an editor can ask right before a stroke. Each obstacle throws an
      // error of its own.
      if (!isInkWriter(data.deps.inkWriteOwner?.authority)) throw new Error("Exclusive ink writer unavailable");
      const owner = sources.resolveOwner(noteId);
      if (owner.status !== "resolved") throw new Error("Ink owner unavailable");
      if (hasSyncConflict(data, owner)) throw new Error("Resolve the ink sync conflict before editing");
      assertCanWriteInk(data, noteId, owner);
    },
    hasConflict() {
      assertActive();
      const owner = sources.resolveOwner(noteId);
      // An owner that can't be resolved gives false here, whereas `assertCanEdit` throws for it.
      return owner.status === "resolved" && hasSyncConflict(data, owner);
    },
    conflictsKnown() {
      assertActive();
      // Without a sync hook there is nothing to wait for, so conflicts count as known.
      return data.syncHook?.inkConflictsKnown ?? true;
    },
    async read(options) {
      assertActive();
      // `check` stands behind the caller's options, so they can't replace it.
      const result = await data.readInk(noteId, { ...options, check: assertActive });
      assertActive();
      return result;
    },
    async commit(request) {
      assertActive();
      // In the mode "session", commits that follow each other share one version in the history
      // instead of adding one apiece.
      const result = await data.commitInk(noteId, request, assertActive, "session");
      assertActive();
      return result;
    },
    followEditor: (flush) => events.followEditor(noteId, flush),
    watch: (listener) => watchInkOwner(data, noteId, { sources, events, assertActive }, listener),
  } satisfies InkEditorBinding);
}

/**
 * Weak, so that a name kept here doesn't hold an index entry in memory that the index has dropped.
 */
const incarnations = new WeakMap<object, string>();
let count = 0;

/** The index has another object for the note once its files have moved. */
function incarnationOf(token: object | null): string | null {
  if (!token) return null;
  const known = incarnations.get(token);
  if (known !== undefined) return known;
  // The counter is shared by all notes and never goes back: the first token becomes "entry-1", a
  // new one after a move "entry-2", and asking for the first again still gives "entry-1".
  count += 1;
  const incarnation = `entry-${count}`;
  incarnations.set(token, incarnation);
  return incarnation;
}
