import { parseFrontmatter } from "../../../note/text/frontmatter-reader";
import { buildElement } from "../../../shell/kit/build-element";
import { getWorkspaceScope } from "../../../vault/data-layer/workspace-scope";
import { notePath } from "../../../vault/index/path-rules";
import type { NoteMeta } from "../../../vault/index/records";
import type { TransclusionTarget } from "../../kit/images/image-markup";
import { resolveNoteProjection } from "../../kit/projection/note-projection";
import { mountMarkdownPreviewSurface } from "../preview/markdown-preview-surface";
import { embeddedPartOf, transclusionMessage } from "./transclusion-message";

export interface BareFileOptions {
  readonly file: NoteMeta;
  readonly reference: TransclusionTarget;
  /** The notes around the embed, outermost first. */
  readonly embeddedIn: readonly string[];
  readonly readOnly: boolean;
  readonly signal: AbortSignal;
  /** Somebody wants to write in the text. */
  readonly onPress: (event: MouseEvent) => void;
}

/**
 * Shows a Markdown file that is no note yet. Only writing makes it one: that changes the file, and to look at it
 * must not.
 */
export async function showBareFile(element: HTMLElement, options: BareFileOptions): Promise<void> {
  const { file, reference, embeddedIn, readOnly, signal, onPress } = options;
  const { dataLayer: data } = getWorkspaceScope();
  const bytes = await data?.readFile(notePath(file));
  if (signal.aborted) return;
  const { content } = parseFrontmatter(new TextDecoder().decode(bytes));
  const part = resolveNoteProjection(content.replace(/\r\n?/g, "\n"), embeddedPartOf(reference));
  if (part.status !== "resolved") {
    element.replaceChildren(transclusionMessage(reference, part));
    return;
  }
  // A press takes the focus from the note around. Else its caret comes to the embed's line when this text gives way to
  // an editor, and there the embed is shown as its source.
  const text = buildElement("div", { class: "cm-transclusion-text", tabindex: -1 });
  text.addEventListener("click", (event) => {
    const { target } = event;
    if (!(target instanceof Element && target.closest("a, button, input, .md-wikilink, .md-tag-pill"))) onPress(event);
  });
  element.replaceChildren(text);
  const preview = mountMarkdownPreviewSurface(text, {
    content: part.visibleText,
    data,
    sourceNoteId: file.id,
    embeddedIn,
    readOnly,
    hideBlockAnchors: true,
  });
  signal.addEventListener("abort", () => preview.destroy(), { once: true });
}
