import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { hexColorOr } from "../../../ui/item-card/records/colors";
import {
  DEFAULT_FRAME_BACKGROUND_COLOR,
  DEFAULT_FRAME_TITLE,
  FRAME_NODE,
} from "../../../ui/vault/canvas/records/constants";
import { textIds } from "../../../ui/vault/canvas/records/memberships";
import type { CanvasNodeComponentProps, CanvasNodeData } from "../contracts/node-data";
import type { PalettePopover } from "../contracts/palette";
import { CanvasNodeShell } from "../palettes/node-shell";
import { fitAction, removeAction } from "./node-actions";
import "./nodes.css";

/** A titled area that holds other nodes together. */
export function FrameNode({ id, data }: CanvasNodeComponentProps) {
  const { props, frameDropLabel } = data;
  const background = hexColorOr(props["backgroundColor"], DEFAULT_FRAME_BACKGROUND_COLOR);
  const border = hexColorOr(props["borderColor"], background);
  const colors = {
    "--canvas-frame-background-color": background,
    "--canvas-frame-border-color": border,
  } as Record<string, string>;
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
      <FrameTitle
        title={typeof props["title"] === "string" ? props["title"] : DEFAULT_FRAME_TITLE}
        onRename={(title) => data.onNodePropsChange(id, { title })}
      />
      {frameDropLabel && (
        <div className="canvas-frame-drop-feedback" role="status">
          {frameDropLabel}
        </div>
      )}
    </CanvasNodeShell>
  );
}

function coloursAction(id: string, data: CanvasNodeData, background: string, border: string): PalettePopover {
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
        onChange: (borderColor) => change({ borderColor }),
        onClear: () => change({ borderColor: "" }),
      },
    ],
  };
}

interface FrameTitleProps {
  readonly title: string;
  readonly onRename: (title: string) => void;
}

/** The name above the frame. The frame is also dragged by it. */
function FrameTitle({ title, onRename }: FrameTitleProps) {
  const [draft, setDraft] = useState<string | null>(null);
  const input = useRef<HTMLInputElement>(null);
  const isEditing = draft !== null;
  useEffect(() => {
    if (isEditing) input.current?.select();
  }, [isEditing]);
  if (draft === null) {
    return (
      <div className="canvas-frame-title">
        <button type="button" onClick={() => setDraft(title)}>
          {title}
        </button>
      </div>
    );
  }
  const commit = () => {
    setDraft(null);
    const next = draft.trim() || DEFAULT_FRAME_TITLE;
    if (next !== title) onRename(next);
  };
  const press = (event: KeyboardEvent) => {
    event.stopPropagation();
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Enter") commit();
    else if (event.key === "Escape") setDraft(null);
  };
  return (
    <div className="canvas-frame-title">
      <input
        ref={input}
        className="nodrag"
        aria-label="Frame title"
        value={draft}
        onChange={(event) => setDraft(event.currentTarget.value)}
        onBlur={commit}
        onKeyDown={press}
      />
    </div>
  );
}
