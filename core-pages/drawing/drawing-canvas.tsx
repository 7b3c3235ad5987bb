import * as component from "@excalidraw/excalidraw";
import type { ExcalidrawElement, NonDeletedExcalidrawElement } from "@excalidraw/excalidraw/element/types";
import type { ExcalidrawImperativeAPI } from "@excalidraw/excalidraw/types";
import { createRoot } from "react-dom/client";
import { afterNextFrame } from "../../ui/kit/next-frame";
import {
  type RenewElement,
  readDrawingCardElement,
  relinkCopiedDrawingCards,
} from "../../ui/records/drawing/card-elements";
import { DRAWING_CARD_LINK_PREFIX } from "../../ui/records/drawing/constants";
import type { DrawingScene } from "../../ui/records/drawing/scene";
import type { StoredItemCard } from "../../ui/records/item-card/item-card";
import { detectCardClick } from "./card-element";
import { ComponentSurface, sceneForDrawingComponent } from "./component-surface";
import { DrawingCard, type DrawingCardPorts } from "./drawing-cards";
import { DrawingMainMenu } from "./main-menu";
import { keepShapeLibrary, readShapeLibrary } from "./shape-library";
import { TargetMoves } from "./target-moves";
import { isDrawingCardNearViewport } from "./viewport";
import "@excalidraw/excalidraw/index.css";
import "./component-look.css";

export interface DrawingCanvasPorts {
  readonly cards: DrawingCardPorts;
  /** Others share the drawing with somebody who may only look at it. */
  readonly isReadOnly: boolean;
  /** The key that starts placing a note, as it is shown. */
  readonly placeShortcut: string;
  onReady(canvas: DrawingCanvas): void;
  /** Something was drawn. */
  onChange(): void;
  openLink(link: string): void;
  placeNote(): void;
}

/** The drawing component with one drawing. */
export interface DrawingCanvas {
  readonly api: ExcalidrawImperativeAPI;
  readonly component: typeof component;
  readonly surface: ComponentSurface;
  readonly moves: TargetMoves;
}

const DOUBLE_CLICK_MS = 500;

/** Shows a scene in an element, ready to be drawn on. */
export function mountDrawingCanvas(
  host: HTMLElement,
  scene: DrawingScene,
  ports: DrawingCanvasPorts,
): { destroy(): void } {
  const { Excalidraw } = component;
  const initialData = { ...sceneForDrawingComponent(scene, currentTheme()), libraryItems: readShapeLibrary() };
  let canvas: DrawingCanvas | null = null;
  let before: readonly ExcalidrawElement[] = [];
  let clicked = { id: "", at: 0 };
  let isDrawn = false;

  const start = (api: ExcalidrawImperativeAPI) => {
    canvas = { api, component, surface: new ComponentSurface(component, api, scene), moves: new TargetMoves() };
    api.onPointerUp((tool, state) => {
      const card = detectCardClick(tool, state);
      const now = performance.now();
      const isSecond = card !== null && card.id === clicked.id && now - clicked.at < DOUBLE_CLICK_MS;
      clicked = { id: card?.id ?? "", at: now };
      if (card && isSecond) ports.cards.open(card.target);
    });
    ports.onReady(canvas);
  };

  const root = createRoot(host);
  root.render(
    <Excalidraw
      excalidrawAPI={start}
      viewModeEnabled={ports.isReadOnly}
      initialData={initialData}
      aiEnabled={false}
      onLibraryChange={keepShapeLibrary}
      onChange={(elements, appState, files) => {
        if (!isDrawn) {
          isDrawn = true;
          // To draw it all for the first time is enough for one frame, and so is to bring it to the screen.
          void afterNextFrame().then(() => host.classList.add("drawing-canvas--drawn"));
        }
        if (!canvas) return;
        const hasChanged = canvas.surface.hasChanged(elements, appState, files);
        if (hasChanged) {
          // Only copies add elements with a card.
          const isLonger = elements.length > before.length;
          const relinked = isLonger ? relinkCopiedDrawingCards(elements, before, renew) : elements;
          const followed = canvas.moves.follow(component, relinked);
          // Undo takes back the copy, and needs no press for its link.
          const captureUpdate = component.CaptureUpdateAction.NEVER;
          if (followed !== elements) canvas.api.updateScene({ elements: followed, captureUpdate });
        }
        before = elements;
        if (!hasChanged) return;
        ports.onChange();
      }}
      // What others show on the web is a link here: to look at a drawing asks nobody for anything.
      validateEmbeddable={(link) => link.startsWith(DRAWING_CARD_LINK_PREFIX)}
      renderEmbeddable={(element, appState) => {
        const card = cardOf(element);
        const isNear = isDrawingCardNearViewport(element, appState);
        return card && <DrawingCard elementId={element.id} card={card} isNear={isNear} ports={ports.cards} />;
      }}
      onLinkOpen={(element, event) => {
        event.preventDefault();
        const card = cardOf(element);
        const link = element.link ?? "";
        if (card) ports.cards.open(card.target);
        else if (component.isElementLink(link)) canvas?.api.scrollToContent(link, { animate: true });
        else ports.openLink(link);
      }}
    >
      <DrawingMainMenu component={component} placeShortcut={ports.placeShortcut} onPlaceNote={ports.placeNote} />
    </Excalidraw>,
  );
  const themes = new MutationObserver(() => canvas?.api.updateScene({ appState: { theme: currentTheme() } }));
  themes.observe(document.documentElement, { attributeFilter: ["data-theme"] });
  const parts = new MutationObserver(() => {
    // The component gives its menu button no name, and makes another one when its room changes.
    host.querySelector(".main-menu-trigger:not([aria-label])")?.setAttribute("aria-label", "Drawing menu");
    const link = host.querySelector(".excalidraw-hyperlinkContainer");
    link?.classList.toggle("drawing-card-link", link.querySelector(CARD_LINK) !== null);
  });
  parts.observe(host, { childList: true, subtree: true });
  return {
    destroy() {
      themes.disconnect();
      parts.disconnect();
      root.unmount();
    },
  };
}

/** How the component shows the link of an element, to be read or to be changed. */
const CARD_LINK = ["href", "value"].map((name) => `[${name}^="${DRAWING_CARD_LINK_PREFIX}"]`).join();

const renew: RenewElement = (element, changes) =>
  component.newElementWith(element as unknown as ExcalidrawElement, changes);

function currentTheme(): "light" | "dark" {
  return document.documentElement.dataset["theme"] === "light" ? "light" : "dark";
}

const cards = new WeakMap<object, StoredItemCard | null>();

/** The card of an element. All cards are drawn with every movement, so each record is read once. */
function cardOf(element: NonDeletedExcalidrawElement): StoredItemCard | null {
  const { customData } = element;
  if (!customData) return null;
  let card = cards.get(customData);
  if (card === undefined) {
    card = readDrawingCardElement(element);
    cards.set(customData, card);
  }
  return card;
}
