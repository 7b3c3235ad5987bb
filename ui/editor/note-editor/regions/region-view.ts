/*
 * Draws a stored region into one lasting section element and saves what people change in it.
 * Stored props come in through show, which passes them to draw when they differ from the last
 * ones. Changes go the other way: saveRegionRecord applies a function to the region as stored at
 * that moment, adds an undo step, and then shows the result. Each drawing rebuilds the grid, but
 * widget elements are kept by widget id so that live views survive it. release ends them when the
 * host lets go.
 */
import { messageOf } from "../../../../shared/error-message";
import { jsonEqual } from "../../../../shared/json/values";
import { buildElement } from "../../../kit/build-element";
import { createButton, createIconButton } from "../../../kit/controls";
import { showToast } from "../../../kit/toast";
import { REGION_BLOCK } from "../../../records/editor/constants";
import {
  normalizeRegionProps,
  type RegionProps,
  type RegionSlot,
  type RegionWidget,
  type SlotTitle,
} from "../../../records/editor/regions";
import { editorVault } from "../../kit/state-values";
import type { StepBeside } from "../joined-undo";
import { addStepBeside } from "../shared-text";
import type { BlockHost } from "../stored-blocks/block-host";
import { type BlockInteractionOptions, blockInteraction } from "../stored-blocks/interaction-options";
import { isSameSetup } from "../stored-blocks/settings-step";
import { changeStoredBlock } from "../stored-blocks/stored-block";
import { addWidget } from "./add-widget";
import type { RegionSlotContext, ShownRegion } from "./contracts";
import { revertRegion, setSlotWidget, slotShares, updateSlotWidget } from "./region-changes";
import { openRegionMenu } from "./region-menu";
import { renderRegionWidget } from "./region-widgets";
import { createResizeHandles, layOutGrid } from "./slot-resize";
import { createSlotTools } from "./slot-tools";
import { attachSlotDropTargets } from "./slot-transfer";
import "./regions.css";

/**
 * A widget's element together with the record it was drawn from, which decides whether a later
 * drawing can use the element again.
 */
interface DrawnWidget {
  /**
   * Can be replaced: updateWidget puts the new record here when the element already shows it.
   */
  widget: RegionWidget;
  readonly element: HTMLElement;
  end(): void;
}

/** A region in the text: its slots, and what is done with them. */
export class RegionView implements ShownRegion {
  readonly section = buildElement("section", { class: "cm-quimbel-region", "aria-label": "Region" });
  /**
   * What was asked for, kept even while the configuration is read-only; draw then ignores it.
   */
  isEditingSlots = false;
  /** What was drawn last. */
  props: RegionProps | null = null;
  /**
   * True from the first show until release. It guards against a save that finishes after the
   * region has gone.
   */
  private isShown = false;
  /**
   * Keyed by widget id, not by slot id, so a widget's element can follow it to another slot.
   */
  private readonly widgets = new Map<string, DrawnWidget>();

  constructor(
    readonly host: BlockHost,
    readonly noteId: string,
    readonly blockId: string,
  ) {}

  /** Shows a region as it is stored. What its slots show already stays. */
  show(props: RegionProps): void {
    // Equal props are enough only while the section is shown. After a release they are still
    // remembered, but the widgets have been ended and must be drawn again.
    if (this.isShown && jsonEqual(this.props, props)) return;
    if (!this.isShown) {
      this.host.show(this.section);
      this.isShown = true;
      this.host.own(() => this.release());
    }
    this.draw(props);
  }

  editSlots(isEditing: boolean): void {
    this.isEditingSlots = isEditing;
    // Calls draw directly, since show would stop at the unchanged props.
    if (this.props) this.draw(this.props);
  }

  async saveRegionRecord(
    change: (region: RegionProps) => RegionProps,
    { rerender = true, isStep = true }: { readonly rerender?: boolean; readonly isStep?: boolean } = {},
  ): Promise<void> {
    let changed: ChangedRegion | null;
    try {
      // The change gets the stored region, not this.props, which may be behind what others have
      // saved. Its errors, such as a slot that is gone, end up in the catch.
      changed = await changeRegion(this, change);
    } catch (error) {
      this.host.tellFailure(error);
      return;
    }
    if (!changed) return;
    const { before, props } = changed;
    // The step is added even if the region was released during the save, because the change is
    // stored by then.
    if (isStep && props !== before) addStepBeside(this.host.view, stepOf(this, changed));
    if (!this.isShown) return;
    // Without a redraw the props must still be remembered. Otherwise the same region coming back
    // from the blocks file would look new to show and be drawn again.
    if (rerender) this.show(props);
    else this.props = props;
  }

