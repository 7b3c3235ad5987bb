import { fileNameOf } from "../../../shared/fs/paths";
import { buildElement } from "../../kit/build-element";
import type { Reference } from "../../note/properties/references";
import { readReference } from "../../note/properties/services";
import { linkedText } from "../../note/text/plain-links";
import { linkTargetForNote } from "../kit/block-links/link-text";
import { openLinkData } from "../kit/preview/asset-links";
import { renderInlineMarkdown } from "../kit/preview/render-markdown";
import { createTaskLinkToggle, findNoteMeta, setWikilinkTaskState, taskStateOfMeta } from "../kit/preview/task-links";
import type { HoverWikilink } from "./contracts";
import { imageValuePath } from "./reference-candidates";
import { installValueInteractions } from "./value-interactions";

export interface ReferenceDisplay {
  readonly el: HTMLElement;
  destroy(): void;
}

/** The notes that a reference names, as links. */
export function createReferenceDisplay(options: {
  readonly value: unknown;
  /** The note that holds the value. */
  readonly sourceNoteId?: string;
  readonly onHoverWikilink?: HoverWikilink;
}): ReferenceDisplay {
  const { value, sourceNoteId, onHoverWikilink } = options;
  const el = buildElement("span", { class: "reference-display md" });
  const named = readReference(value, sourceNoteId);
  el.append(...named.flatMap((one, index) => [index > 0 ? ", " : "", createNoteLink(one, sourceNoteId)]));
  return { el, destroy: installValueInteractions(el, { onHoverWikilink }) };
}

function createNoteLink({ key, written, title }: Reference, sourceNoteId?: string): HTMLElement {
  const data = openLinkData();
  const meta = key === null ? null : findNoteMeta(data, key);
  const kind = { "data-wikilink-kind": "note", "data-wikilink-resolvable": "true" };
  if (!meta && linkedText(written) !== null) {
    return renderInlineMarkdown(buildElement("span"), written, sourceNoteId ? { sourceNoteId } : {});
  }
  if (!meta) {
    return buildElement("span", {
      class: "md-wikilink md-wikilink--broken",
      ...kind,
      "data-wikilink-target": "",
      "data-wikilink-raw": "",
      "data-wikilink-broken-reason": "target",
      title: "Referenced file no longer exists",
      text: title,
    });
  }
  const target = linkTargetForNote(meta);
  const link = buildElement("span", {
    class: "md-wikilink",
    ...kind,
    "data-wikilink-target": target,
    "data-wikilink-note-target": target,
    "data-wikilink-raw": target,
    "data-wikilink-note-id": meta.id,
    title,
    text: title,
  });
  const task = taskStateOfMeta(meta);
  if (task) {
    setWikilinkTaskState(link, task);
    link.prepend(createTaskLinkToggle(task, { dataModule: data }));
  }
  return link;
}

/** The file that an image property names, as a link. */
export function createImageReferenceDisplay({ value }: { readonly value: unknown }): ReferenceDisplay {
  const el = buildElement("span", { class: "reference-display image-reference-display md" });
  if (typeof value === "string" && value !== "") {
    const path = imageValuePath(value);
    el.append(
      buildElement("span", {
        class: "md-wikilink",
        "data-wikilink-kind": "asset",
        "data-wikilink-resolvable": "true",
        "data-wikilink-target": path,
        "data-wikilink-raw": path,
        title: path,
        text: imageDisplayName(path),
      }),
    );
  }
  return { el, destroy: installValueInteractions(el) };
}

export function imageDisplayName(path: string): string {
  return fileNameOf(path) || path;
}
