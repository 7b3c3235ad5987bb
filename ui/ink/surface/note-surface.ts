/*
 * Mounts the general ink surface for one note and supplies what it needs from the open vault:
 * dialogs, link picking, previews and writing sessions. The workspace scope is taken once, at
 * mounting, and the callbacks that reach for ink check it before they act, so that a surface left
 * over from another workspace fails there. Dialog code is imported only when it is asked for.
 */
import { openWhenLoaded } from "../../kit/keep-typing";
import { assertWorkspaceScopeCurrent, getWorkspaceScope } from "../../vault/data-layer/workspace-scope";
import type { InkSurface, InkSurfaceOptions } from "../contracts/surface";
import { checkBookmarkName } from "../planners/bookmark-planners";
import { inkAcquisition } from "../session/ink-acquisition";
import { createInkSurface } from "./ink-surface";
import { inkNotePreviews } from "./note-previews";

/** What is given here instead of the sheet. */
export type NoteSurfaceOptions = Omit<InkSurfaceOptions, "vault" | "acquirePreview" | "acquireSession" | "hasUnsaved">;

/** Shows an ink note of the open vault, and lets people write on it if `editable`. */
export function mountInkNoteSurface(
  container: HTMLElement,
  noteId: string,
  options: NoteSurfaceOptions = {},
): InkSurface {
  const scope = getWorkspaceScope();
  const { dataLayer: vault } = scope;
  if (!vault) throw new Error("No vault is open.");
  return createInkSurface(container, {
    vault,
    confirm: (request) =>
      openWhenLoaded(import("../../kit/dialogs"), ({ showConfirmDialog }) =>
        showConfirmDialog({ ...request, danger: true }),
      ),
    askName: (request) =>
      openWhenLoaded(import("../../kit/dialogs"), ({ showPromptDialog }) =>
        showPromptDialog({ ...request, validate: checkBookmarkName }),
      ),
    links: {
      pick(request) {
        // The picker may still be open when the workspace changes, so the scope is checked at the
        // moment an id is needed. Being async, a failed check rejects the promise instead of
        // throwing at the call.
        const ensureId = async (target: string) => {
          assertWorkspaceScopeCurrent(scope);
          return vault.ensureId(target);
        };
        return openWhenLoaded(import("../dialogs/link-picker"), ({ readInkBookmarks, showInkLinkPicker }) => {
          const bookmarksOf = (target: string) => readInkBookmarks(vault, target);
          return showInkLinkPicker({ ...request, vault, sourceNoteId: noteId, bookmarksOf, ensureId });
        });
      },
    },
    ...options,
    // From here on the members follow the spread, so `options` can't replace them. Those above it
    // are defaults that `options` may override, even with an explicit undefined.
    acquirePreview() {
      assertWorkspaceScopeCurrent(scope);
      return inkNotePreviews.acquire(noteId, scope);
    },
    hasUnsaved() {
      assertWorkspaceScopeCurrent(scope);
      return inkAcquisition.hasUnsaved(inkAcquisition.capture(noteId));
    },
    acquireSession({ signal }) {
      assertWorkspaceScopeCurrent(scope);
      return inkAcquisition.acquire(inkAcquisition.capture(noteId), { signal });
    },
  });
}
