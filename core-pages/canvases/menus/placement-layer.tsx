/*
 * Turns presses on the board into new texts and frames while one of those tools is chosen, and
 * draws a preview of a dragged block's card whatever the tool is. Each placement component hands
 * its handlers to followPresses in an effect, and the cleanup takes the listeners away when the
 * tool changes. Pointer positions become board coordinates for the handlers, and the previews turn
 * them back into pixels with the viewport. A text is placed at the press, a frame at the release,
 * when placeFrame decides between the usual size and the drawn one.
 */
import { useEffect, useState } from "react";
import { FRAME_NODE, minimumSizeForType } from "../../../ui/records/canvas/constants";
import { frameContainsNodeCenter } from "../../../ui/records/canvas/frames";
import { makeFrameNode } from "../../../ui/records/canvas/node-factories";
import type { CanvasPoint, CanvasRect } from "../../../ui/records/canvas/types";
import { useBoardView } from "../board/use-board";
import type { CanvasEditorInternals, CanvasLayerProps } from "../contracts/editor";
import { beginWriting } from "../editor/begin-editing";
import { rectBetween } from "../editor/node-forms";
import { AnnotationPlacementPreview, BlockCardPlacementPreview } from "./placement-previews";

/** What a press there does is not for the tools. */
const CONTROLS = ".canvas-floating-palette, .canvas-palette, .canvas-finder, .kit-popover, .react-flow__minimap";

/** Puts a text or a frame where one presses, and shows where it would go. */
export function PlacementLayer({ editor }: CanvasLayerProps) {
  const tool = useBoardView(editor, (view) => view.tool);
  const blockPreview = useBoardView(editor, (view) => view.blockDropPreview);
  return (
    <>
      {blockPreview && <BlockPreview editor={editor} />}
      {tool === "annotation" && <TextPlacement editor={editor} />}
      {tool === "frame" && <FramePlacement editor={editor} />}
    </>
  );
}

function BlockPreview({ editor }: CanvasLayerProps) {
  const preview = useBoardView(editor, (view) => view.blockDropPreview);
  // Read here and not in PlacementLayer, so the layer itself doesn't depend on each pan and zoom.
  const viewport = useBoardView(editor, (view) => view.viewport);
  return <BlockCardPlacementPreview preview={preview} viewport={viewport} />;
}

function TextPlacement({ editor }: CanvasLayerProps) {
  const [anchor, setAnchor] = useState<CanvasPoint | null>(null);
  const viewport = useBoardView(editor, (view) => view.viewport);
  useEffect(
    () =>
      followPresses(editor, {
        move: setAnchor,
        press: (point) => editor.runCanvasAction("annotation", point),
      }),
    [editor],
  );
  return <AnnotationPlacementPreview anchor={anchor} viewport={viewport} />;
}

function FramePlacement({ editor }: CanvasLayerProps) {
  const [drawn, setDrawn] = useState<CanvasRect | null>(null);
  const { x, y, zoom } = useBoardView(editor, (view) => view.viewport);
  useEffect(() => {
    // Lives in the effect and not in state, so the handlers see a new start at once and needn't be
    // bound again. Null means that no drag is under way.
    let start: CanvasPoint | null = null;
    return followPresses(editor, {
      // Without a start this sets null, so merely moving over the board draws nothing.
      move: (point) => setDrawn(start && rectBetween(start, point)),
      press(point) {
        start = point;
      },
      release(point) {
        // The release is heard on the whole window, also after a press on a control, which has
        // left no start and so makes no frame.
        if (start) placeFrame(editor, rectBetween(start, point));
        start = null;
        setDrawn(null);
      },
    });
  }, [editor]);
  if (!drawn) return null;
  // Board coordinates times zoom, plus the offset of the view: x 100 at zoom 0.5 with an offset of
  // 20 lands at 70 pixels.
  const style = {
    left: drawn.x * zoom + x,
    top: drawn.y * zoom + y,
    width: drawn.width * zoom,
    height: drawn.height * zoom,
  };
  return <div className="canvas-frame-placement-preview" aria-hidden="true" style={style} />;
}

/** A press without a drag makes a frame of the usual size. What lies in a drawn one belongs to it. */
function placeFrame(editor: CanvasEditorInternals, drawn: CanvasRect): void {
  const smallest = minimumSizeForType(FRAME_NODE);
  editor.view.set({ tool: "select" });
  // One side under half the minimum is enough to count as a press. With a minimum of 200 by 120, a
  // drag of 90 by 300 takes this way, one of 110 by 70 is grown to 200 by 120.
  if (drawn.width < smallest.width / 2 || drawn.height < smallest.height / 2) {
    editor.runCanvasAction("frame", drawn);
    return;
  }
  const bounds = {
    ...drawn,
    width: Math.max(smallest.width, drawn.width),
    height: Math.max(smallest.height, drawn.height),
  };
  // Tested against the grown bounds, so a node just outside the drawn area can still belong to the
  // frame. Other frames are left out.
  const inside = editor
    .canvasNodes()
    .filter((node) => node.type !== FRAME_NODE && frameContainsNodeCenter(bounds, node))
    .map(({ id }) => id);
  const frame = makeFrameNode(inside, bounds);
  editor.addNodes([frame], { select: true });
  // Comes after addNodes, since the frame must be on the board before its title can be written.
  beginWriting(editor, frame.id);
}

interface PressHandlers {
  readonly move: (point: CanvasPoint) => void;
  readonly press: (point: CanvasPoint) => void;
  readonly release?: (point: CanvasPoint) => void;
}

/** Takes the presses on the board before its nodes see them. */
function followPresses(editor: CanvasEditorInternals, { move, press, release }: PressHandlers): () => void {
  const board = editor.element();
  const listeners = new AbortController();
  const options = { capture: true, signal: listeners.signal };
  const pointOf = ({ clientX, clientY }: PointerEvent) => {
    const { x, y } = editor.screenToFlow({ x: clientX, y: clientY });
    return { x: Math.round(x), y: Math.round(y) };
  };
  board?.addEventListener("pointermove", (event) => move(pointOf(event)), options);
  board?.addEventListener(
    "pointerdown",
    (event) => {
      // Other buttons and presses on the palettes go on to their own handlers untouched.
      if (event.button !== 0 || (event.target instanceof Element && event.target.closest(CONTROLS))) return;
      event.preventDefault();
      event.stopPropagation();
      press(pointOf(event));
    },
    options,
  );
  // On the window, so a drag that ends outside the board is finished too.
  if (release) window.addEventListener("pointerup", (event) => release(pointOf(event)), options);
  return () => listeners.abort();
}
