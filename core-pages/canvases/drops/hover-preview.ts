import { type MouseEvent, useEffect, useRef } from "react";
import type { ItemTarget } from "../../../ui/records/item-card/targets";
import type { CanvasNodeData } from "../contracts/node-data";

/** Crossing a card on the way to another one opens nothing. */
const PREVIEW_DELAY_MS = 700;

/** Shows the text of a note beside its card when the pointer rests there. For cards that don't show it themselves. */
export function useHoverPreview(data: CanvasNodeData, target: ItemTarget | null, isWanted: boolean) {
  const timer = useRef<ReturnType<typeof setTimeout>>();
  const isOn = isWanted && target?.kind === "meta" && !data.suppressCanvasHover;
  const stop = () => {
    clearTimeout(timer.current);
    timer.current = undefined;
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: whatever changes, the wait is over
  useEffect(() => stop, [isOn]);
  return {
    onMouseOver({ currentTarget, buttons }: MouseEvent<HTMLElement>) {
      if (!isOn || buttons !== 0 || timer.current !== undefined) return;
      timer.current = setTimeout(
        () => data.onHoverOpen(target, currentTarget.getBoundingClientRect()),
        PREVIEW_DELAY_MS,
      );
    },
    onMouseOut({ currentTarget, relatedTarget }: MouseEvent<HTMLElement>) {
      if (relatedTarget instanceof Node && currentTarget.contains(relatedTarget)) return;
      if (timer.current !== undefined) data.onHoverLeave();
      stop();
    },
  };
}
