/*
 * Hands out previews of note sheets through one shared cache. A request captures an editor under
 * the caller's workspace scope, builds a key from the data layer, epoch, workspace and note, and
 * passes both to the cache. The cache reads and watches through that editor, and its listeners are
 * told by the editor's own watch as well as by a workspace subscription that they share.
 */
import type { InkEditorBinding } from "../../vault/data-layer/operations/ink";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import {
  assertWorkspaceScopeCurrent,
  subscribeWorkspaceContext,
  type WorkspaceScope,
} from "../../vault/data-layer/workspace-scope";
import type { InkPreviewHandle } from "../contracts/previews";
import { createInkPreviewCache } from "../previews/preview-cache";

export interface InkNotePreviews {
  /** Throws when no vault is open or the note can't be found. */
  acquire(noteId: string, scope: WorkspaceScope): InkPreviewHandle;
  stats(): unknown;
  close(): void;
}

/** The sheets that are only looked at: one reading serves all who show the same note. */
export function createInkNotePreviews(): InkNotePreviews {
  // Objects can't go into a JSON key, so a data layer gets a number on first use: 1, then 2. The
  // weak map doesn't keep a layer alive after its vault is gone.
  const ordinals = new WeakMap<VaultDataLayer, number>();
  let lastOrdinal = 0;
  const watchers = new Set<() => void>();
  let stopWorkspace: (() => void) | null = null;

  /** A sheet is read again when its file changes, and when another workspace opens. */
  const watch = (editor: InkEditorBinding, listener: () => void) => {
    const stop = editor.watch(listener);
    watchers.add(listener);
    // The first watcher subscribes and the last to leave unsubscribes. The set is copied because a
    // listener may add or remove watchers while it is being told.
    stopWorkspace ??= subscribeWorkspaceContext(() => {
      for (const tell of [...watchers]) tell();
    });
    return () => {
      stop();
      watchers.delete(listener);
      if (watchers.size > 0) return;
      stopWorkspace?.();
      stopWorkspace = null;
    };
  };

  const cache = createInkPreviewCache<InkEditorBinding>({
    open: (editor) => ({
      read: (options) => editor.read(options),
      watch: (listener) => watch(editor, listener),
    }),
  });

  return {
    acquire(noteId, scope) {
      const { dataLayer, epoch, workspaceKey } = scope;
      if (!dataLayer) throw new Error("No vault is open.");
      const editor = dataLayer.captureInkEditor(noteId, () => assertWorkspaceScopeCurrent(scope));
      let ordinal = ordinals.get(dataLayer);
      if (ordinal === undefined) {
        lastOrdinal += 1;
        ordinal = lastOrdinal;
        ordinals.set(dataLayer, ordinal);
      }
      return cache.acquire(JSON.stringify([ordinal, epoch, workspaceKey, noteId]), editor);
    },
    stats: () => cache.stats(),
    close: () => cache.close(),
  };
}

export const inkNotePreviews = createInkNotePreviews();
