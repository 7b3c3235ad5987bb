import type { EditorView } from "@codemirror/view";
import type { RegionProps, RegionSlot, RegionWidget } from "../../../records/editor/regions";
import type { BlockInteractionOptions } from "../stored-blocks/interaction-options";

/** A region that is shown in a text. */
export interface ShownRegion {
  readonly section: HTMLElement;
  /** As drawn last. Somebody else may have changed what is stored. */
  readonly props: RegionProps | null;
  readonly isEditingSlots: boolean;
  editSlots(isEditing: boolean): void;
  /**
   * Changes the region from what is stored at that moment, and shows the outcome. `change` gives what it got for no
   * change; what it throws is told to the person.
   */
  saveRegionRecord(
    change: (region: RegionProps) => RegionProps,
    options?: { readonly rerender?: boolean; readonly isStep?: boolean },
  ): Promise<void>;
}

/** A slot as its widget and its menus know it. */
export interface RegionSlotContext {
  readonly region: ShownRegion;
  readonly view: EditorView;
  /** The note whose blocks file holds the region. */
  readonly noteId: string;
  readonly slot: RegionSlot;
  readonly interaction: BlockInteractionOptions;
  /** Puts a widget into the slot; null empties it. */
  setWidget(widget: RegionWidget | null): Promise<void>;
  /** Stores what a live widget was set up to show. It shows it already. */
  updateWidget(widget: RegionWidget): Promise<void>;
}
