/*
 * Supplies editors with what they need from the vault and the shell, such as tags, templates,
 * pickers, extraction, locked notes and previews. One call installs it all for a vault and returns
 * the function that takes it back, so that function has to be kept until the vault closes. Larger
 * dialogs and tools are imported when they are asked for, many of them through openWhenLoaded. The
 * tag cache also stays in a module variable, where code outside the editors can reach it.
 */
import { followLinks } from "../editor/kit/interactions/follow-links";
import { installPreviewServices } from "../editor/kit/preview/services";
import { type DateField, installEditorServices, type SelectionExtraction } from "../editor/kit/services";
import { editorSourceNoteId } from "../editor/kit/state-values";
import { formatPropertyDisplayValue } from "../editor/properties/field-values";
import { installInkViews } from "../ink/embeds/install-ink-views";
import { buildElement } from "../kit/build-element";
import { openWhenLoaded } from "../kit/keep-typing";
import { TagRegistryCache } from "../note/tags/tag-registry-cache";
import { scanPropertyTokens } from "../note/text/property-tokens";
import type { ExtractionDestination } from "../note-actions/extract-selection";
import { newNoteDialogOptions } from "../note-actions/new-note-options";
import { createTemplates, type NoteTemplates } from "../note-actions/templates";
import { storeBeforeClosing } from "../note-session/open-documents";
import { isTouchPlatform } from "../platform/touch-platform";
import { OWNER_SHARES_PATH } from "../records/sync/constants";
import { hasPage } from "../records/workspace/workspace-state";
import { getGlobalSyncHandle } from "../sync/sync-handle";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { notePath } from "../vault/index/path-rules";
import { holdActiveNoteOpen } from "./active-note-target";
import { windowPlugins } from "./plugins-port";
import { createFileReferencesButton } from "./references-panel/show-references";
import { createVaultReferencePorts } from "./references-panel/vault-ports";
import { type TaggedDocuments, tagDataOf } from "./tag-data";
import { listOwnSharedFolders } from "./window-vault";

/**
 * Holds the tags of the latest installation, and is null before the first one and after that one
 * has ended.
 */
let openTags: TagRegistryCache | null = null;

/** The tags of the open vault with all that can be done to them; editors get a part of it. */
export function getVaultTags(): TagRegistryCache | null {
  return openTags;
}

/** Gives editors the tags and templates of a vault. The answer takes them back. */
export function installVaultEditorServices(vault: VaultDataLayer): () => void {
  const tags = new TagRegistryCache({
    data: tagDataOf(vault as TaggedDocuments),
    events: document,
  });
  openTags = tags;
  const templates = createTemplates(vault);
  // Building this array does the installing, entry by entry. Each entry is the function that
  // undoes its part.
  const endings = [
    installEditorServices({
      tags: () => tags,
      holdActiveNoteOpen,
      storeBeforeClosing,
      templates,
      // The plugins are looked up when blocks are asked for, so they needn't be open at
      // installation.
      pluginBlocks: async () => (await windowPlugins().openPlugins()).listMarkdownBlocks(),
      askRegionLayout: () =>
        openWhenLoaded(import("../editor/note-editor/regions/layout-dialog"), ({ showRegionLayoutDialog }) =>
          showRegionLayoutDialog({ heading: "Add region", confirmText: "Create" }),
        ),
      extraction: () => loadExtraction(vault, templates),
      // The folder tree comes after the spread, so it is this vault's whatever the request holds.
      pickFolder: (request) =>
        openWhenLoaded(import("../note-actions/places/placement-picker"), ({ showFolderPickerDialog }) =>
          showFolderPickerDialog({ ...request, getFolderTree: () => vault.listFolderTree() }),
        ),
      showMonth,
      listSharedFolders: () => listOwnSharedFolders(vault),
      onSharedFoldersChange: (listener) => vault.onVaultFileChange(OWNER_SHARES_PATH, listener),
      // The answer alone tells whether the action exists: a viewer gets a function to call later,
      // other roles get null.
      backToShared: (noteId) => (vault.workspacePolicy.role === "viewer" ? () => backToShared(vault, noteId) : null),
      slashActions: {
        "lock-note": async (view) => {
          // Read from the editor's state when the command runs. An editor without a source note
          // has no id, and the command does nothing.
          const noteId = view.state.facet(editorSourceNoteId);
          if (noteId) await withLockedNotes(({ lockNoteWithDialogs }) => lockNoteWithDialogs(noteId, { data: vault }));
        },
      },
      languageTools: async () => (await import("../ai/translation/language-tools")).languageTools,
      pickItem: (items, options) =>
        openWhenLoaded(import("../note-actions/dialogs/template-picker"), ({ showTemplatePickerDialog }) =>
          showTemplatePickerDialog(items, options),
        ),
    }),
    () => {
      // Another vault may have been installed before this one ends. If A is installed, then B, and
      // A ends afterwards, the variable holds B's tags and must keep them.
      if (openTags === tags) openTags = null;
      // Started but not waited for, as the function that ends the services is synchronous.
      void tags.dispose();
    },
    installInkViews(),
    followLinks(document.body, { vault }),
    installPreviewServices({
      locker: () => ({
        // The vault's methods are called through arrow functions, because handing them over bare
        // would lose their this.
        getLockerStatus: () => vault.getLockerStatus(),
        onLockerChange: (listener) => vault.onLockerChange(listener),
        readLockedNoteContent: (noteId) => vault.readLockedNote(noteId),
        ensureLockerUnlocked: () =>
          withLockedNotes(({ ensureLockerUnlocked }) => ensureLockerUnlocked({ data: vault })),
      }),
      markdownBlockHost: () => windowPlugins().pluginBlockHost,
      loadSearchView: () => import("../results/mount"),
      loadAggregateView: () => import("../results/aggregate/aggregate-widget"),
      propertyTokens: { scan: scanPropertyTokens, format: formatPropertyDisplayValue },
      createReferencesButton: (path, beforeOpening) =>
        createFileReferencesButton(createVaultReferencePorts(vault), path, beforeOpening),
    }),
  ];
  return () => {
    // The endings run in the order of installation, not in reverse. One that throws keeps those
    // after it from running.
    for (const end of endings) end();
  };
}

