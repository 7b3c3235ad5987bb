/*
 * Draws one block of text on the map, or the "more" node that stands for folded text, at the place
 * the layout gave it. It shows an editor while the block is written in, else a drawing or an image
 * if the block embeds one, else its sign and label. The element is registered with the session's
 * meter, which is asked to measure again when the text or the edit changes; the layout's answer
 * comes back as a new node. A memo with its own comparison keeps nodes that stay the same from
 * being drawn again.
 */
import { memo, type ReactNode, useId, useLayoutEffect, useRef } from "react";
import type { MindmapControllerSnapshot } from "../contracts/controller";
import type { MindmapBlockNode, MindmapTextNode } from "../contracts/layout";
import type { MindmapSurfaceProps } from "../contracts/surface";
import { keepToItself } from "../toolbars/events";
import { TextToggleButton } from "../toolbars/text-toggle";
import { resolveEmbeddedDrawing } from "../view-state/open-action";
import { BlockEditor } from "./block-editor";
import { MindmapDrawingPreview } from "./drawing-preview";
import { MindmapImagePreview, parseImagePreviewSource } from "./image-preview";
import { pressNode } from "./node-press";
import { sameNodeProps } from "./same-node";
import { useSurface } from "./surface-context";
import { editText } from "./surface-keys";
import { MindmapWikilinkLabel } from "./wikilink-label";

export interface TextNodeProps {
  readonly node: MindmapTextNode;
  readonly selected: boolean;
  readonly multiSelected: boolean;
  /**
   * This node can be reached with the Tab key; the others get a tabIndex of -1 and take the focus
   * only from code or a press.
   */
  readonly isEntry: boolean;
  /** Somebody writes in it. */
  readonly blockEdit: MindmapControllerSnapshot["blockEdit"];
}

/** A paragraph, a list item, a picture or another block of text below its heading. */
export const TextNode = memo(function TextNode(props: TextNodeProps) {
  const { node, selected, multiSelected, isEntry, blockEdit } = props;
  const { session, gestures } = useSurface();
  const element = useRef<HTMLDivElement>(null);
  const labelId = useId();
  const { id, label, kind } = node;

  // Written before the request below, so the meter knows the element by the time it is asked to
  // measure it.
  useLayoutEffect(() => session.meter.register(id, element.current!), [session, id]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these changes the room that the text takes
  useLayoutEffect(() => session.meter.request(id), [session, id, label, blockEdit]);

  // While the block is written in, its picture gives way to the source text.
  const picture = kind === "block" && !blockEdit ? pictureOf(node, session.props) : null;
  const classes = [
    "canvas-mindmap-preview",
    `is-${kind === "more" ? "more" : node.previewKind}`,
    selected && "is-selected",
    multiSelected && "is-multi-selected",
    blockEdit && "is-editing",
    picture && "is-image",
    kind === "block" && node.opaque && "is-opaque",
    kind === "block" && node.task?.checked && "is-done",
  ];
  // The style sets a place and a width but no height, so that the text can take the room it needs
  // and be measured.
  return (
    <div
      ref={element}
      className={classes.filter(Boolean).join(" ")}
      data-mindmap-node-id={id}
      style={{ transform: `translate(${node.x}px, ${node.y}px)`, width: node.width }}
      role="treeitem"
      aria-level={node.depth + 1}
      aria-selected={selected || multiSelected}
      aria-labelledby={labelId}
      tabIndex={isEntry ? 0 : -1}
      onPointerDown={(event) => {
        // A press that the node has used stops here. Otherwise it bubbles up to the surface, whose
        // gestures take it.
        if (pressNode({ session, gestures }, event.nativeEvent, id)) event.stopPropagation();
      }}
      onDoubleClick={(event) => {
        event.stopPropagation();
        // A "more" node has no text of its own to edit, so it toggles its parent instead.
        if (kind === "more") session.controller.toggleCollapse(node.parentId);
        else editText(session, node);
      }}
    >
      {picture ?? <Content {...props} labelId={labelId} />}
      {kind === "block" && node.textChildCount > 0 && !blockEdit && (
        <TextToggleButton
          node={node}
          side={node.side < 0 ? "left" : "right"}
          onSelect={(one) => session.take(one)}
          onToggle={(one) => session.controller.toggleStackText(one.id)}
        />
      )}
    </div>
  );
}, sameNodeProps<TextNodeProps>("node"));

/**
 * The three signs that Markdown allows for a bullet look the same on the map. A number such as
 * "1." is shown as written.
 */
const BULLETS: ReadonlySet<string> = new Set(["-", "*", "+"]);

function Content({ node, blockEdit, labelId }: TextNodeProps & { readonly labelId: string }): ReactNode {
  // The first copy holds the text as it is typed and is there for measuring, hidden from screen
  // readers. Presses in the editor stay in it, so they don't select or drag the node.
  if (blockEdit) {
    return (
      <>
        <div className="canvas-mindmap-preview-content is-measure" aria-hidden="true">
          {blockEdit.text}
        </div>
        <div className="canvas-mindmap-preview-content is-editing nodrag nokey" onPointerDown={keepToItself}>
          <BlockEditor blockEdit={blockEdit} />
        </div>
      </>
    );
  }
  return (
    <div className="canvas-mindmap-preview-content">
      {node.kind === "block" && <Marker node={node} />}
      <MindmapWikilinkLabel text={textOf(node)} className="canvas-mindmap-preview-text" id={labelId} />
    </div>
  );
}

/** The sign before a list item or a task. */
function Marker({ node }: { readonly node: MindmapBlockNode }) {
  const { marker, task } = node;
  // Comes first because a task is a list item as well: its box takes the place of the bullet.
  if (task) {
    return <span className={`canvas-mindmap-task${task.checked ? " is-checked" : ""}`} aria-hidden="true" />;
  }
  if (!marker) return null;
  return (
    <span className="canvas-mindmap-marker" aria-hidden="true">
      {BULLETS.has(marker) ? "•" : marker}
    </span>
  );
}

/** The label begins with the sign that is drawn apart. */
function textOf(node: MindmapTextNode): string {
  if (node.kind === "more" || node.opaque) return node.label;
  // "☑ Buy milk" becomes "Buy milk". A task returns on the next line, so its list marker isn't
  // looked for.
  const sign = node.task ? /^[☐☑] ?/ : null;
  if (sign) return node.label.replace(sign, "");
  // With the marker "1." the label "1. First" becomes "First". A label that doesn't begin with its
  // marker stays whole.
  return node.marker && node.label.startsWith(node.marker) ? node.label.slice(node.marker.length).trim() : node.label;
}

function pictureOf(
  node: MindmapBlockNode,
  { vault, noteId }: Pick<MindmapSurfaceProps, "vault" | "noteId">,
): ReactNode {
  // Drawings are tried before images, so an embed that resolves to a drawing is never read as an
  // image file.
  const drawing = resolveEmbeddedDrawing(node, { sourceNoteId: noteId, vault });
  if (drawing) {
    const title = vault.getFile(drawing)?.title ?? "";
    return <MindmapDrawingPreview drawing={{ id: drawing, title }} label={node.label} />;
  }
  const source = node.previewSourceText;
  // An image block without a usable source, such as "![]()", gives null and is shown as text.
  if (node.previewKind !== "image" || !parseImagePreviewSource(source)) return null;
  return <MindmapImagePreview source={source} label={node.label} />;
}
