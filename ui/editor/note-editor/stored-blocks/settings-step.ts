import type { EditorView } from "@codemirror/view";
import { jsonEqual } from "../../../../shared/json/values";
import type { NoteBlock } from "../../../records/editor/note-blocks";
import { editorVault } from "../../kit/state-values";
import { addStepBeside } from "../shared-text";
import { changeStoredBlock } from "./stored-block";

type Settings = NoteBlock["props"];

/** New settings of a block. */
export interface StoredChange {
  readonly noteId: string;
  readonly blockId: string;
  /** A block that has become something else meanwhile stays. */
  readonly type: string;
  readonly props: Settings;
}

/** Lets undo in a note take back new settings of a block. What others have changed in it since stays. */
export function addSettingsStep(
  view: EditorView,
  { noteId, blockId, type, props }: StoredChange,
  before: Settings,
  tellFailure: (error: unknown) => void,
): void {
  if (isSameSetup(before, props)) return;
  const change = (from: Settings, to: Settings) => () => {
    changeStoredBlock(view.state.facet(editorVault), noteId, blockId, (stored) => {
      if (stored?.type !== type) throw new Error("The block is no longer in the note's blocks file.");
      return { ...stored, props: revertSettings(stored.props, from, to) };
    }).catch(tellFailure);
  };
  addStepBeside(view, { undo: change(props, before), redo: change(before, props) });
}

/** Takes back what made `from` of `to`, in settings that may have changed since. */
export function revertSettings(stored: Settings, from: Settings, to: Settings): Settings {
  const changed = Object.keys({ ...from, ...to }).filter((key) => !jsonEqual(from[key], to[key]));
  if (changed.some((key) => !jsonEqual(stored[key], from[key]))) {
    throw new Error("Its settings have been changed since.");
  }
  const others = Object.entries(stored).filter(([key]) => !changed.includes(key));
  return Object.fromEntries([...others, ...Object.entries(to).filter(([key]) => changed.includes(key))]);
}

/** Whether two settings say the same. Which of its views a search shows doesn't count: who looks at another has set up nothing. */
export function isSameSetup(a: unknown, b: unknown): boolean {
  const withoutView = (value: unknown) =>
    JSON.parse(JSON.stringify([value], (key, member: unknown) => (key === "activeView" ? undefined : member)));
  return jsonEqual(withoutView(a), withoutView(b));
}
