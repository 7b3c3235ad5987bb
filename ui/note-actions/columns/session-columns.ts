/*
 * Builds the controller behind a note's columns for two settings: a note shown outside its pane,
 * and a note in it. Both paths end in createColumnsController and hand it the same kind of editor
 * factory, bound to one vault and one note. They differ in who reports a failed update and in
 * whether reading mode is followed. The factory turns a column's container, content and callbacks
 * into an editor.
 */
import type { PropertyPort } from "../../editor/kit/contracts/property-port";
import type { CreateEditorOptions, WatchedFlag } from "../../editor/note-editor/contracts";
import { createEditor } from "../../editor/note-editor/create-editor";
import { failureReason } from "../../editor/pane/columns-failure";
import { showToast } from "../../kit/toast";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { createColumnsController } from "./columns-controller";
import type { ColumnEditorOptions, ColumnsController, ColumnsControllerOptions, ColumnsSession } from "./contracts";

export interface SessionColumnsOptions {
  readonly vault: VaultDataLayer | null;
  readonly noteId: string;
  readonly session: ColumnsSession;
  readonly propertyPort?: PropertyPort | null;
  /** What the editors of columns have beyond that of every column. */
  readonly childEditorOptions?: (state: { readonly readOnly: boolean }) => Partial<CreateEditorOptions>;
}

/** The columns of a note that is shown outside of its pane. Null when its session can't write. */
export function createSessionColumnsController(options: SessionColumnsOptions): ColumnsController | null {
  const { vault, noteId, session, propertyPort, childEditorOptions } = options;
  // Tested at run time although the type promises both methods: a missing session, or one without
  // transact, ends here, so callers have to deal with a null controller.
  if (typeof session?.getCurrent !== "function" || typeof session.transact !== "function") return null;
  return createColumnsController({
    noteId,
    session,
    propertyPort,
    onError: (result) => void showToast({ message: `Columns update failed: ${failureReason(result)}.` }),
    createEditor: columnEditorFactory(vault, noteId, childEditorOptions),
  });
}

/** The columns of a note in its own pane, which tells of failures itself and follows the reading mode. */
export function createPaneColumnsController(
  options: Omit<ColumnsControllerOptions, "createEditor" | "followReadingMode"> & {
    readonly vault: VaultDataLayer | null;
    readonly noteId: string;
    readonly readingMode?: WatchedFlag;
    readonly childEditorOptions?: SessionColumnsOptions["childEditorOptions"];
  },
): ColumnsController {
  const { vault, noteId, childEditorOptions } = options;
  // The spread comes first, so followReadingMode and createEditor win over anything of the same
  // name in options.
  return createColumnsController({
    ...options,
    followReadingMode: true,
    createEditor: columnEditorFactory(vault, noteId, childEditorOptions),
  });
}

function columnEditorFactory(
  vault: VaultDataLayer | null,
  noteId: string,
  childEditorOptions: SessionColumnsOptions["childEditorOptions"],
) {
  // The order of the keys matters. childEditorOptions is asked anew for each editor and may
  // replace what stands above its spread, such as autoHeight or propertyPort. The container,
  // content and callbacks below it stay the column's own; if they could be replaced, edits might
  // no longer reach the column.
  return (column: ColumnEditorOptions) =>
    createEditor({
      vault,
      noteId,
      notePart: column.notePart,
      autoHeight: true,
      stableMarkdownPresentation: true,
      isolatedContent: true,
      initialReadOnly: column.readOnly,
      propertyPort: column.propertyPort,
      ...childEditorOptions?.({ readOnly: column.readOnly }),
      el: column.container,
      content: column.content,
      onFocusNode: column.onFocusNode,
      onChange: column.onChange,
      initialContentFilter: column.initialContentFilter,
      onContentFilterBlockedEdit: column.onContentFilterBlockedEdit,
    });
}
