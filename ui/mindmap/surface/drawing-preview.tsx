/*
 * Shows a drawing as an SVG inside a node and redraws it when its file changes. One effect does
 * both: it draws at once, and meanwhile looks up the file's path to watch it. A single abort
 * signal ends the drawing and the watching when the drawing, its title or the vault changes.
 */
import { useEffect, useRef, useState } from "react";
import { drawingSceneSvg } from "../../editor/surfaces/drawing/drawing-svg";
import { shellActions } from "../../records/workspace/shell-actions";
import { MaximiseButton } from "./image-preview";
import { useSurface } from "./surface-context";

export interface MindmapDrawingPreviewProps {
  readonly drawing: { readonly id: string; readonly title?: string };
  readonly label: string;
}

type DrawingState = "loading" | "ready" | "empty" | "error";

/** The drawing that a block of text consists of. It follows the drawing's file. */
export function MindmapDrawingPreview({ drawing, label }: MindmapDrawingPreviewProps) {
  // React renders no children into this element, since the SVG is put in by hand. It stays mounted
  // while hidden, so that a finished drawing has somewhere to go.
  const holder = useRef<HTMLDivElement>(null);
  const [state, setState] = useState<DrawingState>("loading");
  const { vault } = useSurface().session.props;
  const { id } = drawing;
  const title = drawing.title || label;

  useEffect(() => {
    const ending = new AbortController();
    const { signal } = ending;
    // Numbers the draws, so that a slow one can't overwrite a newer one. If the file changes
    // during draw 1, the count becomes 2, and draw 1 finds its turn out of date and drops its
    // result.
    let drawn = 0;
    const draw = async () => {
      drawn += 1;
      const turn = drawn;
      try {
        const svg = await drawingSceneSvg(vault, await vault.getDrawing(id), title, signal);
        if (signal.aborted || turn !== drawn) return;
        holder.current?.replaceChildren(...(svg ? [svg] : []));
        setState(svg ? "ready" : "empty");
      } catch {
        if (!signal.aborted && turn === drawn) setState("error");
      }
    };
    setState("loading");
    void draw();
    const watch = (path: string) => {
      // The path may be found after the cleanup. A listener added to an aborted signal is not
      // called, so a watch begun now would never end.
      if (signal.aborted) return;
      signal.addEventListener("abort", vault.onVaultFileChange(path, draw));
    };
    vault.resolveDrawingPath(id).then(watch, () => !signal.aborted && setState("error"));
    return () => ending.abort();
  }, [vault, id, title]);

  return (
    <div className="canvas-mindmap-image canvas-mindmap-drawing">
      <div ref={holder} className="canvas-mindmap-drawing-svg" hidden={state !== "ready"} />
      {state !== "ready" && (
        <>
          <span className="canvas-mindmap-preview-glyph" aria-hidden="true">
            ◈
          </span>
          <span className="canvas-mindmap-preview-glyph-label">{state === "empty" ? `${title} is empty` : title}</span>
        </>
      )}
      <MaximiseButton
        title="Open in floating window"
        name="Open drawing in floating window"
        onOpen={() => shellActions.openItemInFloatingPane?.({ kind: "meta", id }, { maximized: true })}
      />
    </div>
  );
}
