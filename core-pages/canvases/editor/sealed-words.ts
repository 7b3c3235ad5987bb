import { asPlainObject } from "../../../shared/json/values";
import type { CanvasNode } from "../../../ui/records/canvas/types";
import type { CanvasEditorInternals } from "../contracts/editor";

/**
 * A card may come back, or be pasted, after its note was locked. The words it had of it would lie readable in the canvas.
 */
export function withoutSealedWords({ data }: Pick<CanvasEditorInternals, "data">, node: CanvasNode): CanvasNode {
  const { target, lastKnownText } = node.props;
  const { id } = asPlainObject(target);
  if (!lastKnownText || typeof id !== "string" || !data.getFile(id)?.locked) return node;
  return { ...node, props: { ...node.props, lastKnownText: "" } };
}
