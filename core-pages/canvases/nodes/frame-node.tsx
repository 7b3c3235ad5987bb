/*
 * Draws a frame with its colours, its actions and a title that can be edited in place. FrameNode
 * resolves the stored colours and hands them to the shell as CSS variables and to the colour
 * popover as current values. The title is a button until the board's editingId names this frame,
 * then a field. Typed text stays in the input until editing ends, and is then compared with the
 * stored title and written through onNodePropsChange.
 */
import { type KeyboardEvent, useRef } from "react";
import { DEFAULT_FRAME_BACKGROUND_COLOR, DEFAULT_FRAME_TITLE, FRAME_NODE } from "../../../ui/records/canvas/constants";
import { textIds } from "../../../ui/records/canvas/memberships";
import { hexColorOr } from "../../../ui/records/item-card/colors";
import { useCanvasEditor } from "../board/editor-context";
import { useKeptLabel } from "../board/half-typed-label";
import { useBoardView } from "../board/use-board";
import { useWrittenEnd, useWrittenField } from "../board/use-written-field";
import type { CanvasNodeComponentProps, CanvasNodeData } from "../contracts/node-data";
import type { PalettePopover } from "../contracts/palette";
import { CanvasNodeShell } from "../palettes/node-shell";
import { fitAction, removeAction } from "./node-actions";
import "./nodes.css";

/** A titled area that holds other nodes together. */
export function FrameNode({ id, data }: CanvasNodeComponentProps) {
  const { props, frameDropLabel } = data;
  const background = hexColorOr(props["backgroundColor"], DEFAULT_FRAME_BACKGROUND_COLOR);
  // A frame without a valid border colour takes that of its background, so the two look like one.
  const border = hexColorOr(props["borderColor"], background);
  const colors = {
    "--canvas-frame-background-color": background,
    "--canvas-frame-border-color": border,
  } as Record<string, string>;
  // The action that fits the contents is false for a frame without children.
  return (
    <CanvasNodeShell
      nodeType={FRAME_NODE}
      nodeData={data}
      className="canvas-frame-node"
      style={colors}
      onContextMenu={(event) => data.onCanvasContextMenu(event)}
      actions={[
        fitAction(data),
        textIds(props["childIds"]).length > 0 && {
          key: "fit-contents",
          title: "Resize frame to fit contents",
          icon: "⤢",
          onClick: () => data.onFitFrameContents(id),
        },
        coloursAction(id, data, background, border),
        removeAction(data),
      ]}
    >
      <FrameTitle id={id} data={data} />
      {frameDropLabel && (
        <div className="canvas-frame-drop-feedback" role="status">
          {frameDropLabel}
        </div>
      )}
    </CanvasNodeShell>
  );
}

/**
 * Takes the colours as they are shown, after the fallbacks. Changing the background writes the
 * shown border along with it, because an unset border would follow: a frame shown in #ffffff with
 * no border of its own, set to #ff0000, keeps a border of #ffffff.
 */
function coloursAction(id: string, data: CanvasNodeData, background: string, border: string): PalettePopover {
  // Hex digits may be stored in either case, so #FFAA00 and #ffaa00 count as the same colour.
  const isSame = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();
  const change = (colors: { readonly backgroundColor?: string; readonly borderColor?: string }) =>
    data.onNodePropsChange(id, colors);
  return {
    kind: "popover",
    key: "colours",
    title: "Frame colours",
    sections: [
      {
        kind: "color",
        key: "background",
        label: "Background",
        ariaLabel: "Frame background colour",
        value: background,
        cleared: isSame(background, DEFAULT_FRAME_BACKGROUND_COLOR),
        clearLabel: "Default colour",
        // The border keeps its look.
        onChange: (backgroundColor) => change({ backgroundColor, borderColor: border }),
        onClear: () => change({ backgroundColor: "", borderColor: border }),
      },
      {
        kind: "color",
        key: "border",
        label: "Border",
        ariaLabel: "Frame border colour",
        value: border,
        cleared: isSame(border, background),
        clearLabel: "Match background",
        // The background is left out, since it doesn't depend on the border.
        onChange: (borderColor) => change({ borderColor }),
        onClear: () => change({ borderColor: "" }),
      },
    ],
  };
}

interface FrameTitleProps {
  readonly id: string;
  readonly data: CanvasNodeData;
}

/** The name above the frame. The frame is also dragged by it. */
function FrameTitle({ id, data }: FrameTitleProps) {
  const editor = useCanvasEditor();
  // The hook comes first, so it runs in each render whether or not the board is read-only.
  const isEditing = useBoardView(editor, (view) => view.editingId === id) && !editor.isReadOnly();
  const stored = data.props["title"];
  // Anything stored that isn't a string gives way to the default title.
  const title = typeof stored === "string" ? stored : DEFAULT_FRAME_TITLE;
  return (
    <div className="canvas-frame-title">
      {isEditing ? (
        <FrameTitleField
          id={id}
          title={title}
          onEnd={(typed) => {
            // Outer spaces are dropped, so "  Spring " is saved as "Spring", and a title of
            // nothing but spaces becomes the default.
            const next = typed.trim() || DEFAULT_FRAME_TITLE;
            // An unchanged title isn't written, but the end of editing below is reported either
            // way.
            if (next !== title) data.onNodePropsChange(id, { title: next });
            data.onCardEditEnd(id);
          }}
        />
      ) : (
        <button type="button" onClick={() => data.onCardEdit(id)}>
          {title}
        </button>
      )}
    </div>
  );
}

interface FrameTitleFieldProps {
  readonly id: string;
  readonly title: string;
  /**
   * Gets the text as typed; trimming and comparing are left to the receiver.
   */
  readonly onEnd: (typed: string) => void;
}

/**
 * The input is uncontrolled: title is just its first value, and what is typed causes no render.
 * Editing ends when the field loses the focus, or when it is unmounted while still open.
 */
function FrameTitleField({ id, title, onEnd }: FrameTitleFieldProps) {
  const input = useRef<HTMLInputElement>(null);
  useWrittenField(input, "all");
  useKeptLabel(input, id, "title");
  // Shared by the blur and the unmount, so the text is handed over once even if both happen.
  const end = useWrittenEnd(input, onEnd);
  const press = (event: KeyboardEvent<HTMLInputElement>) => {
    // While an input method is composing, Enter and Escape belong to it and must not end the
    // editing.
    if (event.nativeEvent.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
    // Keeps the handlers further up from acting on the same key.
    event.stopPropagation();
    // Must come before the focus moves: that blurs the input, and the blur reads its value. With
    // the old title back in place, FrameTitle finds no difference to save.
    if (event.key === "Escape") event.currentTarget.value = title;
    // To leave the field takes what stands in it.
    event.currentTarget.closest<HTMLElement>(".react-flow__node")?.focus({ preventScroll: true });
  };
  return (
    <input
      ref={input}
      className="nodrag"
      aria-label="Frame title"
      defaultValue={title}
      onBlur={({ currentTarget }) => end(currentTarget.value)}
      onKeyDown={press}
    />
  );
}
