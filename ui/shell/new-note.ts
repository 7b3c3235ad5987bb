import { messageOf } from "../../shared/error-message";
import { nextTurn } from "../../shared/fs/next-turn";
import { fileNameOf, joinPath } from "../../shared/fs/paths";
import { rememberFocus } from "../kit/focus-place";
import { keepTyping, openWhenLoaded } from "../kit/keep-typing";
import { leaveNewNoteClosed, markRecentlyCreatedNote, whenNewNoteSettles } from "../kit/new-note-focus";
import { showToast } from "../kit/toast";
import { getNoteTypeRegistry } from "../note/types/shared-registry";
import { type CreatedNote, createRequestedNote } from "../note-actions/create-note";
import type { QuickNoteResult } from "../note-actions/dialogs/new-note-request";
import type { LinkPlace } from "../note-actions/link-place";
import { isRefused } from "../note-actions/may-write";
import { newNoteDialogOptions } from "../note-actions/new-note-options";
import { createTemplates } from "../note-actions/templates";
import { tabGroupsOf } from "../records/workspace/layout-tree";
import type { NewFileDialogOptions } from "../records/workspace/page-context";
import { hasPage, workspaceState } from "../records/workspace/workspace-state";
import { requireVaultData } from "../vault/data-layer/workspace-scope";
import { isWithheld } from "../vault/index/withheld";
import { makeNote } from "./make-note";
import type { TypedNote } from "./new-note-ahead/new-note-ahead";
import { openVaultData } from "./workspace-vault";

/** Asks what note to make, makes it, and opens it unless the caller does something else with it. */
export async function createNoteFromShell(
  options: NewFileDialogOptions = {},
  open: (noteId: string) => void,
): Promise<void> {
  const { subdir, onCreated, onTypeChosen, showInsertLinkOption, excludeTypes = [], ...asked } = options;
  const { typeShownHere, linkedFile, ...given } = asked;
  const data = openVaultData();
  if (!data || isRefused(data, joinPath(data.getSubdirForType("note", subdir), "New.md"), "create")) return;
  const templates = createTemplates(data);
  const writingIn = showInsertLinkOption ? document.activeElement : null;
  let linkPlace = null as LinkPlace | null;
  let isPrivate = options.isPrivate;
  const loading = Promise.all([
    import("../note-actions/dialogs/new-note-dialog"),
    import("../note-actions/link-place"),
    getNoteTypeRegistry().ensureLoaded(),
  ]);
  // Whoever knows the key types the title at once.
  const request = await openWhenLoaded(loading, ([{ showQuickNoteDialog }, { findLinkPlace }]) => {
    linkPlace = findLinkPlace(writingIn);
    isPrivate ??= isWithheld(data.getFile(linkPlace?.noteId ?? "") ?? {});
    const offered = newNoteDialogOptions(data, templates, hasPage);
    return showQuickNoteDialog({
      ...offered,
      ...given,
      ...(linkedFile && {
        whoGets: async (folder) => whoGetsBoth(await offered.whoGets?.(folder), linkedFile, isPrivate),
      }),
      isPrivate,
      excludeTypes: [...(offered.excludeTypes ?? []), ...excludeTypes],
      ...(subdir !== undefined && { defaultSubdir: data.getSubdirForType("note", subdir) }),
      showInsertLinkOption: linkPlace !== null,
    });
  });
  if (!request) {
    linkPlace?.release();
    return;
  }
  onTypeChosen?.(request.type);

  const refuse = (error: unknown, tryAgain?: () => void): false => {
    showToast({
      message: `Could not create “${request.title}”: ${messageOf(error)}`,
      // The request holds all that was filled in, and is gone with the message.
      ...(tryAgain && {
        duration: 0,
        action: { label: "Try again", onClick: tryAgain },
        onDismiss: ({ reason }) => reason !== "action" && linkPlace?.release(),
      }),
    });
    return false;
  };
  /** Answers whether the new note has the caret. */
  const show = ({ id, cursorOffset }: CreatedNote): Promise<boolean> => {
    markRecentlyCreatedNote(id, Date.now(), cursorOffset ?? 0);
    const settled = whenNewNoteSettles();
    if (onCreated) onCreated({ id });
    else open(id);
    // There is no caret to wait for.
    if (request.type === "canvas" || request.type === "drawing") leaveNewNoteClosed();
    return settled;
  };
  /** Whoever was faster than the answer hasn't been asked. */
  const contentOf = async () => ({
    firstLine: options.firstLine,
    isPrivate: request.isPrivate ?? (await isPrivate) === true,
  });
  const create = async (): Promise<boolean> => {
    // What can't be held, such as a paste or an input method's word, must not change the note from before.
    leaveText();
    if (openVaultData() !== data) return refuse(new Error("Another vault was opened meanwhile."));
    const before = shownPages();
    const created = await createRequestedNote(data, templates, request, await contentOf());
    // In a large vault, taking the note in and showing it are each enough for a turn.
    await nextTurn();
    // Who went on to another page meanwhile isn't called back from it.
    const isAwaited = request.type !== typeShownHere && shownPages() === before;
    if (onCreated || isAwaited) return show(created).catch(refuse);
    const action = { label: "Open", onClick: () => open(created.id) };
    showToast({ message: `“${request.title}” was created.`, action });
    return false;
  };
  /** Whoever leaves a link goes on writing where they are. */
  const createAndLink = async (place: LinkPlace): Promise<void> => {
    const handOverWords = keepTyping();
    const restoreFocus = rememberFocus();
    let hasCaret = true;
    try {
      const created = await createRequestedNote(data, templates, request, await contentOf());
      await nextTurn();
      const meta = data.getFile(created.id);
      if (!meta || !place.insert(meta)) hasCaret = await show(created);
      else onCreated?.({ id: created.id });
      place.release();
    } catch (error) {
      if (document.activeElement === document.body) restoreFocus();
      refuse(error, () => void createAndLink(place));
    } finally {
      handOverWords(hasCaret);
    }
  };
  if (request.insertLink && linkPlace) return createAndLink(linkPlace);
  linkPlace?.release();
  await makeNote(request.title, create);
}

