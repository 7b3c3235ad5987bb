import type { EditorView } from "@codemirror/view";
import {
  decreaseHeadingLevels,
  increaseHeadingLevels,
  removeHeading,
  toggleHeadingLevel,
} from "../commands/heading-levels";
import { hasSubheadings, setSubheadingsFolded } from "../commands/subheading-folds";
import { type ListKind, makeListItems } from "../formatting/list-marker";
import { createMenuItem, type MenuParts } from "./menu-parts";

const HEADING_LEVELS = [1, 2, 3] as const;

/** What the selected lines can become, and what can be folded below a heading. */
export function createLineItems(view: EditorView, close: () => void): MenuParts {
  const item = (label: string, run: (view: EditorView) => unknown) =>
    createMenuItem(label, () => {
      run(view);
      close();
      view.focus();
    });
  const list = (label: string, kind: ListKind) => item(label, () => makeListItems(view, kind));
  const canEdit = !view.state.readOnly;
  const canFold = hasSubheadings(view.state);
  return [
    ...(canEdit
      ? [
          ...HEADING_LEVELS.map((level) => item(`Heading ${level}`, () => toggleHeadingLevel(view, level))),
          item("No heading", removeHeading),
          item("Headings one level deeper", increaseHeadingLevels),
          item("Headings one level higher", decreaseHeadingLevels),
          list("Bulleted list", "bullet"),
          list("Numbered list", "numbered"),
          list("Checklist", "task"),
        ]
      : []),
    ...(canFold
      ? [
          item("Fold the headings below", () => setSubheadingsFolded(view, true)),
          item("Unfold the headings below", () => setSubheadingsFolded(view, false)),
        ]
      : []),
  ];
}
