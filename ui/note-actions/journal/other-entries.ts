import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";

/** Says that a day has more notes than the one that is shown, and leads to them. */
export function otherEntries(noteIds: readonly string[], open: (noteId: string) => void): readonly HTMLElement[] {
  if (noteIds.length === 0) return [];
  const count = noteIds.length === 1 ? "another entry" : `${noteIds.length} other entries`;
  return [
    buildElement("span", { class: "settings-hint", text: `This day has ${count}.` }),
    ...noteIds.map((noteId) =>
      createButton({
        label: "Open",
        small: true,
        onClick: () => open(noteId),
        attributes: { "aria-label": "Open another entry of this day" },
      }),
    ),
  ];
}
