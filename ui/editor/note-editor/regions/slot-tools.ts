/*
 * Builds the overlay of a slot: a grip that reorders it and a menu for its title and widget. The
 * grip leads by pointer or arrow keys to `moveSlot`, which saves the new order and then gives the
 * focus back to the moved slot's grip. The menu's changes go through the region's record or the
 * slot's context. A drag only marks a target while it lasts and changes nothing before the pointer
 * is let go.
 */
import { buildElement } from "../../../kit/build-element";
import { createButton } from "../../../kit/controls";
import { copyTextToClipboard } from "../../../kit/copy-text";
import { claimFocus } from "../../../kit/focus";
import { createIcon } from "../../../kit/icons";
import { showToast } from "../../../kit/toast";
import { addWidget } from "./add-widget";
import type { RegionSlotContext, ShownRegion } from "./contracts";
import { moveRegionSlot, type SlotPlacement, setSlotTitle } from "./region-changes";
import { showSlotTitleDialog } from "./slot-title-dialog";

/** A press that moves less is no drag. */
const DRAG_DISTANCE = 5;
const TARGET = "cm-quimbel-region-slot--drop-target";

/** What lies over a slot while slots are edited: the grip that moves it, and what can be done with what it shows. */
export function createSlotTools(context: RegionSlotContext, index: number): HTMLElement {
  return buildElement(
    "div",
    { class: "cm-quimbel-region-slot-overlay" },
    createGrip(context, index),
    createWidgetMenu(context),
  );
}

function createWidgetMenu(context: RegionSlotContext): HTMLElement {
  const { region, slot } = context;
  const { widget, title } = slot;
  const button = (label: string, act: () => unknown) =>
    createButton({
      label,
      small: true,
      // The click stops here, so that handlers on the slot around the menu don't take it as
      // theirs.
      onClick: (event) => {
        event.stopPropagation();
        void act();
      },
    });
  const editTitle = async () => {
    const next = await showSlotTitleDialog(title ?? null);
    // Null means the dialog was cancelled, and the old title stays. The title is set in the record
    // as stored by then, found by the slot's id.
    if (next) await region.saveRegionRecord((stored) => setSlotTitle(stored, slot.id, next));
  };
  return buildElement(
    "div",
    { class: "cm-quimbel-region-widget-menu" },
    button(title?.text ? "Edit title" : "Title", editTitle),
    button("Replace", () => addWidget(context)),
    widget && button("Copy", () => copyWidget(JSON.stringify(widget))),
    widget && button("Remove", () => context.setWidget(null)),
  );
}

/**
 * A failed copy ends in a message, so the menu can call this without waiting for it.
 */
async function copyWidget(definition: string): Promise<void> {
  try {
    await copyTextToClipboard(definition);
    showToast({ message: "Widget copied. Paste it into another slot with Add, Paste definition." });
  } catch {
    showToast({ message: "The widget could not be copied." });
  }
}

function createGrip({ region, slot }: RegionSlotContext, index: number): HTMLElement {
  const grip: HTMLElement = buildElement(
    "button",
    {
      type: "button",
      class: "kit-icon-button kit-icon-button--small cm-quimbel-region-slot-drag",
      title: "Drag to reorder slot",
      "aria-label": "Drag to reorder slot, or move it with the arrow keys",
      onPointerdown: (event) => dragSlot(region, slot.id, grip, event),
      onKeydown: (event) => {
        const forward = event.key === "ArrowRight" || event.key === "ArrowDown";
        if (!forward && event.key !== "ArrowLeft" && event.key !== "ArrowUp") return;
        event.preventDefault();
        event.stopPropagation();
        // ArrowLeft at index 1 finds slot 0 and moves before it. At index 0 it finds nothing: the
        // slot stays, though the key is used up.
        const neighbour = region.props?.slots[index + (forward ? 1 : -1)];
        if (neighbour) void moveSlot(region, slot.id, neighbour.id, forward ? "after" : "before");
      },
    },
    createIcon("drag", 14),
  );
  return grip;
}

async function moveSlot(region: ShownRegion, id: string, targetId: string, placement: SlotPlacement): Promise<void> {
  // Claimed before the wait, and asked again after it, so that a slow save doesn't pull the focus
  // from where the person has gone meanwhile.
  const mayFocus = claimFocus();
  await region.saveRegionRecord((stored) => moveRegionSlot(stored, id, targetId, placement));
  if (!mayFocus()) return;
  // The grip is looked up by the slot's id, as saving may have drawn the region anew. The id is
  // escaped because it may hold characters that mean something in a selector.
  region.section.querySelector<HTMLElement>(`[data-slot-id="${CSS.escape(id)}"] .cm-quimbel-region-slot-drag`)?.focus();
}

function dragSlot(region: ShownRegion, slotId: string, grip: HTMLElement, press: PointerEvent): void {
  if (press.button !== 0 || !press.isPrimary) return;
  press.preventDefault();
  press.stopPropagation();
  grip.focus();
  const { section } = region;
  const listening = new AbortController();
  // Captured at the document, these run before listeners on the elements within it. One abort
  // removes all three.
  const options = { capture: true, signal: listening.signal };
  let isDragging = false;
  let target: { readonly id: string; readonly placement: SlotPlacement } | null = null;

  const clearMarks = () => {
    for (const marked of section.querySelectorAll(`.${TARGET}`)) marked.classList.remove(TARGET);
  };
  const follow = (event: PointerEvent) => {
    if (event.pointerId !== press.pointerId) return;
    // Once a drag, it stays one, even if the pointer comes back. A move of 3 across and 4 down is
    // a distance of 5 and begins it.
    isDragging ||= Math.hypot(event.clientX - press.clientX, event.clientY - press.clientY) >= DRAG_DISTANCE;
    if (!isDragging) return;
    event.preventDefault();
    event.stopPropagation();
    clearMarks();
    // The grip has captured the pointer, so the event's own target is no help in finding the slot
    // below.
    const element = document
      .elementFromPoint(event.clientX, event.clientY)
      ?.closest<HTMLElement>(".cm-quimbel-region-slot");
    const id = element?.dataset["slotId"];
    // Forgotten first: letting go over the slot itself, another region or no slot then moves
    // nothing.
    target = null;
    if (!element || !id || id === slotId || !section.contains(element)) return;
    const { left, top, width, height } = element.getBoundingClientRect();
    // The computed style lists the tracks as they are laid out: "400px" is one column, so slots
    // are stacked, and "200px 200px" is two.
    const isStacked = getComputedStyle(element.parentElement!).gridTemplateColumns.split(" ").length === 1;
    // For a stacked slot with top 100 and height 80 the middle is 140, so a pointer at 130 means
    // before.
    const isBefore = isStacked ? event.clientY < top + height / 2 : event.clientX < left + width / 2;
    target = { id, placement: isBefore ? "before" : "after" };
    element.classList.add(TARGET);
    element.dataset["drop"] = target.placement;
  };
  const end = (event: PointerEvent) => {
    if (event.pointerId !== press.pointerId) return;
    listening.abort();
    clearMarks();
    // A cancelled pointer only clears up. A press that never became a drag has no target.
    if (event.type === "pointerup" && target) void moveSlot(region, slotId, target.id, target.placement);
  };
  grip.setPointerCapture(press.pointerId);
  document.addEventListener("pointermove", follow, options);
  document.addEventListener("pointerup", end, options);
  document.addEventListener("pointercancel", end, options);
}
