import type { EditorState } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import { buildElement } from "../../../kit/build-element";
import {
  editorPropertyControls,
  editorPropertyPort,
  editorPropertyRow,
  editorSourceNoteId,
  editorVault,
  propertyFieldsReadOnly,
  propertySchemaRevision,
} from "../../kit/state-values";
import { createInlinePropertyControl, type InlinePropertyControl } from "../../properties/inline-property-control";

/** What happens in a field is neither the table's nor the editor's. */
const OWN_EVENTS = [
  "input",
  "change",
  "click",
  "pointerdown",
  "mousedown",
  "touchstart",
  "keydown",
  "keyup",
  "beforeinput",
];

const controls = new WeakMap<Element, InlinePropertyControl>();

/** The control of a property that a table's cell names. Null for a name that the note's properties don't know. */
export function createCellPropertyField(view: EditorView, key: string): HTMLElement | null {
  const { state } = view;
  const port = state.facet(editorPropertyPort);
  const field = port?.resolve(key);
  if (!port || !field) return null;
  const root = buildElement("span", {
    class: "cm-property-field cm-table-property-field",
    contenteditable: "false",
    "data-property-key": key,
  });
  for (const type of OWN_EVENTS) root.addEventListener(type, (event) => event.stopPropagation());
  const leave = () => view.focus();
  const control = createInlinePropertyControl({
    root,
    key,
    field,
    port,
    readOnly: state.readOnly || state.facet(propertyFieldsReadOnly),
    context: {
      vault: state.facet(editorVault),
      sourceNoteId: state.facet(editorSourceNoteId) ?? "",
      ...state.facet(editorPropertyControls),
      onFocusPanelRow: () => state.facet(editorPropertyRow)?.(key),
      onCommit: leave,
      onCancel: leave,
    },
  });
  controls.set(root, control);
  return root;
}

/** Ends the controls within an element that is about to go or to be drawn again. */
export function releasePropertyFields(within: Element): void {
  for (const field of within.querySelectorAll(".cm-table-property-field")) {
    controls.get(field)?.destroy();
    controls.delete(field);
  }
}

const identities = new WeakMap<object, number>();
let lastIdentity = 0;

function identityOf(value: object | null): number {
  if (value === null) return 0;
  const known = identities.get(value) ?? ++lastIdentity;
  identities.set(value, known);
  return known;
}

/** Another text whenever the fields of an editor's tables must be made anew. */
export function propertyFieldsVersion({ state }: { readonly state: EditorState }): string {
  const port = state.facet(editorPropertyPort);
  return [
    identityOf(port),
    port?.authority(),
    identityOf(state.facet(editorPropertyControls)),
    state.facet(propertySchemaRevision),
    state.readOnly || state.facet(propertyFieldsReadOnly),
  ].join(" ");
}
