/*
 * Keeps an embed in step with the locker. Each change of the locker starts a new rendering, which
 * ends the earlier preview and then shows a message or reads the note and mounts a preview of it.
 * A counter shared by the renderings and `destroy` marks the latest one, so that a slow read can't
 * write into an embed that has moved on.
 */
import { messageOf } from "../../../shared/error-message";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { describeLockedNoteError } from "../../records/locked-notes/locked-note-error";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { previewServices } from "../kit/preview/services";
import { mountMarkdownPreviewSurface } from "./preview/markdown-preview-surface";

export interface LockedTransclusionOptions {
  readonly vault: VaultDataLayer | null;
  readonly noteId: string;
  readonly title: string;
  /** The embed asks for a part, which is never opened for that alone. */
  readonly partial?: boolean;
  /** The notes around the embed, outermost first. */
  readonly embeddedIn?: readonly string[];
  readonly readOnly?: boolean;
  readonly onOpen?: () => void;
}

/** Fills an embed with a locked note: what it says while the locker is open, and a way to open it. */
export function mountLockedTransclusion(element: HTMLElement, options: LockedTransclusionOptions): { destroy(): void } {
  const { vault, noteId, title, partial = false, embeddedIn = [], readOnly = false, onOpen = () => {} } = options;
  // Without a locker the state counts as "unconfigured", and the message comes without a button.
  const locker = previewServices().locker?.() ?? null;
  let generation = 0;
  let preview: { destroy(): void } | null = null;
  const clear = () => {
    preview?.destroy();
    preview = null;
  };

  const showMessage = (text: string, button?: HTMLElement) => {
    // The empty string stands in for a missing button, because `replaceChildren` would write
    // undefined out as text.
    element.replaceChildren(buildElement("span", { class: "cm-transclusion-locked-message", text }), button ?? "");
  };

  const render = async () => {
    generation += 1;
    const mine = generation;
    clear();
    const state = locker?.getLockerStatus().state ?? "unconfigured";
    if (!locker || state !== "unlocked") {
      showMessage(`“${title}” is locked.`, locker && state === "locked" ? createUnlockButton() : undefined);
      return;
    }
    // Asked after the lock, so an embed of a part still offers to unlock while the locker is
    // closed.
    if (partial) {
      showMessage("Open this locked note to read this section.");
      return;
    }
    try {
      const { content } = await locker.readLockedNoteContent(noteId);
      // If the locker changes during the read, the counter goes from 1 to 2, and the text read by
      // rendering 1 is dropped instead of appearing over the newer state.
      if (mine !== generation) return;
      const text = buildElement("div", { class: "cm-transclusion-locked-content" });
      element.replaceChildren(text);
      preview = mountMarkdownPreviewSurface(text, {
        data: vault,
        content,
        sourceNoteId: noteId,
        embeddedIn,
        readOnly,
      });
    } catch (error) {
      // A locker that closed during the read is no failure to report.
      if (mine !== generation || (error as Error | null)?.name === "LockerNotUnlockedError") return;
      const reason = messageOf(error);
      const known = describeLockedNoteError((error as { code?: unknown } | null)?.code);
      showMessage(known ?? `Could not read this locked note: ${reason}`);
    }
  };

  const createUnlockButton = () => {
    const button = createButton({ label: "Unlock", small: true });
    button.classList.add("cm-transclusion-unlock");
    button.addEventListener("mousedown", (event) => event.stopPropagation());
    button.addEventListener("click", (event) => {
      event.preventDefault();
      event.stopPropagation();
      // The outcome isn't used here: the embed is drawn anew when the locker reports a change.
      void locker?.ensureLockerUnlocked();
    });
    return button;
  };

  const press = ({ target }: MouseEvent) => {
    // Links, buttons and the like inside the preview keep their own clicks; a click elsewhere
    // opens the note.
    if (!(target instanceof Element && target.closest("a, button, input, .md-wikilink, .md-tag-pill"))) onOpen();
  };
  element.addEventListener("click", press);
  const stopFollowing = locker?.onLockerChange(() => void render());
  // Must come after `createUnlockButton` is assigned, since the first rendering may call it at
  // once.
  void render();
  return {
    destroy() {
      // Makes a read that is still under way outdated before the embed is emptied.
      generation += 1;
      clear();
      stopFollowing?.();
      element.removeEventListener("click", press);
      element.replaceChildren();
    },
  };
}
