/*
 * Draws the toolbar that sets how a map is shown: a switch for selecting nodes, one for the text
 * of headings, and a menu of connector styles. The values come in as props and a press reports the
 * value that is wanted, so a button looks different only once the parent passes the new value
 * back. The toolbar's own state is just whether the connector menu is open. That menu shares its
 * arrow keys and Escape with the bulk menus, but handles focus and presses outside by itself.
 */
import { useEffect, useRef, useState } from "react";
import { LineIcon } from "../../item-card/kit-icon";
import type { MindmapConnector } from "../contracts/controller";
import { menuKeys } from "./bulk-buttons";
import { keepToItself } from "./events";
import { MindmapToolbarIcon } from "./icons";
import "./toolbars.css";

/** Each style as it is drawn. */
const CONNECTORS: readonly { readonly id: MindmapConnector; readonly label: string; readonly path: string }[] = [
  { id: "curved", label: "Curved", path: "M3 6C13 6 11 18 21 18" },
  { id: "straight", label: "Straight", path: "M3 6L21 18" },
  { id: "elbow", label: "Elbow", path: "M3 6H12V18H21" },
  { id: "rounded", label: "Rounded", path: "M3 6H8Q12 6 12 10V14Q12 18 16 18H21" },
];

export interface MapDisplayToolbarProps {
  readonly showAllText: boolean;
  readonly connector: string;
  readonly disabled: boolean;
  readonly selectMode?: boolean;
  /**
   * Without this handler the button for selecting nodes isn't drawn.
   */
  readonly onSelectMode?: ((on: boolean) => void) | undefined;
  readonly onShowAllText: (on: boolean) => void;
  readonly onConnector: (connector: MindmapConnector) => void;
}

/** How the map is drawn. */
export function MapDisplayToolbar(props: MapDisplayToolbarProps) {
  const { showAllText, disabled, selectMode = false, onSelectMode } = props;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a form's look.
    <div
      className="canvas-mindmap-view-toolbar nodrag nowheel"
      role="group"
      aria-label="Map display"
      onPointerDown={keepToItself}
      onDoubleClick={keepToItself}
      onWheel={keepToItself}
    >
      {onSelectMode && (
        <button
          type="button"
          aria-label="Select nodes"
          aria-pressed={selectMode}
          data-tooltip={selectMode ? "Stop selecting nodes" : "Select nodes: drag to lasso, click to add or remove"}
          onClick={() => onSelectMode(!selectMode)}
        >
          <MindmapToolbarIcon name="lasso" />
        </button>
      )}
      <button
        type="button"
        aria-label="Show all text"
        aria-pressed={showAllText}
        data-tooltip={showAllText ? "Show only the text each heading shows" : "Show all text"}
        disabled={disabled}
        onClick={() => props.onShowAllText(!showAllText)}
      >
        <TextGlyph />
      </button>
      <ConnectorMenu {...props} />
    </div>
  );
}

/** Lines of text: what shows and hides the text of headings. */
export function TextGlyph() {
  // Only a picture, hidden from screen readers, so the button around it has to bring the label.
  return (
    <span className="canvas-mindmap-view-toolbar-glyph" aria-hidden="true">
      <MindmapToolbarIcon name="text" />
    </span>
  );
}

function ConnectorMenu({ connector, disabled, onConnector }: MapDisplayToolbarProps) {
  const [isOpen, setOpen] = useState(false);
  const holder = useRef<HTMLSpanElement>(null);
  const menu = useRef<HTMLDivElement>(null);
  const trigger = useRef<HTMLButtonElement>(null);
  // A text that names no known style is shown as the first one, curved. This is for display only:
  // the parent isn't told of it.
  const current = CONNECTORS.find(({ id }) => id === connector) ?? CONNECTORS[0]!;

  useEffect(() => {
    if (!isOpen) return;
    // However the menu was opened, the focus goes to the checked item, as the menu's keys work
    // only while the focus is inside it. One item is always checked, because `current` comes from
    // the same list.
    menu.current?.querySelector<HTMLElement>('[aria-checked="true"]')?.focus({ preventScroll: true });
    const close = ({ target }: PointerEvent) => {
      // The holder's parent is the whole toolbar, so a press on a neighbouring button leaves the
      // menu open. A press on the trigger must not close it here either, or its click would open
      // it again.
      if (!holder.current?.parentElement?.contains(target as Node)) setOpen(false);
    };
    // The capture phase comes before the handlers of toolbars and map, which may stop the press on
    // its way.
    window.addEventListener("pointerdown", close, true);
    return () => window.removeEventListener("pointerdown", close, true);
  }, [isOpen]);

  // Serves Escape and a choice, where the focused item is about to vanish and the focus needs a
  // place. A press outside doesn't come through here, so the focus isn't pulled back from where
  // the person pressed.
  const close = () => {
    setOpen(false);
    trigger.current?.focus({ preventScroll: true });
  };
  const label = `Connector style: ${current.label}`;
  return (
    <span ref={holder} className="canvas-mindmap-bulk-group">
      <button
        ref={trigger}
        type="button"
        aria-label={label}
        data-tooltip={label}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        disabled={disabled}
        onClick={() => setOpen(!isOpen)}
      >
        <ConnectorGlyph path={current.path} />
      </button>
      {isOpen && (
        <div
          ref={menu}
          className="canvas-mindmap-connector-menu"
          role="menu"
          aria-label="Connector style"
          onKeyDown={menuKeys(menu, close)}
        >
          {CONNECTORS.map(({ id, label: name, path }) => (
            <button
              key={id}
              type="button"
              role="menuitemradio"
              aria-checked={id === current.id}
              onClick={() => {
                // Choosing the style that is already set is reported as well.
                onConnector(id);
                close();
              }}
            >
              <ConnectorGlyph path={path} />
              {name}
            </button>
          ))}
        </div>
      )}
    </span>
  );
}

function ConnectorGlyph({ path }: { readonly path: string }) {
  return (
    <LineIcon>
      <path d={path} />
    </LineIcon>
  );
}