  private draw(props: RegionProps): void {
    const { section } = this;
    const { layout, slots } = props;
    const isFixed = this.interaction.configurationReadOnly;
    const isEditing = this.isEditingSlots && !isFixed;
    // Read before anything is replaced. Focus in the second slot gives 1, on the settings button
    // -1, and outside the section null.
    const focused = section.contains(document.activeElement)
      ? [...section.querySelectorAll(".cm-quimbel-region-slot")].findIndex((slot) =>
          slot.contains(document.activeElement),
        )
      : null;
    this.props = props;
    section.classList.toggle("cm-quimbel-region--editing-slots", isEditing);
    section.classList.toggle("cm-quimbel-region--stack", layout.stackOnNarrow);
    section.classList.toggle("cm-quimbel-region--bounded", layout.maxHeight !== null);
    section.style.setProperty("--region-columns", String(layout.columns));
    section.style.setProperty("--region-max-height", layout.maxHeight === null ? "none" : `${layout.maxHeight}px`);

    const settings = createIconButton({
      label: "Region settings",
      icon: "settings",
      attributes: { class: "kit-icon-button cm-quimbel-region-settings" },
      onClick: (event) => {
        // Keeps the press from reaching handlers further out, in the region or the editor.
        event.stopPropagation();
        openRegionMenu(settings, this);
      },
    });
    const grid = buildElement("div", { class: "cm-quimbel-region-grid" });
    layOutGrid(grid, slotShares(layout));
    // Collects the widgets of this drawing; those left in the map but not in here are ended below.
    const used = new Set<string>();
    for (const [index, slot] of slots.entries()) {
      if (slot.widget) used.add(slot.widget.id);
      grid.append(this.renderRegionSlot(slot, index, isEditing));
    }
    const handles = isEditing && slots.length > 1 ? createResizeHandles(this, grid, slotShares(layout)) : [];
    // Handles come after all slots, so that a slot's index is also its index among the grid's
    // children when focus is put back.
    grid.append(...handles);
    section.replaceChildren(...(isFixed ? [] : [settings]), grid);
    for (const [id, drawn] of this.widgets) {
      if (used.has(id)) continue;
      // Ended only after replaceChildren has taken the element out of the section. A Map allows
      // deleting the current entry while it is iterated.
      drawn.end();
      this.widgets.delete(id);
    }
    // The control that was pressed has gone with the old drawing.
    if (focused === null || section.contains(document.activeElement)) return;
    // An index of -1, or one past the end, finds no child and falls back to the settings button.
    const next = grid.children[focused] ?? settings;
    if (next instanceof HTMLElement) next.focus({ preventScroll: true });
  }

  private renderRegionSlot(slot: RegionSlot, index: number, isEditing: boolean): HTMLElement {
    const context = this.contextOf(slot);
    const isFixed = context.interaction.configurationReadOnly;
    const add = createButton({
      label: "Add",
      icon: "add",
      kind: "quiet",
      attributes: { class: "kit-button kit-button--quiet cm-quimbel-region-add" },
      onClick: (event) => {
        event.stopPropagation();
        void addWidget(context);
      },
    });
    // The index attribute counts from 0 but the spoken name from 1: an untitled first slot has
    // index 0 and is called "Slot 1". An empty title falls back to that name as well.
    const element = buildElement(
      "div",
      {
        class: `cm-quimbel-region-slot${isEditing ? " cm-quimbel-region-slot--editing" : ""}`,
        "data-slot-index": index,
        "data-slot-id": slot.id,
        "data-empty": String(slot.widget === null),
        tabindex: "0",
        role: "group",
        "aria-label": slot.title?.text || `Slot ${index + 1}`,
      },
      buildElement(
        "div",
        // While slots are edited, what they show is only looked at.
        { class: "cm-quimbel-region-slot-body", inert: isEditing },
        slot.title?.text && createTitle(slot.title),
        slot.widget
          ? buildElement("div", { class: "cm-quimbel-region-widget" }, this.widgetElement(slot.widget, context))
          : !isFixed && add,
      ),
      isEditing && createSlotTools(context, index),
    );
    // With a read-only configuration a slot takes no drops, just as it offers no Add button.
    if (!isFixed) attachSlotDropTargets(element, context);
    return element;
  }

