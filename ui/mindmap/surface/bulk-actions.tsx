/*
 * Wires the toolbar for several selected nodes to the session and its controller. Most buttons
 * that change the note go through one helper, which asks for leave to write, reports the
 * controller's result and then gives the map the focus. Extraction takes a longer way: the
 * selection is read once, a destination is chosen, and the extraction service calls back to
 * replace that same selection in the note.
 */
import { messageOf } from "../../../shared/error-message";
import { editorServices } from "../../editor/kit/services";
import type { MindmapCommandResult, MindmapControllerSnapshot } from "../contracts/controller";
import type { MindmapHeadingNode } from "../contracts/layout";
import { countNodes } from "../contracts/texts";
import { MindmapBulkToolbar } from "../toolbars/bulk-toolbar";
import { BranchColorPicker } from "./branch-color-picker";
import { useSurface, useSurfaceState } from "./surface-context";
import { copySelection, deleteSelected, selectedNodes } from "./surface-keys";
import type { SurfaceSession } from "./surface-session";

/** The toolbar of several selected nodes, with what each of its buttons does. */
export function BulkActions({ snapshot }: { readonly snapshot: MindmapControllerSnapshot }) {
  const { session } = useSurface();
  const picking = useSurfaceState(session, "picking");
  const nodes = selectedNodes(session);
  // The first of these lends its colour to the picker. A choice there still goes to the controller
  // as a colour alone, so the heading that the picker hands back is ignored.
  const headings = nodes.filter((node): node is MindmapHeadingNode => node.kind === "heading");
  const { controller, props, isWritable, outerZoom } = session;
  const { onAskAi } = props;
  // A block counts only if it can be edited. With no headings and no such block selected, the
  // heading and format buttons stay off even in a writable map.
  const hasText = nodes.some((node) => node.kind === "block" && node.editable);
  // The map has the keys again, so that undo is one of them.
  const run = (command: () => MindmapCommandResult) => {
    // Leave to write is asked at the click, as it may have changed since the toolbar was drawn.
    // The focus waits until the report has settled.
    if (session.mayWrite()) void session.report(command()).then(() => session.focusSoon());
  };

  return (
    <MindmapBulkToolbar
      count={snapshot.selectionIds.length}
      scale={1 / outerZoom}
      canTurnInto={isWritable && nodes.length > 0}
      canHeadings={isWritable && (headings.length > 0 || hasText)}
      canFormat={isWritable && (headings.length > 0 || hasText)}
      picking={picking}
      colourControl={
        headings[0] && (
          <BranchColorPicker
            heading={headings[0]}
            onChange={(_, color) => session.mayWrite() && void session.report(controller.bulkBranchColor(color))}
            onPreview={(colorPreview) => session.store.set({ colorPreview })}
            onPickerOpenChange={(isOpen) => !isOpen && session.takeKeysBack()}
          />
        )
      }
      onAskAi={onAskAi && (() => askAi(session))}
      onCopy={() => void copySelection(session)}
      onExtract={isWritable ? (mode) => void extractSelected(session, mode === "new" ? "new" : "existing") : undefined}
      onZoomTo={() => session.fit(selectedNodes(session))}
      onTurnInto={(kind) => run(() => controller.bulkTurnInto(kind))}
      onHeading={(level) => run(() => controller.bulkConvert("heading", { level: Number(level) }))}
      onPromote={() => run(() => controller.bulkIndent("outdent"))}
      onDemote={() => run(() => controller.bulkIndent("indent"))}
      onMove={() => session.store.set({ picking: !picking })}
      onFormat={(format) => run(() => controller.bulkFormat(format))}
      onDelete={() => deleteSelected(session)}
      onClear={() => controller.selectMany([])}
    />
  );
}

function askAi({ controller, props }: SurfaceSession): void {
  const selection = controller.bulkSelectionText();
  if (selection) props.onAskAi?.({ text: selection.text, count: selection.count });
}

/** Moves the selected nodes' text to another note, and leaves a link to it. */
async function extractSelected(session: SurfaceSession, mode: "new" | "existing"): Promise<void> {
  // Taken before the first wait, so that what is replaced at the end is the selection the person
  // started from, whatever is selected by then.
  const selection = session.controller.bulkSelectionText();
  const { noteId } = session.props;
  if (!selection || !noteId) return;
  try {
    const extraction = await editorServices().extraction?.();
    // Lands in the catch below, so a window without the service gives a notice like other failures
    // do.
    if (!extraction) throw new Error("This window can't do that.");
    const selectedText = selection.text;
    const destination = await extraction.chooseExtractionDestination({ mode, sourceNoteId: noteId, selectedText });
    // No destination was chosen: the note stays as it is, and no notice appears.
    if (!destination) return;
    const { status } = await extraction.performExtraction({
      sourceNoteId: noteId,
      selectedText,
      destination,
      // The service calls this to cut the text out. It learns from the result only whether the
      // replacement went through.
      removeFromSource: (replacement, _, takeBack) =>
        session.controller.bulkReplaceSelection(selection, replacement, takeBack).ok,
      // A function and not a string: the note may change while a destination is being chosen, and
      // this reads the content at the moment it is asked for.
      sourceText: () => session.snapshot.source.content,
    });
    if (status === "extracted") session.notify(`Extracted ${countNodes(selection.count)}.`);
    session.focusSoon();
  } catch (error) {
    session.notify(`Could not extract: ${messageOf(error)}`);
  }
}
