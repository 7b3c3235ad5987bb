import type { SideTab } from "../../../editor/pane/contracts";
import { buildElement } from "../../../kit/build-element";
import type { PluginMethods, PluginNoteEditor } from "../../../records/plugin-api/method-types";
import { isBoundedText } from "../../../records/plugin-api/text-rules";
import { pluginError } from "../errors";
import type { ServiceContext } from "../service-context";
import { createPluginLinkPolicy, followPluginLinks, mayNavigate } from "./links";
import { checkMount, hasOnly, refuseIf } from "./options";

const MAX_BLOCK_ID_CHARACTERS = 128;
const FEATURES = ["properties", "backlinks", "toc"];

/** Draws the editor of one note. People change in it what the plug-in could change. */
export function createNoteEditorMount(context: ServiceContext): PluginMethods["components.noteEditor.mount"] {
  const { activation, vault } = context;
  const { plugin, scope } = activation;
  const holds = (permission: (typeof plugin.permissions)[number]) => plugin.permissions.includes(permission);
  return async (container, options) => {
    checkMount(container, options, ["noteId", "mode", "features"], "Note editor");
    const { noteId, mode = "edit", features = {} } = options;
    refuseIf(typeof noteId !== "string", "Note editor mount options are invalid.");
    refuseIf(mode !== "edit" && mode !== "read", 'Note editor mode must be "edit" or "read".');
    const areFlags = hasOnly(features, FEATURES) && Object.values(features).every((flag) => typeof flag === "boolean");
    refuseIf(!areFlags, "Note editor feature flags are invalid.");
    if (!holds("notes.read")) {
      throw pluginError("permission-denied", "Embedded note editing requires ui.editor.embed and notes.read.");
    }
    if (!vault.readableNote(noteId)) throw pluginError("not-found", "The requested note is unavailable.");
    const { mountNotePane } = await import("./note-pane");
    // The note may have been hidden, or the plug-in ended, while the editor was loaded.
    if (scope.aborted) throw pluginError("cancelled", "The note editor mount was cancelled.");
    if (!vault.readableNote(noteId)) throw pluginError("not-found", "The requested note is unavailable.");
    const element = buildElement("div", {
      class: "quimbel-plugin-component quimbel-plugin-note-editor",
      "data-quimbel-plugin-component": "note-editor",
    });
    container.append(element);
    const tabs: readonly (SideTab | false | undefined)[] = [
      features.toc && "toc",
      features.properties && holds("notes.properties.write") && "properties",
      features.backlinks && holds("metadata.read") && "backlinks",
    ];
    let isDestroyed = false;
    const stopFollowing = followPluginLinks(element, context);
    const destroy = () => {
      if (isDestroyed) return;
      isDestroyed = true;
      stopFollowing();
      pane.destroy();
      element.remove();
    };
    const pane = await vault.run((data) =>
      mountNotePane(data, {
        ...{ el: element, noteId, readOnly: mode === "read" || !holds("notes.write") },
        tabs: tabs.filter((tab) => tab !== false && tab !== undefined),
        linkPolicy: createPluginLinkPolicy(context),
        openNote(id) {
          if (mayNavigate(context) && vault.readableNote(id)) context.host.navigation.openNote(id);
        },
        onGone: destroy,
      }),
    );
    return Object.freeze<PluginNoteEditor>({
      focus() {
        if (!isDestroyed) pane.focus();
      },
      getSelection() {
        const selection = isDestroyed ? null : pane.getSelectionPositions();
        if (!selection) return null;
        const { anchor, head } = selection;
        return { anchor, head, direction: anchor === head ? "none" : anchor < head ? "forward" : "backward" };
      },
      revealBlock(blockId) {
        if (isDestroyed) return;
        if (!isBoundedText(blockId, MAX_BLOCK_ID_CHARACTERS))
          throw pluginError("invalid-input", "Block ID is invalid.");
        pane.revealBlock(blockId);
      },
      destroy,
    });
  };
}
