import { ensureSyntaxTree } from "@codemirror/language";
import { EditorSelection, EditorState, type Extension } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { afterEach } from "vitest";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { PERSONAL_WORKSPACE } from "../../vault/data-layer/workspace/workspace-context";
import { noteMarkdown } from "./markdown/language";
import { keepReadOnlyText } from "./read-only";
import { structureIndexField } from "./structure/structure-index";

const opened: EditorView[] = [];

// An editor goes on parsing its text, and would still do so when the page of the tests is gone.
afterEach(() => {
  for (const view of opened.splice(0)) view.destroy();
});

/** Answers may be shorter than those of a real vault. */
type VaultParts = {
  readonly [Name in keyof VaultDataLayer]?: VaultDataLayer[Name] extends (...args: infer Args) => unknown
    ? (...args: Args) => unknown
    : object;
};

/** A vault that can do what one test needs of it: `editorVault.of(vaultWith({ … }))`. */
export function vaultWith(parts: VaultParts): VaultDataLayer {
  const vault = {
    workspaceContext: PERSONAL_WORKSPACE,
    workspacePolicy: { roots: [] },
    setWorkspaceContext() {},
    getPersonalPluginVaultIdentity: () => "",
    getFile: () => null,
    statFile: async () => null,
    onVaultChange: () => () => {},
    subscribeWithHints: () => () => {},
    ...parts,
  };
  return vault as unknown as VaultDataLayer;
}

/** An editor for one test. "|" in the text marks the caret, two of them the selection. */
export function openMarkedEditor(marked: string, ...extensions: Extension[]): EditorView {
  const [before = "", selected = "", after] = marked.split("|");
  const anchor = before.length;
  const state = EditorState.create({
    doc: marked.replaceAll("|", ""),
    selection: EditorSelection.single(anchor, after === undefined ? anchor : anchor + selected.length),
    extensions: [noteMarkdown, structureIndexField, keepReadOnlyText, extensions],
  });
  ensureSyntaxTree(state, state.doc.length, 1000);
  // A busy machine may have parsed only a part at first. The rest shows with the next transaction.
  const view = new EditorView({ state: state.update({}).state, parent: document.body });
  opened.push(view);
  return view;
}

/** The text of an editor with its selection marked in the same way. */
export function readMarked({ state }: EditorView): string {
  const { from, to, empty } = state.selection.main;
  const { doc } = state;
  const rest = doc.sliceString(to);
  return doc.sliceString(0, from) + (empty ? "|" : `|${doc.sliceString(from, to)}|`) + rest;
}
