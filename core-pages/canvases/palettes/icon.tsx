import type { IconNode } from "lucide";
import { useLayoutEffect, useRef } from "react";
import { createIcon, type IconName } from "../../../ui/kit/icons";

/** An icon of the application's set, or one that this page alone needs. */
export function Icon({ name, size = 16 }: { readonly name: IconName | IconNode; readonly size?: number }) {
  const host = useRef<HTMLSpanElement>(null);
  useLayoutEffect(() => host.current?.replaceChildren(createIcon(name, size)), [name, size]);
  return <span ref={host} className="canvas-icon" aria-hidden="true" />;
}
