import { useEffect, useRef } from "react";
import { createIcon, type IconName } from "../shell/kit/icons";

/** An icon of the interface kit inside a React component. */
export function KitIcon({ name, size = 16 }: { readonly name: IconName; readonly size?: number }) {
  const host = useRef<HTMLSpanElement>(null);
  useEffect(() => host.current?.replaceChildren(createIcon(name, size)), [name, size]);
  return <span ref={host} className="kit-icon" aria-hidden="true" />;
}
