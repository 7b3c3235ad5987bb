/*
 * Puts the element that createIcon makes into a span React leaves empty, and swaps it before the
 * browser paints whenever icon or size changes.
 */
import type { IconNode } from "lucide";
import { useLayoutEffect, useRef } from "react";
import { createIcon, type IconName } from "../../../ui/shell/kit/icons";

/** An icon of the interface kit inside a component. */
export function KitIcon({ icon, size }: { readonly icon: IconName | IconNode; readonly size?: number }) {
  const host = useRef<HTMLSpanElement>(null);
  useLayoutEffect(() => host.current?.replaceChildren(createIcon(icon, size)), [icon, size]);
  return <span ref={host} className="canvas-icon" aria-hidden="true" />;
}
