import { isReadableWidth, onReadableWidthChange, toggleReadableWidth } from "../../ui/shell/readable-width";
import type { NoteExtraFactory } from "./contracts";

/** Lines as long as one reads well, or as long as the window is wide. */
export const createReadableWidth: NoteExtraFactory = ({ pane }) => {
  const apply = () => pane.getPaneEl().classList.toggle("notes-full-width", !isReadableWidth());
  apply();
  return {
    actions: [{ label: "Readable width", isOn: isReadableWidth, run: toggleReadableWidth }],
    // The notes in other tabs follow.
    dispose: onReadableWidthChange(apply),
  };
};