async function backToShared(vault: VaultDataLayer, noteId: string): Promise<void> {
  const controller = await getGlobalSyncHandle().ensureController();
  // Looked up after the wait for the controller, so a note that disappeared in the meantime is
  // noticed.
  const note = vault.getFile(noteId);
  const review = controller.review();
  // The same error covers three cases: the note is gone, there is no review, or the review can't
  // go back to the shared state.
  if (!note || !review?.backToShared) throw new Error("Sync isn’t running here.");
  await review.backToShared(notePath(note));
}

/** Under fingers the system's own calendar is the better one. */
export async function showMonth(field: DateField, options: { readonly byKeyboard: boolean }): Promise<void> {
  if (!isTouchPlatform()) {
    // The loading starts before the branch, so both ways below wait for the same import.
    const loading = import("../calendar/views/month-beside-input");
    // The arrows that follow are meant for the month.
    if (options.byKeyboard) return openWhenLoaded(loading, (month) => month.showMonthBesideInput(field, options));
    return (await loading).showMonthBesideInput(field, options);
  }
  // The system's calendar opens from a date input, so a hidden one is made for it. It is kept out
  // of the tab order and from screen readers, because the visible field already stands for the
  // date.
  const picker = buildElement("input", {
    type: "date",
    class: "visually-hidden",
    tabindex: "-1",
    "aria-hidden": "true",
  });
  // A date input takes the form "2027-03-06"; the browser turns anything else into an empty value.
  picker.value = field.day;
  // If the date is cleared in the calendar, pick gets an empty string.
  picker.addEventListener("change", () => field.pick(picker.value));
  // The calendar is still open when showPicker returns, so the input has to stay until the field
  // loses the focus. Removed earlier, it could not report the chosen day.
  field.element.addEventListener("blur", () => picker.remove(), { once: true });
  field.element.after(picker);
  try {
    // Browsers allow this only shortly after a user's action, so nothing on this path is awaited
    // before it. A refusal and a missing method both throw and end in the catch.
    picker.showPicker();
  } catch {
    // Without a calendar the date is typed.
  }
}

/** A password that is typed at once waits for its question. */
function withLockedNotes<T>(ask: (actions: typeof import("./locked-notes/locked-note-actions")) => Promise<T>) {
  // The typeof import in the signature is just a type and loads nothing; the module is fetched
  // here.
  return openWhenLoaded(import("./locked-notes/locked-note-actions"), ask, { isSecret: true });
}

/** What moves selected text into notes of its own, loaded when somebody first does that. */
async function loadExtraction(data: VaultDataLayer, templates: NoteTemplates): Promise<SelectionExtraction> {
  const [extract, { convertLinesToTasks }] = await Promise.all([
    import("../note-actions/extract-selection"),
    import("../note-actions/lines-to-tasks"),
  ]);
  // The options for a new note are worked out when they are asked for, not when the extraction is
  // loaded.
  const ports = { data, templates, newNoteOptions: () => newNoteDialogOptions(data, templates, hasPage) };
  return {
    chooseExtractionDestination: (request) => extract.chooseExtractionDestination(ports, request),
    // The cast checks nothing at run time, so the destination must already be one that the
    // extraction module understands, such as the answer of chooseExtractionDestination.
    performSelectionExtraction: (request) =>
      extract.performSelectionExtraction(ports, {
        ...request,
        destination: request.destination as ExtractionDestination,
      }),
    performExtraction: (request) =>
      extract.performExtraction(ports, { ...request, destination: request.destination as ExtractionDestination }),
    convertLinesToTasks: (request) => convertLinesToTasks(data, request),
  };
}
