import { READABLE_WIDTH_KEY } from "../../ui/vault/settings/settings-store";
import type { NoteExtraFactory } from "./contracts";

/** Lines as long as one reads well, or as long as the window is wide. The choice holds for all notes on this device. */
export const createReadableWidth: NoteExtraFactory = ({ pane }) => {
  const isLimited = () => localStorage.getItem(READABLE_WIDTH_KEY) !== "false";
  const apply = () => pane.getPaneEl().classList.toggle("notes-full-width", !isLimited());
  apply();
  // The notes in other tabs follow.
  window.addEventListener("quimbel:readable-width", apply);
  return {
    actions: [
      {
        label: "Readable width",
        isOn: isLimited,
        run() {
          localStorage.setItem(READABLE_WIDTH_KEY, String(!isLimited()));
          window.dispatchEvent(new Event("quimbel:readable-width"));
        },
      },
    ],
    dispose: () => window.removeEventListener("quimbel:readable-width", apply),
  };
};
