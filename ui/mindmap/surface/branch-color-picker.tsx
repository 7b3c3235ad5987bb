import { useEffect, useRef } from "react";
import { CardColorInput, CardPaletteIcon } from "../../item-card/action-icons";
import type { BranchColorPreview } from "./branch-regions";

const FIRST_COLOR = "#4a7ce0";

export interface BranchColorPickerProps<Heading extends { readonly id: string; readonly color: string | null }> {
  readonly heading: Heading;
  /** Null takes the colour away. */
  readonly onChange: (heading: Heading, color: string | null) => void;
  /** Hears each colour that is tried out, and null once the picker closes. */
  readonly onPreview: (preview: BranchColorPreview | null) => void;
  readonly onPickerOpenChange?: (open: boolean) => void;
}

/** The colour of a heading and all below it. */
export function BranchColorPicker<Heading extends { readonly id: string; readonly color: string | null }>(
  props: BranchColorPickerProps<Heading>,
) {
  const { heading, onChange, onPreview } = props;
  const holder = useRef<HTMLSpanElement>(null);
  const button = useRef<HTMLButtonElement>(null);
  const newest = useRef(props);
  newest.current = props;
  /** React puts the heading's colour back into the input after each step. */
  const tried = useRef<string | null>(null);

  useEffect(() => {
    const input = holder.current?.querySelector("input");
    if (!input) return;
    const listening = new AbortController();
    const { signal } = listening;
    let isOpen = false;
    const tell = (open: boolean) => () => {
      isOpen = open;
      if (!open) newest.current.onPreview(null);
      newest.current.onPickerOpenChange?.(open);
    };
    input.addEventListener("quimbel:color-picker-open", tell(true), { signal });
    input.addEventListener("quimbel:color-picker-close", tell(false), { signal });
    // React hears each step of the picker as a change. Only this one is the person's choice.
    const choose = () => newest.current.onChange(newest.current.heading, tried.current ?? input.value);
    input.addEventListener("change", choose, { signal });
    return () => {
      listening.abort();
      // A heading that gets its first colour is drawn anew, and its picker closes with it.
      if (isOpen) tell(false)();
      else newest.current.onPreview(null);
    };
  }, []);

  return (
    <span ref={holder} className="canvas-mindmap-branch-color">
      <button
        ref={button}
        type="button"
        className="canvas-mindmap-heading-palette-btn"
        aria-label="Branch colour"
        data-tooltip="Branch colour"
        onClick={() => holder.current?.querySelector("input")?.click()}
      >
        <CardPaletteIcon />
        {heading.color && (
          <span className="canvas-mindmap-branch-color-indicator" style={{ background: heading.color }} />
        )}
      </button>
      <CardColorInput
        className="canvas-mindmap-branch-color-input"
        anchorRef={button}
        tabIndex={-1}
        aria-hidden
        aria-label="Branch colour"
        value={heading.color ?? FIRST_COLOR}
        isCleared={heading.color === null}
        clearLabel="No colour"
        onClear={() => onChange(heading, null)}
        onChange={({ currentTarget }) => {
          tried.current = currentTarget.value;
          onPreview({ id: heading.id, color: currentTarget.value });
        }}
      />
    </span>
  );
}
