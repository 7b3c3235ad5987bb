/*
 * Draws a palette button that opens a dialog with rows of colours, choices and commands. The
 * button holds the open state, and the popover is mounted only while that is true, so its
 * listeners and key layer come and go with it. The popover is drawn into the body, measures
 * itself, and is placed in window coordinates beside the button. Rows report through the callbacks
 * of their section, and a command can also close the dialog.
 */
import { useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { CardPaletteIcon } from "../../../ui/item-card/action-icons";
import { openKeyLayer } from "../../../ui/kit/key-layers";
import type { CanvasPoint } from "../../../ui/records/canvas/types";
import type {
  Optional,
  PaletteColorRow,
  PaletteCommand,
  PalettePopover,
  PaletteSection,
  PaletteSegments,
} from "../contracts/palette";
import { HiddenColorInput, keepToItself, pressColorInput } from "./color-input";
import { palettePopoverPlace } from "./popover-place";

/** Before it is measured. */
const DEFAULT_SIZE = { width: 240, height: 200 };
/**
 * Used for the first render alone: the layout effect settles the real place before the browser
 * paints, so no jump is seen.
 */
const FIRST_PLACE: CanvasPoint = { x: 8, y: 8 };
export const COLOR_PICKER = ".quimbel-color-picker";

export function PalettePopoverButton({ action }: { readonly action: PalettePopover }) {
  const { title, ariaLabel = title, className = "", icon, sections } = action;
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  // Has to stay the same function between renders. The popover's effect depends on it, and a new
  // one would set up the listeners again and throw the focus back to the first button.
  const close = useCallback(() => setOpen(false), []);
  return (
    <>
      <button
        ref={button}
        type="button"
        className={`kit-icon-button kit-icon-button--small canvas-node-palette-btn nodrag ${className}`.trim()}
        data-tooltip={title}
        aria-label={ariaLabel}
        aria-expanded={isOpen}
        aria-haspopup="dialog"
        onClick={(event) => {
          event.stopPropagation();
          setOpen(!isOpen);
        }}
      >
        {icon ?? <CardPaletteIcon />}
      </button>
      {isOpen && button.current && (
        <Popover title={title} sections={sections} button={button.current} onClose={close} />
      )}
    </>
  );
}

interface PopoverProps {
  readonly title: string;
  readonly sections: readonly Optional<PaletteSection>[];
  readonly button: HTMLElement;
  readonly onClose: () => void;
}

function Popover({ title, sections, button, onClose }: PopoverProps) {
  const element = useRef<HTMLDivElement>(null);
  const [place, setPlace] = useState(FIRST_PLACE);

  // Works out the place from the button's and the popover's present boxes. It runs after mounting,
  // when the sections change, and on each resize or scroll.
  const settle = useCallback(() => {
    const box = element.current?.getBoundingClientRect();
    // A width of 0 means there is no layout to measure, and the default size stands in.
    const size = box && box.width > 0 ? box : DEFAULT_SIZE;
    const next = palettePopoverPlace(button.getBoundingClientRect(), size, {
      width: window.innerWidth,
      height: window.innerHeight,
    });
    // Returning the old object when nothing moved lets React skip the render, which matters as
    // scroll events come in quick succession.
    setPlace((now) => (now.x === next.x && now.y === next.y ? now : next));
  }, [button]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: other sections are another size
  useLayoutEffect(settle, [settle, sections]);

  useEffect(() => {
    const popover = element.current!;
    // Moves the keyboard into the dialog, without scrolling the page to it. With no button inside,
    // the focus stays where it was.
    popover.querySelector<HTMLElement>("button")?.focus({ preventScroll: true });
    const stop = new AbortController();
    // Scroll events of inner elements don't bubble, so only a capturing listener on the window
    // hears them. Capturing also lets closeOutside run before a handler further in can stop the
    // event. The shared signal removes all three listeners at once.
    const options = { capture: true, signal: stop.signal };
    window.addEventListener("resize", settle, options);
    window.addEventListener("scroll", settle, options);
    const closeOutside = ({ target }: Event) => {
      // The button counts as inside: if pressing it closed the popover here, the click that
      // follows would open it again. The colour picker counts as well, wherever in the page it is
      // drawn, or choosing a colour would close the row it belongs to.
      const isInside =
        target instanceof Element &&
        (button.contains(target) || popover.contains(target) || target.closest(COLOR_PICKER));
      if (!isInside) onClose();
    };
    window.addEventListener("pointerdown", closeOutside, options);
    const leaveKeys = openKeyLayer({
      element: popover,
      passive: true,
      handleKey(event) {
        // The picker of a colour row hears its own Escape.
        if (event.key !== "Escape" || document.querySelector(COLOR_PICKER)) return;
        event.preventDefault();
        event.stopPropagation();
        onClose();
        // The focused element goes away with the popover, so the keyboard is led back to where it
        // came from. A press outside doesn't do this.
        button.focus({ preventScroll: true });
      },
    });
    return () => {
      stop.abort();
      leaveKeys();
    };
  }, [button, onClose, settle]);

  // React hands events of the popover to the card that holds its button, however far away it is drawn.
  return createPortal(
    <div
      ref={element}
      role="dialog"
      aria-label={title}
      className="kit-raised canvas-palette-popover nodrag nowheel"
      style={{ left: place.x, top: place.y }}
      onClick={keepToItself}
      onDoubleClick={keepToItself}
      onPointerDown={keepToItself}
      onMouseDown={keepToItself}
      onKeyDown={keepToItself}
    >
      <h3 className="canvas-palette-popover-heading">{title}</h3>
      {sections.map(
        (section) =>
          section && <PopoverSectionRow key={section.key ?? section.label} section={section} onClose={onClose} />,
      )}
    </div>,
    document.body,
  );
}

export interface PopoverSectionRowProps {
  readonly section: PaletteSection;
  readonly onClose: () => void;
}

export function PopoverSectionRow({ section, onClose }: PopoverSectionRowProps) {
  switch (section.kind) {
    case "heading":
      return <h4 className="canvas-palette-popover-heading">{section.label}</h4>;
    case "color":
      return <ColorRow section={section} />;
    case "segmented":
      return <SegmentedRow section={section} />;
    case "action":
      return <ActionRow section={section} onClose={onClose} />;
    // A section of an unknown kind draws nothing.
    default:
      return null;
  }
}

function ColorRow({ section }: { readonly section: PaletteColorRow }) {
  const { label, ariaLabel = label, value, fallback, pickerValue, onChange, onClear, cleared, clearLabel } = section;
  const swatch = useRef<HTMLButtonElement>(null);
  // The swatch and the picker have different defaults. With no value, a fallback of "red" and a
  // pickerValue of "#00ff00", the swatch shows red while the picker starts from green.
  const style = { "--canvas-palette-swatch": value || fallback || "transparent" } as Record<string, string>;
  return (
    <div className="canvas-palette-popover-row">
      <span className="canvas-palette-popover-row-label">{label}</span>
      <button
        ref={swatch}
        type="button"
        className="canvas-palette-swatch"
        data-tooltip={ariaLabel}
        aria-label={ariaLabel}
        data-color-unset={cleared ? "" : undefined}
        style={style}
        onClick={(event) => pressColorInput(event.currentTarget)}
      />
      <HiddenColorInput
        className="canvas-palette-swatch-input"
        anchorRef={swatch}
        value={value || pickerValue || "#000000"}
        {...{ ariaLabel, onChange, onClear, cleared, clearLabel }}
      />
    </div>
  );
}

/**
 * The pressed option is found by strict equality with value. Keys are made with String, so the
 * options 1 and "1" would clash. Choosing leaves the popover open.
 */
function SegmentedRow({ section }: { readonly section: PaletteSegments }) {
  const { label, ariaLabel = label, value, options, onChange } = section;
  return (
    <div className="canvas-palette-popover-row">
      <span className="canvas-palette-popover-row-label">{label}</span>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset brings a frame of its own */}
      <div className="canvas-palette-segment" role="group" aria-label={ariaLabel}>
        {options.map((option) => (
          <button
            key={String(option.value)}
            type="button"
            className="canvas-palette-segment-btn"
            data-tooltip={option.title ?? option.label}
            aria-label={option.label}
            aria-pressed={option.value === value}
            onClick={() => onChange(option.value)}
          >
            {option.icon ?? option.text ?? option.label}
          </button>
        ))}
      </div>
    </div>
  );
}

function ActionRow({ section, onClose }: { readonly section: PaletteCommand; readonly onClose: () => void }) {
  const { label, className = "", onClick, keepOpen } = section;
  return (
    <div className="canvas-palette-popover-row canvas-palette-popover-row--action">
      <button
        type="button"
        className={`canvas-palette-popover-action ${className}`.trim()}
        onClick={(event) => {
          // The command runs before the popover closes. If it throws, the popover stays open; if
          // it returns a promise, nobody waits for it.
          onClick(event);
          if (!keepOpen) onClose();
        }}
      >
        {label}
      </button>
    </div>
  );
}
