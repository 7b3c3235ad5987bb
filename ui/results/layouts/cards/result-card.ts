/*
 * Builds the card of one search result and wires what can be done with it: opening, selecting,
 * expanding and dragging. The parts are added in order, cover, body, then preview, and the steps
 * that look for controls run after the body is there. Pictures and previews start work that
 * outlives the building, so they register endings that releaseCard runs. When a row changes, a new
 * card is built and replaceCardKeepingPreview swaps it in without losing the shown text or the
 * focus.
 */
import { buildElement } from "../../../kit/build-element";
import { classifyMediaUrl } from "../../../note/links/media-url";
import { isTaskDone } from "../../../records/routines/task-state";
import { CARD_DRAG_TYPE } from "../../constants";
import type { CardCover, ViewRow } from "../../contract/columns";
import type { CardLayoutContext } from "../../contract/layouts";
import { mountCardCoverImage } from "../../media/cover-image";
import { holdCardDragDuringPress } from "./card-drag";
import { onCardRelease, releaseCard } from "./card-endings";
import { createExpandToggle, setCardExpanded } from "./card-expansion";
import { createFieldSection, shownFields } from "./card-fields";
import { syncTabStops, takeTurn } from "./card-keys";
import { mountCardPreview } from "./card-preview";
import { createSelectButton } from "./select-button";
import { createTaskCheck } from "./task-check";
import "./result-card.css";

const CARD = "quimbel-search-card";
const PREVIEW = `:scope > .${CARD}-preview`;

export interface ResultCardOptions {
  /** The keys of the fields that always show, and of those that show once the card is expanded. */
  readonly properties: readonly string[];
  readonly expandedProperties: readonly string[];
  readonly showFieldLabels: boolean;
  /** How many blocks of the note's text are shown; 0 for none. */
  readonly previewParagraphs: number;
  /**
   * Null for a card without a picture; no cover element is made then.
   */
  readonly cover: CardCover | null;
  readonly isDraggable: boolean;
  readonly classes?: readonly string[];
  readonly onDragStart?: (event: DragEvent) => void;
  readonly onDragEnd?: () => void;
  readonly onCoverUnavailable?: (card: HTMLElement) => void;
  /** Null for a note without text. */
  readonly onPreviewRendered?: (card: HTMLElement, rendered: HTMLElement | null) => void;
}

/** One result as a card: its title, its picture, chosen fields, and the beginning of its text. */
export function buildResultCard(row: ViewRow, context: CardLayoutContext, options: ResultCardOptions): HTMLElement {
  const { showFieldLabels: showLabels, previewParagraphs: blocks } = options;
  const card = buildElement("article", {
    class: [CARD, ...(options.classes ?? [])].join(" "),
    "data-id": row.id,
    "data-card-draggable": options.isDraggable ? "true" : undefined,
  });
  card.classList.toggle(`${CARD}--done`, row.type === "task" && isTaskDone(row));
  if (options.cover) addCover(card, options.cover, context, options);

  // Resolved once for both the section and the button: if none of these fields has something to
  // show, the card gets neither.
  const further = shownFields(row, options.expandedProperties, context);
  card.append(
    buildElement(
      "div",
      { class: `${CARD}-body` },
      createHead(row, context),
      createFieldSection(row, shownFields(row, options.properties, context), { showLabels }),
      createFieldSection(row, further, { showLabels, isExpandedPart: true }),
    ),
  );
  // Needs the body in the card, because the button is appended to it.
  if (further.length > 0) makeExpandable(card, row.id, context);
  if (context.selectionMode) card.classList.toggle(`${CARD}--selected`, context.isSelected(row.id));
  if (options.isDraggable) makeDraggable(card, row.id, options);
  listenToCard(card, row, context);
  // Takes the controls made so far out of the Tab order, as a new card isn't the current one. It
  // has to follow the expand button and the head.
  syncTabStops(card);

  if (blocks > 0) {
    mountCardPreview(card, {
      row,
      context,
      blocks,
      // The rendered text can bring links and other controls, which would be reachable by Tab on
      // every card without a second pass.
      onRendered: (rendered) => {
        syncTabStops(card);
        options.onPreviewRendered?.(card, rendered);
      },
    });
  }
  return card;
}

function createHead(row: ViewRow, context: CardLayoutContext): HTMLElement {
  const { id } = row;
  return buildElement(
    "div",
    { class: `${CARD}-head` },
    context.selectionMode && createSelectButton(id, context.isSelected(id), () => context.onToggleSelection(id)),
    createTaskCheck(row, context),
    buildElement("div", {
      class: `${CARD}-title`,
      role: "link",
      text: row.title || "Untitled",
      // The title is no real link, so the keys that press it are handled here. The default is
      // stopped because Space would scroll the page.
      onKeydown: (event) => {
        if (event.key !== "Enter" && event.key !== " ") return;
        event.preventDefault();
        press(row, context, event);
      },
    }),
    buildElement("span", { class: `${CARD}-actions` }, context.createOpenButton(row)),
  );
}

