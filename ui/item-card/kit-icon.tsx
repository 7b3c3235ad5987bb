import { type ReactNode, useEffect, useRef } from "react";
import { createIcon, type IconName } from "../kit/icons";

/** An icon of the interface kit inside a React component. */
export function KitIcon({ name, size = 16 }: { readonly name: IconName; readonly size?: number }) {
  const host = useRef<HTMLSpanElement>(null);
  useEffect(() => host.current?.replaceChildren(createIcon(name, size)), [name, size]);
  return <span ref={host} className="kit-icon" aria-hidden="true" />;
}

/** A drawing of lines that the kit has no icon for, in a field of 24 by 24. */
export function LineIcon({ children }: { readonly children: ReactNode }) {
  return (
    <svg
      className="kit-icon"
      width="16"
      height="16"
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth="2"
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
    >
      {children}
    </svg>
  );
}
