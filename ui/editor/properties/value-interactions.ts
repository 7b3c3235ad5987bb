import { requestHoverDismiss, requestHoverFloat } from "../../kit/note-open-button";
import { createHoverWikilinkCallback, installLinkHover } from "../kit/interactions/link-hover";
import { installPreviewInteractions } from "../kit/interactions/preview-interactions";
import type { AssetVault } from "../kit/open-asset";
import type { HoverWikilink } from "./contracts";

const showInWorkspace = createHoverWikilinkCallback(requestHoverFloat, requestHoverDismiss);

/** Lets the links and tags of a shown value be pressed, and shows what links lead to. The answer takes that back. */
export function installValueInteractions(
  root: HTMLElement,
  options: {
    readonly vault: AssetVault | null;
    readonly sourceNoteId?: string;
    readonly onHoverWikilink?: HoverWikilink;
  },
): () => void {
  const { vault, sourceNoteId = "", onHoverWikilink } = options;
  const leavePresses = installPreviewInteractions(root, { vault, sourceNoteId });
  if (!onHoverWikilink) {
    const leaveHover = installLinkHover(root, showInWorkspace);
    return () => {
      leavePresses();
      leaveHover();
    };
  }
  const hover = (event: MouseEvent) => {
    const link = event.target instanceof Element ? event.target.closest<HTMLElement>(".md-wikilink") : null;
    if (link && !link.contains(event.relatedTarget as Node | null)) onHoverWikilink(link, event);
  };
  root.addEventListener("mouseover", hover);
  return () => {
    leavePresses();
    root.removeEventListener("mouseover", hover);
  };
}

/** Follows the first link of a value, for whoever has no pointer. False when it has none. */
export function followFirstLink(root: HTMLElement): boolean {
  const link = root.querySelector(".md-wikilink");
  // Links answer to presses, in values as in notes.
  link?.dispatchEvent(new MouseEvent("mousedown", { bubbles: true, cancelable: true }));
  return link !== null;
}

/** Whoever just types on a value means that value: what edits it takes the focus before the letter arrives. */
export function isLetterKey({ key, ctrlKey, metaKey, altKey, isComposing }: KeyboardEvent): boolean {
  return key.length === 1 && key !== " " && !ctrlKey && !metaKey && !altKey && !isComposing;
}

/** The keys that follow a link instead of editing the field. */
export function isFollowKey(event: KeyboardEvent): boolean {
  return event.key === "Enter" && (event.ctrlKey || event.metaKey);
}