/** What has its own answer to a press. */
const OWN_PRESS =
  'a, button, input, select, textarea, label, iframe, video, audio, summary, [role="button"], .md-wikilink, .md-tag-pill';

/**
 * A click on the title also ends up here: its role "link" isn't in OWN_PRESS, so it needs no click
 * handler of its own.
 */
function listenToCard(card: HTMLElement, row: ViewRow, context: CardLayoutContext): void {
  card.addEventListener("click", (event) => {
    const { target } = event;
    if (event.defaultPrevented || !(target instanceof Element) || target.closest(OWN_PRESS)) return;
    // Whoever has just selected some words of the card doesn't want to leave.
    const selection = getSelection();
    if (selection && !selection.isCollapsed && card.contains(selection.anchorNode)) return;
    press(row, context, event);
  });
  card.addEventListener("contextmenu", (event) => context.onContextMenu(event, row));
}

/**
 * Mouse and keyboard share this path, so Ctrl or Cmd selects with a click as well as with Enter on
 * the title. In selection mode no modifier is needed.
 */
function press({ id }: ViewRow, context: CardLayoutContext, event: MouseEvent | KeyboardEvent): void {
  if (context.selectionMode || event.ctrlKey || event.metaKey) context.onToggleSelection(id);
  else context.openNote(id);
}

function addCover(card: HTMLElement, cover: CardCover, context: CardLayoutContext, options: ResultCardOptions): void {
  const video = cover.source ? classifyMediaUrl(cover.source) : null;
  // The video's id is kept on the element so that the preview can drop this cover once the same
  // video has a player in the text.
  const element = buildElement("div", {
    class: `${CARD}-cover`,
    "data-fit": cover.fit,
    "data-video-thumb": video?.type === "youtube" ? video.id : undefined,
  });
  card.classList.add(`${CARD}--cover`);
  card.append(element);
  const end = mountCardCoverImage(element, cover.target, {
    dataApi: context.dataApi,
    // The class goes along with the element, so that the card isn't styled as one with a picture
    // it no longer has.
    onUnavailable: () => {
      element.remove();
      card.classList.remove(`${CARD}--cover`);
      options.onCoverUnavailable?.(card);
    },
  });
  onCardRelease(card, end);
}

function makeExpandable(card: HTMLElement, id: string, context: CardLayoutContext): void {
  const { expandedCardIds } = context;
  // Must be set first: setCardExpanded does nothing on a card without this mark.
  card.dataset.cardExpandable = "true";
  const toggle = createExpandToggle(() => {
    const isExpanded = card.dataset.cardExpanded !== "true";
    setCardExpanded(card, isExpanded);
    // The set belongs to the context and not to the card, so a card built anew for the same row
    // opens as it was left. It is updated before the context hears of the change.
    if (isExpanded) expandedCardIds.add(id);
    else expandedCardIds.delete(id);
    context.onCardExpansionChange();
  });
  card.querySelector(`.${CARD}-body`)?.append(toggle);
  // The button is created without text and gets its label here, so it has to be in the card
  // already.
  setCardExpanded(card, expandedCardIds.has(id));
}

function makeDraggable(card: HTMLElement, id: string, options: ResultCardOptions): void {
  card.draggable = true;
  card.addEventListener("dragstart", (event) => {
    if (!event.dataTransfer) return;
    event.dataTransfer.setData(CARD_DRAG_TYPE, id);
    event.dataTransfer.effectAllowed = "move";
    card.classList.add(`${CARD}--dragging`);
    options.onDragStart?.(event);
  });
  card.addEventListener("dragend", () => {
    card.classList.remove(`${CARD}--dragging`);
    options.onDragEnd?.();
  });
  // While one of these is pressed the card stops being draggable, so text can be selected in it.
  // This works only with the data-card-draggable mark that buildResultCard has set.
  for (const control of card.querySelectorAll<HTMLElement>("input, select, textarea, iframe")) {
    holdCardDragDuringPress(card, control);
  }
}

/** Puts a card in the place of its former self. What that showed of the note stays until the new text is there. */
export function replaceCardKeepingPreview(old: HTMLElement, next: HTMLElement): void {
  const shown = old.querySelector<HTMLElement>(PREVIEW);
  const preview = next.querySelector<HTMLElement>(PREVIEW);
  if (shown && preview && shown.textContent !== "Loading…") {
    // A copy is taken because releasing the old card destroys its preview. Frames are left out,
    // since a copied one would load its page again. The class comes along too, so a message such
    // as "No content" keeps its look.
    const copy = shown.cloneNode(true) as HTMLElement;
    for (const frame of copy.querySelectorAll("iframe")) frame.remove();
    preview.className = copy.className;
    preview.replaceChildren(...copy.childNodes);
  }
  // Where the focus is must be noted while the old card is still in the document, as removing it
  // loses the focus. The returned function runs last, because only an element in the document can
  // take it.
  const focusAgain = takeTurn(old, next);
  releaseCard(old);
  old.replaceWith(next);
  focusAgain();
}
