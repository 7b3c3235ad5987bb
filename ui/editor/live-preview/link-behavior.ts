import type { EditorState } from "@codemirror/state";
import { Decoration } from "@codemirror/view";
import type { WikilinkTarget } from "../../note/links/records";
import { valueNamed } from "../../note/properties/plain-data";
import type { TagRegistry } from "../../note/tags/records";
import type { LinkBehavior } from "../kit/contracts/link-policy";
import { isAssetLinkTarget, linkStateTitle, lookupAssetLink, resolveLinkTitle } from "../kit/preview/asset-links";
import { previewServices } from "../kit/preview/services";
import { askLinkPolicy } from "../kit/preview/wikilinks";
import { editorLinkPolicy, editorSourceNoteId, editorVault } from "../kit/state-values";

/** What becomes of a link in an editor, which also knows the vault's other files. */
export type EditorLinkBehavior =
  | LinkBehavior
  | { readonly state: "unresolved"; readonly kind: "asset" }
  | { readonly state: "asset"; readonly path: string; readonly ambiguous: boolean };

/** What the workspace's policy says about a link; null without a policy. */
export function linkBehaviorFromPolicy(
  state: EditorState,
  target: WikilinkTarget,
  sourceNoteId = "",
): LinkBehavior | null {
  const policy = state.facet(editorLinkPolicy);
  if (!policy) return null;
  const source = sourceNoteId || state.facet(editorSourceNoteId) || "";
  return source ? askLinkPolicy(policy, source, target) : { state: "unresolved" };
}

/** Where a link leads. Null for a plain link, about which there is nothing to say. */
export function resolveWikilinkBehavior(state: EditorState, target: WikilinkTarget): EditorLinkBehavior | null {
  const decided = linkBehaviorFromPolicy(state, target);
  if (decided) return decided;
  const data = state.facet(editorVault);
  if (!data) return null;
  try {
    const noteId = resolveLinkTitle(data, target, state.facet(editorSourceNoteId) ?? "");
    if (noteId) return { state: "target", target: { kind: "note", noteId } };
    const asset = lookupAssetLink(target.target, data);
    if (asset?.state === "found") return { state: "asset", path: asset.path, ambiguous: asset.ambiguous };
    if (asset) return { state: "unresolved", kind: "asset" };
    // Nobody knows yet whether such a file is there.
    return isAssetLinkTarget(target.target) ? null : { state: "unresolved" };
  } catch {
    return null;
  }
}

/** How a link's mark shows its state: a class to add, and attributes. */
export function wikilinkStateAttributes(behavior: EditorLinkBehavior | null): {
  readonly className: string;
  readonly attributes: Readonly<Record<string, string>>;
} {
  if (behavior?.state === "asset") {
    const state = behavior.ambiguous ? "ambiguous" : "ok";
    return {
      className: " cm-wikilink--asset",
      attributes: {
        "data-link-kind": "asset",
        "data-link-state": state,
        "data-wikilink-asset-path": behavior.path,
        title: linkStateTitle("asset", state, behavior.path),
      },
    };
  }
  if (behavior?.state !== "unresolved") return { className: "", attributes: {} };
  const kind = "kind" in behavior ? behavior.kind : "note";
  return {
    className: " cm-wikilink--unresolved",
    attributes: { "data-link-kind": kind, "data-link-state": "missing", title: linkStateTitle(kind, "missing") },
  };
}

let colouredFor: TagRegistry | null = null;
const tagMarks = new Map<string, Decoration>();

/** The mark of a tag in its own colour. Tags without one get the fallback. */
export function tagColorMark(tag: string, fallback: Decoration, className: string): Decoration {
  const registry = previewServices().tagRegistry?.() ?? NO_TAGS;
  if (registry !== colouredFor) {
    tagMarks.clear();
    colouredFor = registry;
  }
  let mark = tagMarks.get(tag);
  if (!mark) {
    const entry = valueNamed(registry, tag);
    const style = entry?.color && `color: ${entry.color}; background: ${entry.bg ?? `${entry.color}26`}`;
    mark = style ? Decoration.mark({ class: className, attributes: { style } }) : fallback;
    tagMarks.set(tag, mark);
  }
  return mark;
}

const NO_TAGS: TagRegistry = {};

/** The wikilink that leads where a Markdown link does: to a Markdown file, or to a heading of its own note. */
export function markdownLinkTarget(state: EditorState, destination: string): string | null {
  const sourceNoteId = state.facet(editorSourceNoteId) ?? "";
  return state.facet(editorVault)?.markdownLinkTarget(destination, { sourceNoteId }) ?? null;
}
