/*
 * Opens the settings menu of a region and carries out its two entries. Slot editing is a switch on
 * the shown region, while the layout goes through a dialog and is then saved. The number of filled
 * slots is checked twice, once for the dialog and again against the stored region, because the
 * region can change while the dialog is open.
 */
import { showConfirmDialog } from "../../../kit/dialogs";
import { openMenu } from "../../../kit/menu";
import { REGION_BLOCK } from "../../../records/editor/constants";
import { resizeRegionBlock } from "../../../records/editor/regions";
import type { ShownRegion } from "./contracts";
import { showRegionLayoutDialog } from "./layout-dialog";

export function openRegionMenu(button: HTMLElement, region: ShownRegion): void {
  const { isEditingSlots } = region;
  openMenu({
    anchor: button,
    align: "end",
    label: "Region settings",
    entries: [
      { label: "Edit Region", icon: "settings", onSelect: () => void editRegionSettings(region) },
      {
        label: isEditingSlots ? "Done Editing Slots" : "Edit Slots",
        icon: isEditingSlots ? "check" : "edit",
        // Uses the state from when the menu opened, so the entry does what its label says.
        onSelect: () => region.editSlots(!isEditingSlots),
      },
    ],
  });
}

export async function editRegionSettings(region: ShownRegion): Promise<void> {
  const { props } = region;
  if (!props) return;
  const filled = props.slots.filter(({ widget }) => widget).length;
  // An empty region still needs one column; with three filled slots the dialog starts at 3.
  const choice = await showRegionLayoutDialog({ ...props.layout, minColumns: Math.max(1, filled) });
  if (!choice) return;
  let overflow = 0;
  await region.saveRegionRecord((stored) => {
    const resized = resizeRegionBlock({ type: REGION_BLOCK, props: stored }, choice.columns);
    if (!resized.ok) {
      // Somebody filled another slot while the dialog was open.
      overflow = stored.slots.filter(({ widget }) => widget).length;
      // Handing back the same object means no change: nothing is stored and no undo step is added.
      return stored;
    }
    const { layout, slots } = resized.block.props;
    const { stackOnNarrow, maxHeight } = choice;
    // Columns and widths come from the resized block; the dialog adds only these two settings.
    return { layout: { ...layout, stackOnNarrow, maxHeight }, slots };
  });
  // Also ends here after a failed save, which saveRegionRecord has already told.
  if (overflow === 0) return;
  await showConfirmDialog({
    heading: "Cannot reduce slots",
    message: `This region has content in ${overflow} slots. Clear or move content first.`,
    confirmText: "OK",
  });
}
