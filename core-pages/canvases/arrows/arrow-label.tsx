import { type CSSProperties, type KeyboardEvent, type MouseEvent, useLayoutEffect, useRef, useState } from "react";
import type { ArrowProps, CanvasPoint } from "../../../ui/records/canvas/types";
import { useKeptLabel } from "../board/half-typed-label";
import { useWrittenEnd } from "../board/use-written-field";
import { ARROW_DRAG_SURFACE } from "./constants";

export interface ArrowLabelProps {
  readonly arrowId: string;
  readonly props: ArrowProps;
  /** Halfway along the arrow, in its own coordinates. */
  readonly midpoint: CanvasPoint;
  readonly isEditing: boolean;
  readonly onEdit: (event: MouseEvent) => void;
  readonly onCommit: (text: string) => void;
}

/** The words on an arrow. */
export function ArrowLabel({ arrowId, props, midpoint, isEditing, onEdit, onCommit }: ArrowLabelProps) {
  const style: CSSProperties = {
    left: midpoint.x,
    top: midpoint.y,
    fontSize: props.labelFontSize,
    ...(props.labelTextColor && { color: props.labelTextColor }),
    ...(props.labelBackgroundColor && { backgroundColor: props.labelBackgroundColor }),
  };
  if (isEditing) return <ArrowLabelEditor arrowId={arrowId} label={props.label} style={style} onCommit={onCommit} />;
  if (!props.label) return null;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the arrow's menu edits the label by keyboard
    <div className={`canvas-arrow-label ${ARROW_DRAG_SURFACE}`} style={style} onDoubleClick={onEdit}>
      {props.label}
    </div>
  );
}

interface ArrowLabelEditorProps {
  readonly arrowId: string;
  readonly label: string;
  readonly style: CSSProperties;
  readonly onCommit: (text: string) => void;
}

function ArrowLabelEditor({ arrowId, label, style, onCommit }: ArrowLabelEditorProps) {
  const [text, setText] = useState(label);
  const first = useRef(label);
  // Who has typed nothing leaves the label as others have written it meanwhile.
  const area = useRef<HTMLTextAreaElement>(null);
  const commit = useWrittenEnd(area, (typed) => onCommit(typed === first.current ? label : typed));
  useKeptLabel(area, arrowId, "label");
  /** The menu or the board may take the focus back once while the editor opens; that ends nothing. */
  const isOpening = useRef(true);

  useLayoutEffect(() => {
    const focus = () => {
      const editor = area.current;
      editor?.focus({ preventScroll: true });
      editor?.setSelectionRange(editor.value.length, editor.value.length);
    };
    focus();
    const frame = requestAnimationFrame(() => {
      focus();
      isOpening.current = false;
    });
    return () => cancelAnimationFrame(frame);
  }, []);

  function pressKey(event: KeyboardEvent<HTMLTextAreaElement>): void {
    if (event.nativeEvent.isComposing) return;
    if (event.key !== "Escape" && (event.key !== "Enter" || event.shiftKey)) return;
    event.preventDefault();
    event.stopPropagation();
    isOpening.current = false;
    const node = event.currentTarget.closest<HTMLElement>(".react-flow__node");
    commit(event.currentTarget.value);
    // The keyboard stays on the arrow.
    node?.focus({ preventScroll: true });
  }

  const stop = (event: { stopPropagation(): void }) => event.stopPropagation();
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: keeps presses in the editor from the board
    // biome-ignore lint/a11y/useKeyWithClickEvents: the field inside hears the keys
    <div
      className="canvas-arrow-label canvas-arrow-label--editing nodrag nowheel"
      data-value={text}
      style={style}
      onPointerDown={stop}
      onClick={stop}
      onDoubleClick={stop}
    >
      <textarea
        ref={area}
        className="canvas-arrow-label-editor"
        rows={1}
        aria-label="Arrow label"
        spellCheck
        value={text}
        onChange={(event) => {
          isOpening.current = false;
          setText(event.currentTarget.value);
        }}
        onBlur={(event) => {
          if (!isOpening.current) commit(event.currentTarget.value);
        }}
        onKeyDown={pressKey}
        onKeyUp={stop}
        onPaste={stop}
      />
    </div>
  );
}
