import { type Ref, useCallback, useRef } from "react";
import { joinTabStops } from "../../../ui/kit/joined-stops";

/** For the element of a toolbar: the keyboard passes it with one press of Tab, and goes through it with the arrows. */
export function useToolbarKeys(given?: Ref<HTMLDivElement>): (element: HTMLDivElement | null) => void {
  const end = useRef<(() => void) | null>(null);
  return useCallback(
    (element) => {
      end.current?.();
      end.current = element && joinTabStops(element, "button");
      if (typeof given === "function") given(element);
      else if (given) (given as { current: HTMLDivElement | null }).current = element;
    },
    [given],
  );
}
