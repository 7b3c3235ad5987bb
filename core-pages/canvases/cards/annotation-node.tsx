import { type KeyboardEvent, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { provideHandwriting } from "../../../ui/editor/pane/note-font";
import { diffTextToEdits } from "../../../ui/note/text/diff-text";
import { mergeBodies } from "../../../ui/note-session/merge-bodies";
import { ANNOTATION_NODE } from "../../../ui/records/canvas/constants";
import { normalizeAnnotationProps } from "../../../ui/records/canvas/normalize";
import { useCanvasEditor } from "../board/editor-context";
import { useBoardView } from "../board/use-board";
import { useWrittenField } from "../board/use-written-field";
import type { CanvasNodeComponentProps, CanvasNodeData } from "../contracts/node-data";
import type { Optional, PaletteAction } from "../contracts/palette";
import { AnnotationResizeControls } from "../palettes/annotation-resize";
import {
  type AnnotationResizeSnapshot,
  type AnnotationText,
  measureAnnotationHeight,
} from "../palettes/annotation-size";
import { Icon } from "../palettes/icon";
import { CanvasNodeShell } from "../palettes/node-shell";

const FONT_SIZES = [
  { value: 16, label: "Small text", text: "S" },
  { value: 24, label: "Medium text", text: "M" },
  { value: 40, label: "Large text", text: "L" },
  { value: 64, label: "Very large text", text: "XL" },
];
const FONT_FAMILIES = [
  { value: "handwriting", label: "Handwriting" },
  { value: "sans", label: "Plain" },
];

/** Free text on the board. */
export function AnnotationNode({ id, data, selected, width = 0, height = 0 }: CanvasNodeComponentProps) {
  const editor = useCanvasEditor();
  const isFixed = useBoardView(editor, () => editor.isReadOnly()) || data.locked;
  const isEditing = useBoardView(editor, (view) => view.editingId === id) && !isFixed;
  const { text, fontFamily, fontSize } = useMemo(
    () => normalizeAnnotationProps(data.props) as unknown as AnnotationText,
    [data.props],
  );
  if (fontFamily === "handwriting") provideHandwriting();
  const content = useRef<HTMLDivElement>(null);
  const snapshot = useRef<AnnotationResizeSnapshot>({});
  /** What was done here may need another height. A text that is only looked at keeps the one of its file. */
  const isChangedHere = useRef(false);
  const lowerEdge = useRef<number | null>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them changes what is measured
  useLayoutEffect(() => {
    if (!isEditing && !isChangedHere.current) return;
    // Undo brings back a height of its own.
    isChangedHere.current = false;
    const needed = measureAnnotationHeight(content.current, text, fontSize);
    if (needed === height) return;
    const edge = lowerEdge.current;
    data.onAnnotationChange(id, { height: needed, ...(edge !== null && { y: edge - needed }) });
  }, [text, fontSize, fontFamily, width, height, isEditing]);

  return (
    <CanvasNodeShell
      nodeType={ANNOTATION_NODE}
      nodeData={data}
      hasOwnHandles
      className={`canvas-annotation canvas-annotation--${fontFamily}`}
      style={{ fontSize }}
      actions={annotationActions(id, data, { text, fontFamily, fontSize }, () => {
        isChangedHere.current = true;
        lowerEdge.current = null;
      })}
      onDoubleClick={() => data.onCardEdit(id)}
      onContextMenu={(event) => data.onAnnotationContextMenu(id, event)}
    >
      {selected && !isFixed && !isEditing && (
        <AnnotationResizeControls
          id={id}
          snapshot={snapshot}
          onResizeStart={(nodeId, control, start) => {
            snapshot.current = { ...start, fontSize };
            data.onAnnotationResizeStart(nodeId, control, snapshot.current);
          }}
          onResize={({ heightAnchor, ...resize }) => {
            isChangedHere.current = true;
            lowerEdge.current = heightAnchor;
            data.onAnnotationResize(id, resize);
          }}
        />
      )}
      {/* Also under the field in which it is written, which takes its size from it. */}
      <div ref={content} className="canvas-annotation-text" aria-hidden={isEditing}>
        {isEditing ? `${text}\u200b` : text}
      </div>
      {isEditing && <AnnotationEditor id={id} data={data} text={text} />}
    </CanvasNodeShell>
  );
}

/** Where a place in a text is once others have changed that. What they write right there stands behind it. */
export function placeAfter(before: string, after: string, place: number): number {
  let moved = place;
  for (const { position, removed, inserted } of diffTextToEdits(before, after)) {
    if (position >= place) break;
    // Within what they have taken out, there is only its beginning left.
    moved += inserted.length - Math.min(removed.length, place - position);
  }
  return moved;
}

interface AnnotationEditorProps {
  readonly id: string;
  readonly data: CanvasNodeData;
  readonly text: string;
}

function AnnotationEditor({ id, data, text }: AnnotationEditorProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  // The board answers a moment later, and the caret would jump.
  const [draft, setDraft] = useState(text);
  const newest = useRef({ data, draft });
  newest.current = { data, draft };
  useWrittenField(field, "end");
  const selection = useRef<readonly number[] | null>(null);
  /** Shows words of others beside one's own, with the caret where it was between them. */
  const show = (next: string) => {
    const { value, selectionStart, selectionEnd } = field.current ?? {
      value: next,
      selectionStart: 0,
      selectionEnd: 0,
    };
    if (value !== next) selection.current = [selectionStart, selectionEnd].map((at) => placeAfter(value, next, at));
    setDraft(next);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: the field has another text then, and its caret at the end
  useLayoutEffect(() => {
    const [start, end] = selection.current ?? [];
    selection.current = null;
    if (start !== undefined && end !== undefined) field.current?.setSelectionRange(start, end);
  }, [draft]);
  const editor = useCanvasEditor();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the board tells of another text
  useEffect(() => {
    // What is typed here stands on the board at once. Anything else there is from others, and the next key must keep it.
    const stored = editor.node(id)?.data.props["text"];
    if (typeof stored === "string") show(stored);
  }, [text]);
  useEffect(
    () => () => {
      if (newest.current.draft.trim() === "") newest.current.data.onAnnotationRemove(id);
    },
    [id],
  );
  const leave = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key !== "Escape" && !(event.key === "Enter" && (event.ctrlKey || event.metaKey))) return;
    event.preventDefault();
    event.stopPropagation();
    event.currentTarget.closest<HTMLElement>(".react-flow__node")?.focus({ preventScroll: true });
  };
  return (
    <textarea
      ref={field}
      className="canvas-annotation-text canvas-annotation-editor nodrag nowheel nopan"
      aria-label="Text on the canvas"
      placeholder="Text"
      rows={1}
      value={draft}
      onChange={({ currentTarget }) => {
        // Others may have written there since the field was drawn, and this key must keep it.
        const stored = editor.node(id)?.data.props["text"];
        const next = mergeBodies(draft, currentTarget.value, typeof stored === "string" ? stored : draft);
        show(next);
        data.onAnnotationChange(id, { props: { text: next } });
      }}
      onKeyDown={leave}
      onBlur={() => data.onCardEditEnd(id)}
    />
  );
}

function annotationActions(
  id: string,
  data: CanvasNodeData,
  { fontFamily, fontSize }: AnnotationText,
  onChange: () => void,
): Optional<PaletteAction>[] {
  const change = (props: Partial<AnnotationText>) => {
    onChange();
    data.onAnnotationChange(id, { props });
  };
  return [
    !data.locked && {
      key: "edit",
      title: "Edit text",
      icon: <Icon name="edit" />,
      onClick: () => data.onCardEdit(id),
    },
    {
      kind: "popover",
      key: "style",
      title: "Text style",
      icon: <Icon name="options" />,
      sections: [
        {
          kind: "segmented",
          key: "size",
          label: "Size",
          ariaLabel: "Text size",
          value: fontSize,
          options: FONT_SIZES,
          onChange: (value) => change({ fontSize: Number(value) }),
        },
        {
          kind: "segmented",
          key: "family",
          label: "Font",
          value: fontFamily,
          options: FONT_FAMILIES,
          onChange: (value) => change({ fontFamily: String(value) }),
        },
      ],
    },
    {
      key: "remove",
      title: "Remove from canvas",
      icon: <Icon name="close" />,
      onClick: () => data.onAnnotationRemove(id),
    },
  ];
}