/** The people who get a new note have a private file with it to which it links. */
async function whoGetsBoth(
  who: string | null | undefined,
  linkedFile: string,
  isPrivate: NewFileDialogOptions["isPrivate"],
): Promise<string | null> {
  return who && (await isPrivate) ? `${who} “${fileNameOf(linkedFile)}” goes to them, too.` : (who ?? null);
}

/** Makes a note of what was typed before the vault was open, and goes on with it in the note's own editor. */
export async function writeNoteFromStart({ id: newId, title, text, caret }: TypedNote, open: (noteId: string) => void) {
  const data = requireVaultData();
  const handOverWords = keepTyping();
  let hasCaret = false;
  try {
    await getNoteTypeRegistry().ensureLoaded();
    const subdir = data.getSubdirForType("note");
    const request: QuickNoteResult = { title, type: "note", subdir, templateId: null, insertLink: false };
    const { id } = await createRequestedNote(data, createTemplates(data), request, { id: newId, body: text });
    markRecentlyCreatedNote(id, Date.now(), caret);
    const settled = whenNewNoteSettles();
    open(id);
    hasCaret = await settled;
  } finally {
    handOverWords(hasCaret);
  }
}

function shownPages(): string {
  const layout = workspaceState.workspace;
  const shown = layout ? tabGroupsOf(layout.root).map(({ children, activeIndex }) => children[activeIndex]) : [];
  return JSON.stringify(shown.map((tab) => tab && [tab.pageId, tab.params]));
}

function leaveText(): void {
  const text = document.activeElement;
  if (!(text instanceof HTMLElement && text.isContentEditable)) return;
  text.blur();
  // The browser would still write where its caret is.
  getSelection()?.removeAllRanges();
}
