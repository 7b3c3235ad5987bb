/*
 * Draws a stored item card within a drawing, with buttons to colour it, set it up and open it. It
 * keeps no copy of the card: a press goes out through the ports, with the element's id where the
 * element is to change, and a new colour appears once a changed card is passed in. In a read-only
 * drawing, only the button to open is added. Presses are stopped at the buttons, so that the
 * drawing around them doesn't take them for its own.
 */
import { memo, type ReactNode, type RefObject, type SyntheticEvent, useRef } from "react";
import type { HoverCallback } from "../../ui/editor/kit/contracts/link-hover";
import { CardColorInput, CardPaletteIcon } from "../../ui/item-card/action-icons";
import type { ItemCardData, ItemCardDataApi } from "../../ui/item-card/contracts";
import { ItemCard } from "../../ui/item-card/item-card";
import { KitIcon } from "../../ui/item-card/kit-icon";
import type { StoredItemCard } from "../../ui/records/item-card/item-card";

/** What the cards of a drawing can do. */
export interface DrawingCardPorts {
  readonly data: ItemCardDataApi;
  /** The drawing, and so its cards, can only be looked at. */
  readonly isReadOnly: boolean;
  readonly onHoverLink: HoverCallback | null;
  open(target: StoredItemCard["target"]): void;
  openSettings(elementId: string, card: StoredItemCard, trigger: HTMLElement, data: ItemCardData): void;
  /**
   * Gets only the members that change: { backgroundColor: "" } takes the colour back and names
   * nothing else.
   */
  change(elementId: string, changes: Partial<StoredItemCard>): void;
}

export interface DrawingCardProps {
  readonly elementId: string;
  readonly card: StoredItemCard;
  readonly isNear: boolean;
  readonly ports: DrawingCardPorts;
}

/** A note or file in a drawing, with its buttons. */
export const DrawingCard = memo(function DrawingCard({ elementId, card, isNear, ports }: DrawingCardProps) {
  const colorButton = useRef<HTMLButtonElement>(null);
  // The colour button reaches the hidden input through this span and passes its click on.
  const colorInput = useRef<HTMLSpanElement>(null);
  const { backgroundColor, target } = card;
  // An empty string stands for no colour. The input can't show that, and gets white instead.
  const setColor = (color: string) => ports.change(elementId, { backgroundColor: color });
  return (
    <ItemCard
      card={card}
      api={ports.data}
      isVisible={isNear}
      onHoverLink={ports.onHoverLink}
      actions={(data) => (
        <>
          {!ports.isReadOnly && (
            <>
              <span ref={colorInput} hidden>
                <CardColorInput
                  value={backgroundColor || "#ffffff"}
                  anchorRef={colorButton}
                  onChange={(event) => setColor(event.currentTarget.value)}
                  onClear={() => setColor("")}
                  clearLabel="No colour"
                  isCleared={backgroundColor === ""}
                  tabIndex={-1}
                  aria-hidden
                />
              </span>
              <DrawingCardColorControl
                buttonRef={colorButton}
                color={backgroundColor}
                onClear={() => setColor("")}
                onOpen={() => colorInput.current?.querySelector("input")?.click()}
              />
              <CardButton label="Card settings" onPress={(button) => ports.openSettings(elementId, card, button, data)}>
                <KitIcon name="options" />
              </CardButton>
            </>
          )}
          <CardButton label="Open" onPress={() => ports.open(target)}>
            <KitIcon name="maximize" />
          </CardButton>
        </>
      )}
    />
  );
});

export interface DrawingCardColorControlProps {
  readonly buttonRef: RefObject<HTMLButtonElement>;
  readonly color: string;
  onClear(): void;
  onOpen(): void;
}

/** The buttons that give a card a background colour, and take it back. */
export function DrawingCardColorControl({ buttonRef, color, onClear, onOpen }: DrawingCardColorControlProps) {
  // With an empty colour only the palette button is drawn, as there is nothing to clear.
  return (
    <span className="drawing-item-card__color-control">
      <CardButton label="Card background colour" buttonRef={buttonRef} onPress={onOpen}>
        <CardPaletteIcon />
      </CardButton>
      {color && (
        <CardButton
          label="Clear card background colour"
          className="drawing-item-card__clear-color kit-glyph"
          onPress={onClear}
        >
          ×
        </CardButton>
      )}
    </span>
  );
}

interface CardButtonProps {
  readonly label: string;
  readonly className?: string;
  readonly buttonRef?: RefObject<HTMLButtonElement>;
  readonly children: ReactNode;
  /**
   * Gets the button itself, so that something can be opened beside it: the settings pass it on as
   * their trigger.
   */
  onPress(button: HTMLButtonElement): void;
}

/** A press on a card's button is none on the drawing below it. */
function CardButton({ label, className = "", buttonRef, children, onPress }: CardButtonProps) {
  // Pointer presses and double clicks end here. If they went on, the drawing could take them for a
  // press on the element that holds the card.
  const stop = (event: SyntheticEvent) => event.stopPropagation();
  return (
    <button
      ref={buttonRef}
      type="button"
      className={`kit-icon-button kit-icon-button--small drawing-item-card__action ${className}`.trim()}
      title={label}
      aria-label={label}
      onPointerDown={stop}
      onPointerUp={stop}
      onDoubleClick={stop}
      onKeyDown={(event) => {
        // Enter and Space press a focused button, so the drawing mustn't get them as well. Other
        // keys, such as Escape, go on to it.
        if (event.key === "Enter" || event.key === " ") event.stopPropagation();
      }}
      onClick={(event) => {
        event.stopPropagation();
        onPress(event.currentTarget);
      }}
    >
      {children}
    </button>
  );
}
