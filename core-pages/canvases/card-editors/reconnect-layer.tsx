import { useEffect } from "react";
import type { CanvasLayerProps } from "../contracts/editor";
import {
  installCanvasBlockReconnectListener,
  reconnectCanvasBlockReference,
  reconnectedProps,
} from "./reconnect-picker";

/** Answers cards of this board whose block is gone. */
export function ReconnectLayer({ editor }: CanvasLayerProps) {
  useEffect(
    () =>
      installCanvasBlockReconnectListener({
        data: editor.data,
        // Another pane may show the same canvas.
        accepts: (board) => board === editor.element(),
        reconnect(request, target) {
          const { nodeId, mode } = request;
          const node = editor.element() && editor.node(nodeId);
          // On the board it can be undone. The person may have left it while they were choosing.
          if (node) node.data.onNodePropsChange(nodeId, reconnectedProps(target, mode));
          else return reconnectCanvasBlockReference(request, target, editor.data);
        },
      }),
    [editor],
  );
  return null;
}
