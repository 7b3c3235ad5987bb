/*
 * Builds the elements that show a reference property as note links and an image property as a link
 * to its file. A note's value is first read into references, and each becomes a link to a found
 * note, rendered Markdown or a broken link. Both displays come with a `destroy` that ends the
 * interactions installed on them, so whoever replaces a display has to call it.
 */
import { fileNameOf } from "../../../shared/fs/paths";
import { buildElement } from "../../kit/build-element";
import type { Reference } from "../../note/properties/references";
import { readReference } from "../../note/properties/services";
import { linkedText } from "../../note/text/plain-links";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { linkTargetForNote } from "../kit/block-links/link-text";
import { renderInlineMarkdown } from "../kit/preview/render-markdown";
import { createTaskLinkToggle, setWikilinkTaskState, taskStateOfMeta } from "../kit/preview/task-links";
import type { HoverWikilink } from "./contracts";
import { imageValuePath } from "./reference-candidates";
import { installValueInteractions } from "./value-interactions";

export interface ReferenceDisplay {
  readonly el: HTMLElement;
  destroy(): void;
}

/** The notes that a reference names, as links. */
export function createReferenceDisplay(options: {
  readonly vault: VaultDataLayer | null;
  readonly value: unknown;
  /** The note that holds the value. */
  readonly sourceNoteId?: string;
  readonly onHoverWikilink?: HoverWikilink;
}): ReferenceDisplay {
  const { vault, value, sourceNoteId, onHoverWikilink } = options;
  const el = buildElement("span", { class: "reference-display md" });
  const named = readReference(value, sourceNoteId);
  // The separator stands before each link but the first: two notes A and B give A, a comma, B.
  el.append(...named.flatMap((one, index) => [index > 0 ? ", " : "", createNoteLink(vault, one, sourceNoteId)]));
  return { el, destroy: installValueInteractions(el, { vault, onHoverWikilink }) };
}

function createNoteLink(
  vault: VaultDataLayer | null,
  { key, written, title }: Reference,
  sourceNoteId?: string,
): HTMLElement {
  // A null key, a missing vault and a vault without that file all leave `meta` empty, and the two
  // cases below deal with that.
  const meta = key === null ? null : vault?.getFile(key);
  const kind = { "data-wikilink-kind": "note", "data-wikilink-resolvable": "true" };
  // This has to come before the broken case: a value written as a link can still be rendered from
  // its own text, though no note was found for it.
  if (!meta && linkedText(written) !== null) {
    return renderInlineMarkdown(buildElement("span"), written, {
      dataModule: vault,
      ...(sourceNoteId && { sourceNoteId }),
    });
  }
  // Neither a file nor a link is left to go by, so the targets stay empty and only the title is
  // shown.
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
  const target = linkTargetForNote(meta, vault);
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
  // The toggle goes inside the link, ahead of the title. Notes without a task state stay plain
  // links.
  if (task) {
    setWikilinkTaskState(link, task);
    link.prepend(createTaskLinkToggle(task, { dataModule: vault }));
  }
  return link;
}

/** The file that an image property names, as a link. */
export function createImageReferenceDisplay({
  vault,
  value,
}: {
  readonly vault: Pick<VaultDataLayer, "getAssetUrl" | "resolveAssetPath" | "resolveAssetSync"> | null;
  readonly value: unknown;
}): ReferenceDisplay {
  const el = buildElement("span", { class: "reference-display image-reference-display md" });
  // A list, a number or an empty text leaves the element empty.
  if (typeof value === "string" && value !== "") {
    const path = imageValuePath(vault, value);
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
  return { el, destroy: installValueInteractions(el, { vault }) };
}

/**
 * Where no file name can be taken from the path, the whole path serves as the label.
 */
export function imageDisplayName(path: string): string {
  return fileNameOf(path) || path;
}