  /** The element of a widget, which stays for as long as the widget is the same. */
  private widgetElement(widget: RegionWidget, context: RegionSlotContext): HTMLElement {
    // The same id with equal content keeps its element, which moves into the new grid. The same id
    // with other content ends the old drawing before a new one takes its place in the map.
    const before = this.widgets.get(widget.id);
    if (before && jsonEqual(before.widget, widget)) return before.element;
    before?.end();
    const endings: (() => void)[] = [];
    // The renderer may register endings later too, as long as it does so before end runs.
    const element = renderRegionWidget(context, widget, (ending) => endings.push(ending));
    const end = () => {
      // splice empties the list first, so a second call of end does nothing.
      for (const ending of endings.splice(0)) ending();
    };
    this.widgets.set(widget.id, { widget, element, end });
    return element;
  }

  /**
   * The interaction options are read once per drawing, so a context keeps those that held when its
   * slot was drawn.
   */
  private contextOf(slot: RegionSlot): RegionSlotContext {
    const { view } = this.host;
    return {
      region: this,
      view,
      noteId: this.noteId,
      slot,
      interaction: this.interaction,
      // Only the slot's id goes into the change, so the widget lands in the right slot even if
      // others have moved it meanwhile.
      setWidget: (widget) => this.saveRegionRecord((region) => setSlotWidget(region, slot.id, widget)),
      updateWidget: (widget) => {
        const drawn = this.widgets.get(widget.id);
        // Has to come before the next line, which overwrites the record that this compares with.
        const isStep = !isSameSetup(drawn?.widget, widget);
        // The live view already shows its new setup. With the record updated, the next drawing
        // finds it equal and keeps the element instead of mounting it anew.
        if (drawn) drawn.widget = widget;
        const change = (region: RegionProps) => updateSlotWidget(region, slot.id, widget);
        return this.saveRegionRecord(change, { rerender: false, isStep });
      },
    };
  }

  private get interaction(): BlockInteractionOptions {
    return this.host.view.state.facet(blockInteraction);
  }

  /**
   * Leaves props and isEditingSlots as they are, so showing the region again continues in the same
   * mode.
   */
  private release(): void {
    this.isShown = false;
    for (const drawn of this.widgets.values()) drawn.end();
    this.widgets.clear();
  }
}

interface ChangedRegion {
  readonly before: RegionProps;
  readonly props: RegionProps;
}

/** Changes a region as it is stored at that moment. */
async function changeRegion(
  { host, noteId, blockId }: RegionView,
  change: (region: RegionProps) => RegionProps,
): Promise<ChangedRegion | null> {
  // Stays null if the callback below is never run; saveRegionRecord then stops without a step.
  let changed: ChangedRegion | null = null;
  await changeStoredBlock(host.view.state.facet(editorVault), noteId, blockId, (stored) => {
    if (stored?.type !== REGION_BLOCK) throw new Error("The region is no longer in the note's blocks file.");
    const before = normalizeRegionProps(stored.props);
    const props = change(before);
    changed = { before, props };
    // Compares by identity. A change that returns the very object it was given yields null, while
    // an equal copy would yield a new block.
    return props === before ? null : { ...stored, props: { ...props } };
  });
  return changed;
}

/** The change for undo in the note. Whoever shows the region hears of it from the blocks file. */
function stepOf(region: RegionView, { before, props }: ChangedRegion): StepBeside {
  // Goes through changeRegion and not saveRegionRecord, so that undoing doesn't add another step.
  // If others have changed the same slot since, revertRegion throws and the toast tells why
  // nothing happened.
  const goTo = (wanted: RegionProps, present: RegionProps) => () => {
    changeRegion(region, (stored) => revertRegion(stored, wanted, present)).catch((error: unknown) => {
      showToast({ message: `The region stays as it is: ${messageOf(error)}` });
    });
  };
  // Redo is the same operation with the sides swapped. After a widget was removed, undo wants the
  // filled slot and expects the empty one; redo wants it empty and expects it filled.
  return { undo: goTo(before, props), redo: goTo(props, before) };
}

function createTitle({ text, fontSize, color }: SlotTitle): HTMLElement {
  const title = buildElement("div", { class: "cm-quimbel-region-slot-title", text });
  // With null no inline style is set, and the style sheet decides.
  if (fontSize !== null) title.style.fontSize = `${fontSize}px`;
  if (color !== null) title.style.color = color;
  return title;
}
