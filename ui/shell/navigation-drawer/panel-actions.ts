/*
 * Carries out what the file panel is asked to do with its rows: open, create, rename, convert,
 * share, move, delete and sort. It reaches the tree, the shell and the vault through its ports,
 * and looks the vault up when an action needs it, as there may be none. Renames and deletions hand
 * their work to tree.showAhead together with the names or missing rows to expect. Within that
 * work, a rename first puts its question through askToTell and writes only if the answer isn't
 * null. A typed name that fails goes to offerAgain, which leads back to the same field with the
 * text kept.
 */
import { countOf, countUntilStop } from "../../../shared/count-of";
import { messageOf } from "../../../shared/error-message";
import { nextTurn } from "../../../shared/fs/next-turn";
import { joinPath, splitPath } from "../../../shared/fs/paths";
import { askToTell, linksToRetitled } from "../../editor/pane/ask-to-tell";
import { convertNoteOrTask } from "../../editor/pane/note-task-conversion";
import { TITLE_OF_CALENDAR } from "../../editor/pane/title-input";
import { forgetFolderTrust, listTrustedFolders } from "../../editor/surfaces/folder-trust";
import { announce } from "../../kit/announce";
import { showConfirmDialog, showPromptDialog } from "../../kit/dialogs";
import { goOnWhenReady, openWhenLoaded } from "../../kit/keep-typing";
import type { MenuAction } from "../../kit/menu";
import { showToast } from "../../kit/toast";
import { isPolicyManagedKey } from "../../note/properties/field-class";
import { decodeNoteText } from "../../note/text/decode-utf8";
import { parseFrontmatter } from "../../note/text/frontmatter-reader";
import { withoutHash } from "../../note/text/inline-tags";
import { confirmFileDeletion, withDeletionProgress } from "../../note-actions/file-delete-confirmation";
import { showFileSortDialog } from "../../note-actions/file-sort-dialog";
import { linkedNoteDialogOptions, noteLinkedToNote } from "../../note-actions/linked-note";
import { isRefused, offersNewNotes } from "../../note-actions/may-write";
import type { PageId } from "../../records/workspace/core-pages";
import type { ShellActions } from "../../records/workspace/shell-actions";
import { syncScreens } from "../../sync/sync-screens-port";
import { HiddenFilesError } from "../../vault/data-layer/operations/moves";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { WorkspaceOperation } from "../../vault/data-layer/workspace/workspace-context";
import { offersChange } from "../../vault/data-layer/workspace/workspace-policies";
import { workspaceKeyOf } from "../../vault/data-layer/workspace-scope";
import { baseNameOf } from "../../vault/index/path-rules";
import type { NoteMeta } from "../../vault/index/records";
import { showFileReferences } from "../references-panel/show-references";
import { createVaultReferencePorts } from "../references-panel/vault-ports";
import type { FlatOutlineRow } from "./canvas-outline/project-outline";
import type { FileTree } from "./file-tree";
import { moveInto } from "./moves";
import { isPicture, openTargetOf, pageOf } from "./open-items";
import {
  type BareItem,
  type FileItem,
  type FolderItem,
  folderKey,
  type MarkdownItem,
  moveKeyOf,
  type NoteItem,
  type PanelItem,
  refOf,
  withEnding,
} from "./panel-items";
import type { PanelVault } from "./panel-vault";
import { hasTreeOptions, setTreeProperty, treeProperty } from "./tree-property";
import { expandPath, followFolder } from "./view-state";

export interface PanelActionPorts {
  readonly tree: FileTree;
  vault(): VaultDataLayer | null;
  readonly shell: ShellActions;
  hasPage(pageId: PageId): boolean;
  /** Closes the panel if it only slid over the workspace. */
  closeTemporary(): void;
  pickFolder(options: { heading: string; message: string }): Promise<string | null>;
}

/**
 * “preview” takes the same way as “here”, but asks the shell to leave the keyboard where it is.
 */
type OpenHow = "here" | "preview" | "new-tab" | "right" | "floating";

/** Whoever has selected a whole folder may not know that the files open in as many tabs. */
const TABS_UNASKED = 20;

/** Deletions of more than this many files at a time would only wait for each other. */
const DELETED_AT_ONCE = 8;

/** What the menus, the keys and the clicks of the panel do. Each answers for itself: a failure is told, never thrown. */
export class PanelActions {
  constructor(private readonly ports: PanelActionPorts) {}

  /** Whether the open vault is the person's own, with all that they set up for it. */
  get isOwnVault(): boolean {
    // Without a vault the kind is undefined, so this is true as well.
    return this.ports.vault()?.workspacePolicy.kind !== "shared-workspace";
  }

  offers(operation: WorkspaceOperation, { path }: Pick<PanelItem, "path">): boolean {
    const policy = this.ports.vault()?.workspacePolicy;
    // Without a vault there is no policy to ask, and the operation is offered.
    return !policy || offersChange(policy, path, operation);
  }

  get offersNew(): boolean {
    return offersNewNotes(this.ports.vault());
  }

  /** Whoever uses a key is told at once, and asked for no name or place in vain. */
  private isRefused(operation: WorkspaceOperation, path: string): boolean {
    const vault = this.ports.vault();
    // False without a vault too, so a caller that gets past this still has to deal with a missing
    // one.
    return vault !== null && isRefused(vault, path, operation);
  }

  canOpen(item: PanelItem): boolean {
    return this.hasPageFor(item) || isPicture(item);
  }

  /** Whether it can be shown in a tab or a floating window. */
  hasPageFor(item: PanelItem): boolean {
    return !("unreadable" in item) && pageOf(item, this.ports.hasPage) !== null;
  }

  async open(item: FileItem, how: OpenHow = "here"): Promise<void> {
    // A page comes before the image viewer: a picture goes to the viewer, which is loaded only
    // then, when no page can show it. A file with neither does nothing.
    if (pageOf(item, this.ports.hasPage)) this.show(item, how);
    else if (isPicture(item))
      await (await import("../../editor/kit/open-asset")).openAssetTarget(this.ports.vault(), item.path);
  }

  private show(shown: FileItem, how: OpenHow): void {
    const { shell, tree } = this.ports;
    const page = pageOf(shown, this.ports.hasPage);
    // Comes before the selection is cleared and the panel closed, so that a file without a page
    // changes nothing.
    if (!page) return;
    tree.clearSelection();
    this.ports.closeTemporary();
    const target = openTargetOf(shown);
    if (how === "new-tab") shell.openInNewTab?.(page.pageId, page.params);
    else if (how === "right" && target) shell.openItemToRight?.(target);
    else if (how === "floating") shell.openFloat?.(page.pageId, page.params, shown.name);
    else if (how === "preview") shell.shellNavigate?.(page.pageId, page.params, { keepsFocus: true });
    else shell.shellNavigate?.(page.pageId, page.params);
  }

  /** Shows a thing that lies on a canvas: its note in a pane of its own, or its place on the canvas. */
  openOnCanvas(canvas: MarkdownItem, { nodeId, target, label }: FlatOutlineRow, onCanvas: boolean): void {
    // A row without a node has no place on the canvas to go to.
    if (nodeId === null) return;
    const { shell } = this.ports;
    this.ports.closeTemporary();
    // Only notes and blocks can open in a window of their own, and only if the canvas itself
    // wasn't asked for. Everything else leads to the node on its canvas.
    if (!onCanvas && (target?.kind === "meta" || target?.kind === "block")) {
      // For a block its id goes along with that of its note; for a whole note the spread of false
      // adds nothing.
      const params = { noteId: target.id, ...(target.kind === "block" && { blockId: target.blockId }) };
      shell.openFloat?.("notes", params, label);
    } else shell.shellNavigate?.("canvases", { canvasId: canvas.meta.id, canvasNodeId: nodeId });
  }

  /** Shows a file in its place on the open canvas. */
  findOnCanvas(file: FileItem): void {
    const { shell, tree } = this.ports;
    const place = tree.marks.placeOf(file);
    // A file that isn't on the open canvas leaves the selection and the panel as they are.
    if (!place) return;
    tree.clearSelection();
    this.ports.closeTemporary();
    shell.shellNavigate?.("canvases", place);
  }

  async openAll(items: readonly FileItem[]): Promise<void> {
    // Exactly 20 files open without a question; 21 are the first to need one.
    if (items.length > TABS_UNASKED && !(await confirmManyTabs(items.length))) return;
    // One after the other, to keep their order. Three files open as “here”, “new-tab”, “new-tab”:
    // only the first takes the place of what is shown.
    for (const [index, item] of items.entries()) await this.open(item, index === 0 ? "here" : "new-tab");
  }

  async convertEmail({ path }: FileItem): Promise<void> {
    const { tree, shell } = this.ports;
    const vault = this.ports.vault();
    if (!vault) return;
    tree.clearSelection();
    const { convertEmailFileToNote } = await import("../../viewers/email/convert-email");
    await convertEmailFileToNote(path, { vault, openNote: (noteId) => shell.shellNavigate?.("notes", { noteId }) });
  }

  createEmailTask({ path }: FileItem): void {
    this.ports.shell.newNoteFromShell?.(linkedNoteDialogOptions(this.ports.vault(), { path }, { defaultType: "task" }));
  }

  newNote(folder: string): void {
    const { tree, shell } = this.ports;
    // It is seen where it was asked for.
    expandPath(tree.view, folder);
    tree.render();
    shell.newNoteFromShell?.({ subdir: folder });
  }

  newFolder(parent: string, typed?: string): void {
    // The policy is asked about a path, and the real name isn't known yet, so “New” stands in for
    // it.
    if (this.isRefused("create", joinPath(parent, "New"))) return;
    const { tree } = this.ports;
    const create = async (name: string, wentOn: boolean) => {
      const path = joinPath(parent, name);
      // Remembered before the first wait. If another element has the focus once the folder is
      // there, the new row doesn't take it.
      const focused = document.activeElement;
      try {
        // Thrown so that a name already in use goes the same way as a failure of the vault: it is
        // told, and the field comes back with the name.
        if (tree.tree?.folder(path)) throw new Error("A folder already exists with that name");
        await this.ports.vault()?.createFolder(path);
        expandPath(tree.view, path);
        await tree.showMade(path);
        // Whoever has gone on meanwhile may be typing elsewhere.
        if (document.activeElement === focused) tree.focusRow(folderKey(path));
      } catch (error) {
        console.error("[file-panel] Failed to create folder:", error);
        // Starts over with the refused name as `typed`, which also asks the policy again.
        offerAgain(`Could not create folder: ${messageOf(error)}`, wentOn, () => this.newFolder(parent, name));
      }
    };
    tree.askForNewFolder(parent, create, typed);
  }

  rename(item: PanelItem): void {
    if (this.isRefused("rename", item.path)) return;
    // Folders and notes have ways of their own. Bare Markdown files and assets share renameFile,
    // which finds out for a bare file whether its title or its file name is to change.
    if (item.kind === "folder") this.renameFolder(item);
    else if (item.kind === "note") void this.renameNote(item);
    else void this.renameFile(item);
  }

  /** The row of a Markdown file shows the title in its header, so that is what gets the new name, as in a note. */
  private async retitle(file: BareItem, title: string): Promise<void> {
    if (title === file.name) return;
    const { tree } = this.ports;
    try {
      await tree.showAhead({ names: new Map([[file.key, title]]) }, () => this.giveTitle(file.meta, title));
    } catch (error) {
      console.error("[file-panel] Failed to rename file:", error);
      // Goes back through renameFile, which reads the file again and so decides afresh between
      // title and file name. It passes false because the name came from a dialog, not from a field
      // in the tree.
      offerAgain(`Could not rename file: ${messageOf(error)}`, false, () => void this.renameFile(file, title));
    }
  }

  private renameFolder(folder: FolderItem, typed?: string): void {
    const { tree } = this.ports;
    const rename = async (name: string, wentOn: boolean) => {
      // Only the last part of the path changes: “Work/Plans” with the name “Ideas” gives
      // “Work/Ideas”.
      const to = joinPath(splitPath(folder.path).subdir, name);
      // The view has to know the new path before showAhead shows the folder there. Each way out
      // that leaves the old name must therefore turn this round: the false result below, and the
      // catch.
      followFolder(tree.view, folder.path, to);
      try {
        const isRenamed = await tree.showAhead({ folders: new Map([[folder.path, to]]) }, () =>
          this.nameFolder(folder, name),
        );
        // False is no failure: there was no vault, or askToTell gave null. The view goes back to
        // the old path, and no message is shown.
        if (isRenamed) return;
        followFolder(tree.view, to, folder.path);
        tree.render();
      } catch (error) {
        followFolder(tree.view, to, folder.path);
        tree.render();
        console.error("[file-panel] Failed to rename folder:", error);
        // The slash is looked for only after the failure, to give a plainer reason than the
        // error's own message.
        const why = name.includes("/") ? "A folder’s name can’t have a “/” in it." : messageOf(error);
        offerAgain(`Could not rename folder: ${why}`, wentOn, () => this.renameFolder(folder, name));
      }
    };
    tree.editName(folder.key, "Folder name", rename, typed);
  }

  /** False when the folder keeps its name after all. */
  private async nameFolder({ key, path }: FolderItem, name: string): Promise<boolean> {
    const vault = this.ports.vault();
    if (!vault) return false;
    const words = { to: "to something in this folder that isn’t shared", news: `the folder’s new name “${name}”` };
    // Null means that the folder isn't to be renamed. Any other answer goes on to the vault with
    // the new name.
    const links = await askToTell(vault, [key], { name }, words);
    if (links) await vault.renameFolder(path, name, links);
    return links !== null;
  }

  /**
   * Returns nothing, so a caller can't tell a missing vault or a null from askToTell from a title
   * that was written. Only a failure reaches it, as an exception.
   */
  private async giveTitle({ id, private: isPrivate }: NoteMeta, title: string): Promise<void> {
    const data = this.ports.vault();
    const links = data && (await askToTell(data, [id], { title }, linksToRetitled(isPrivate === true, title)));
    if (links) await data.rename(id, title, links);
  }

  private async renameNote(note: NoteItem, typed?: string): Promise<void> {
    const { type, custom = {} } = note.meta;
    // Comes before any field opens, so that nobody types a title that couldn't be kept.
    if (isPolicyManagedKey("title", custom, type)) return void showToast({ message: TITLE_OF_CALENDAR });
    const { tree } = this.ports;
    const rename = async (title: string, wentOn: boolean) => {
      try {
        const names = new Map([[note.key, title]]);
        await tree.showAhead({ names }, () => this.giveTitle(note.meta, title));
      } catch (error) {
        console.error("[file-panel] Failed to rename file:", error);
        offerAgain(`Could not rename file: ${messageOf(error)}`, wentOn, () => void this.renameNote(note, title));
      }
    };
    // When the tree has opened a field in the row, that field calls `rename`. Otherwise a dialog
    // asks for the title, and the lines below do what is left.
    if (tree.editName(note.key, "File name", rename, typed)) return;
    const title = await showPromptDialog({
      heading: "Rename note",
      defaultValue: typed ?? note.name,
      confirmText: "Rename",
      placeholder: "Note title",
    });
    // Blank and unchanged answers end here, as the dialog hands back whatever is in its field.
    if (title?.trim() && title.trim() !== note.name) await rename(title.trim(), false);
  }

  private async renameFile(file: Exclude<FileItem, NoteItem>, typed?: string): Promise<void> {
    const { filename } = splitPath(file.path);
    let titled: BareItem | null = null;
    // The file has to be read first, and the person may type already.
    const looking = file.kind === "bare" ? hasOwnTitle(file, this.ports.vault()) : Promise.resolve(false);
    const given = await openWhenLoaded(looking, (hasTitle) => {
      // One look at the file decides both what the dialog holds and how its answer is used:
      // `titled` is read again after the dialog has closed, to choose between a new title and a
      // new file name.
      titled = hasTitle ? (file as BareItem) : null;
      return showPromptDialog({
        heading: "Rename file",
        defaultValue: typed ?? (hasTitle ? file.name : filename),
        placeholder: hasTitle ? "Title" : "File name",
        confirmText: "Rename",
      });
    });
    if (!given?.trim()) return;
    if (titled) return this.retitle(titled, given.trim());
    const name = withEnding(given.trim(), file);
    // Compared after withEnding, so an answer that comes to the present file name in the end
    // changes nothing.
    if (name === filename) return;
    const { tree, vault } = this.ports;
    try {
      await tree.showAhead({ names: new Map([[file.key, name]]) }, async () => {
        const data = vault();
        const words = { to: "to this file, which isn’t shared", news: `its new name “${name}”` };
        const links = data && (await askToTell(data, [moveKeyOf(refOf(file))], { name }, words));
        // Reached only with a vault and an answer from askToTell; else the file keeps its name and
        // no message is shown.
        if (links) await data.renameVaultFile(file.path, name, links);
      });
    } catch (error) {
      console.error("failed to rename raw file", error);
      offerAgain(`Could not rename file: ${messageOf(error)}`, false, () => void this.renameFile(file, name));
    }
  }

  /** Makes a task of a note, or a note of a task. */
  async convert({ meta }: NoteItem): Promise<void> {
    const data = this.ports.vault();
    if (!data) return;
    try {
      const type = await convertNoteOrTask(meta, data);
      // Without a type nothing was converted, and there is nothing to tell.
      if (type) showToast({ message: `Converted to ${type}` });
    } catch (error) {
      showToast({ message: `Could not convert file: ${messageOf(error)}` });
    }
  }

  /** The way to another value of the property that the tree shows. */
  propertyEntry({ meta }: NoteItem): MenuAction | false {
    const property = treeProperty();
    // False means no entry: the tree shows no property, or one without options to choose from.
    if (!property || !hasTreeOptions(property)) return false;
    const set = () => {
      // Looked up when the entry is chosen, not when the menu is built.
      const data = this.ports.vault();
      if (data) void setTreeProperty(data, property, meta);
    };
    return { label: `Set ${property.label}…`, onSelect: set };
  }

  /** Lets other people have a folder, too. */
  async share({ path }: FolderItem): Promise<void> {
    try {
      // Loading the sharing screens stands inside the try as well, so that a failure to load is
      // told like any other.
      const { shareFolder } = await syncScreens().loadSharing();
      await shareFolder(path);
    } catch (error) {
      showToast({ message: messageOf(error) });
    }
  }

  async trustPages({ path }: FolderItem): Promise<void> {
    const data = this.ports.vault();
    if (!data) return;
    const { reviewAndTrustFolder } = await import("../../editor/surfaces/trust-folder-flow");
    const access = { listChildren: data.listFolderChildren, readBytes: data.readFile };
    // Any other answer ends without a message. The workspace's key and the folder's path are the
    // pair by which trustsPages and stopTrustingPages find the folder again.
    if ((await reviewAndTrustFolder(workspaceKeyOf(data), path, access)) !== "trusted") return;
    showToast({ message: `HTML pages in “${path}” are now trusted. Reload an open page to apply it.` });
  }

  trustsPages({ path }: FolderItem): boolean {
    const data = this.ports.vault();
    // Matches the exact path: a folder inside a listed one counts only if it is listed itself.
    return data !== null && listTrustedFolders(workspaceKeyOf(data)).includes(path);
  }

  stopTrustingPages({ path }: FolderItem): void {
    const data = this.ports.vault();
    if (!data) return;
    forgetFolderTrust(workspaceKeyOf(data), path);
    showToast({ message: `HTML pages in “${path}” are no longer trusted. Reload an open page to apply it.` });
  }

  /** Gives a note the name that somebody has given its file. */
  async useFileName(note: NoteItem): Promise<void> {
    const title = baseNameOf(note.meta.filename);
    const { tree } = this.ports;
    try {
      const names = new Map([[note.key, title]]);
      await tree.showAhead({ names }, () => this.giveTitle(note.meta, title));
    } catch (error) {
      // Nobody typed this name, so there is no field to open again, and the message is all.
      showToast({ message: `Could not change the title: ${messageOf(error)}` });
    }
  }

  newLinkedNote({ meta }: NoteItem): void {
    const data = this.ports.vault();
    if (data) this.ports.shell.newNoteFromShell?.(noteLinkedToNote(data, meta));
  }

  async merge({ meta }: NoteItem): Promise<void> {
    const data = this.ports.vault();
    if (!data) return;
    const loading = import("../../note-actions/merge-notes");
    const open = (targetId: string) => this.ports.shell.navigateToNote?.(targetId);
    await openWhenLoaded(loading, ({ mergeOpenNote }) => mergeOpenNote(data, meta.id, open));
  }

  /** Shows and changes the tags of several notes. */
  async editTags(files: readonly FileItem[]): Promise<void> {
    const data = this.ports.vault();
    if (!data) return;
    // Assets are only counted: of five files with two assets among them, three go to the dialog
    // and `skipped` is 2.
    const notes = files.filter((file) => file.kind !== "asset");
    await goOnWhenReady(import("./bulk-tags/bulk-tag-dialog"), ({ showBulkTagDialog }) =>
      showBulkTagDialog({
        files: notes.map(({ meta: { id, tags = [] } }) => ({ id, tags: tags.map(withoutHash) })),
        skipped: files.length - notes.length,
        data,
      }),
    );
  }

  async moveTo(items: readonly PanelItem[]): Promise<void> {
    const [first] = items;
    // Asked before the folder picker opens, so that a refusal comes before the choice of a place.
    if (!first || this.isRefused("move", first.path)) return;
    const one = items.length === 1;
    const folder = await this.ports.pickFolder({
      heading: one ? `Move ${first.kind === "folder" ? "folder" : "file"}` : `Move ${items.length} files`,
      message: one ? `Choose a folder for “${first.name}”` : "Choose a destination folder",
    });
    // Compared with null, because the empty path is the vault's root and a valid destination.
    if (folder !== null) await this.move(items, folder);
  }

  async move(items: readonly PanelItem[], folder: string): Promise<void> {
    const vault = this.ports.vault();
    if (vault) await moveInto(this.ports.tree, vault, items, folder);
  }

  async delete(items: readonly FileItem[]): Promise<void> {
    const [first] = items;
    const vault = this.ports.vault();
    if (!vault || !first || this.isRefused("delete", first.path)) return;
    const sure = await confirmFileDeletion(
      vault,
      items.map((item) => ({ name: item.name, path: item.path, ...(item.kind === "note" && { id: item.meta.id }) })),
    );
    if (!sure) return;
    // The dialog closes first: to show a large vault without the files is work for a turn of its own.
    await nextTurn();
    const message = items.length === 1 ? "Deleting…" : `Deleting ${items.length} files…`;
    const failures: unknown[] = [];
    // A copy, since the work below empties it, while the full number is still needed for the
    // messages.
    const rest = [...items];
    const deleteAll = async (signal: AbortSignal) => {
      // One of several workers that share `rest`. Taking an item with shift involves no wait, so
      // no two of them get the same file.
      const work = async () => {
        // The signal is looked at only between files: a deletion under way is finished, and the
        // files not yet begun stay in `rest`, which is how the code below knows of a stop.
        for (let item = rest.shift(); item; item = signal.aborted ? undefined : rest.shift()) {
          try {
            await (item.kind === "asset" ? vault.deleteVaultFile(item.path) : vault.delete_(item.meta.id));
          } catch (error) {
            console.error("[file-panel] Failed to delete file:", item.path, error);
            // Collected rather than thrown, so that one failed file doesn't keep the others from
            // being deleted.
            failures.push(error);
          }
        }
      };
      // With fewer than eight files the surplus workers find nothing to take and end at once.
      // Waiting for all of them is what makes the count below final.
      await Promise.all(Array.from({ length: DELETED_AT_ONCE }, work));
    };
    // Every row is given as gone from the start, not one by one as its file is deleted.
    const gone = new Set(items.map(({ key }) => key));
    const canCancel = items.length > 1;
    const showDeletion = (signal: AbortSignal) => this.ports.tree.showAhead({ gone }, () => deleteAll(signal));
    await withDeletionProgress(showDeletion, { message, canCancel });
    // Each file that was taken from `rest` has either gone or failed. Of 30 files, with 12 not
    // begun and one failed, 17 were deleted.
    const deleted = items.length - rest.length - failures.length;
    // Files are left over only after a stop. If some had failed before it, the message about them
    // follows this one.
    if (rest.length > 0) {
      showToast({ message: `Deleted ${countUntilStop(deleted, countOf(items.length, "file"))}.` });
    }
    if (failures.length === 0) {
      // Said only when everything went; after a stop the message above has given the number.
      if (rest.length === 0) announce(items.length === 1 ? `Deleted ${first.name}` : `Deleted ${deleted} files`);
      return;
    }
    // A single file shows its own reason. For several, the message has the numbers and the details
    // list every reason.
    const [failure] = failures;
    showToast({
      message:
        items.length === 1
          ? `Could not delete file: ${messageOf(failure)}`
          : `Deleted ${deleted}/${items.length} files (${failures.length} failed)`,
      ...(items.length > 1 && { detail: { label: "Show details", text: failures.map(messageOf).join("\n") } }),
    });
  }

  /** Whether nothing that the tree shows lies in a folder. */
  isEmpty(folder: FolderItem): boolean {
    // What lies in an unreadable folder isn't known, so it mustn't pass for empty.
    if (folder.unreadable) return false;
    // A folder without files may still have collections or items placed in it, and these count
    // too.
    const { collections = [], items = [] } = this.ports.tree.placed?.in(folder.key) ?? {};
    if (folder.files.length + collections.length + items.length > 0) return false;
    // Folders within don't count by themselves, only what is in them. With none at all, every is
    // true and the folder is empty.
    return folder.folders.every((child) => this.isEmpty(child));
  }

  /** Only an empty folder can be deleted, so there is nothing to ask, but for one that merely looks empty. */
  async deleteFolder(folder: FolderItem): Promise<void> {
    const { tree, vault } = this.ports;
    // Not undefined when something shared is found for this path; its last part is named in the
    // message.
    const shared = tree.sharedWithin(folder.path);
    if (shared !== undefined) {
      // It would be back at once: the others still have it.
      const message = `“${splitPath(shared).filename}” is shared. Choose “Share…” in its menu, and stop sharing it first.`;
      return void showToast({ message });
    }
    try {
      // The inner try turns only a HiddenFilesError into a question. Other errors, and a failure
      // of the second attempt, go on to the outer catch and are told there.
      try {
        await vault()?.deleteFolder(folder.path);
      } catch (error) {
        if (!(error instanceof HiddenFilesError)) throw error;
        // A no leaves before folderMoved and refresh, as the folder is still in its place.
        if (!(await confirmHiddenFiles(folder, error.count))) return;
        await vault()?.deleteFolder(folder.path, { withHiddenFiles: true });
      }
      // Null in place of a new path: the folder has gone nowhere. The refresh comes after it.
      tree.folderMoved(folder.path, null);
      await tree.refresh();
    } catch (error) {
      console.error("[file-panel] Failed to delete folder:", error);
      showToast({ message: `Could not delete folder: ${messageOf(error)}` });
    }
  }

  async sort(folder: string): Promise<void> {
    const { tree } = this.ports;
    const answer = await showFileSortDialog({
      folderLabel: folder || "Vault root",
      sort: tree.sorts.specOf(folder),
      canUseDefault: folder !== "" && tree.sorts.hasOwnSpec(folder),
    });
    if (!answer) return;
    // The answer is either a wish for the default, stored as null, or the sort itself. The default
    // is offered only to a folder below the root that has a sort of its own.
    tree.sorts.setSpec(folder, "useDefault" in answer ? null : answer);
    tree.render();
  }

  /** Shows which notes and canvases lead to a file. */
  showReferences({ path }: FileItem): void {
    const data = this.ports.vault();
    if (data) void showFileReferences(createVaultReferencePorts(data), { targets: [{ kind: "path", path }] });
  }

  askAi({ meta }: NoteItem): void {
    this.ports.shell.openAiForScope?.({ type: "file", fileId: meta.id });
  }
}

/** A file that can't be read has to do with its name. */
async function hasOwnTitle({ path }: BareItem, vault: PanelVault | null): Promise<boolean> {
  const bytes = await vault?.readFile(path).catch(() => null);
  const { title } = bytes ? parseFrontmatter(decodeNoteText(bytes)).data : {};
  // A title that is blank or isn't text counts as none, and the file name is what gets changed.
  return typeof title === "string" && title.trim() !== "";
}

/**
 * Tells of a name that was refused, and opens its field again with what was typed. Whoever is typing elsewhere by then
 * keeps the keyboard, and gets a button.
 */
function offerAgain(message: string, wentOn: boolean, edit: () => void): void {
  // The focus inside a frame shows here only as the iframe element, so a frame counts as typing.
  const isTyping = document.activeElement?.matches(
    "input, textarea, [contenteditable]:not([contenteditable=false]), iframe",
  );
  // A field that opened by itself would take the keyboard from whoever went on. They get the
  // button, and all others the field at once.
  if (wentOn || isTyping) showToast({ message, action: { label: "Edit name", onClick: edit } });
  else {
    showToast({ message });
    edit();
  }
}

function confirmManyTabs(count: number): Promise<boolean> {
  return showConfirmDialog({
    heading: `Open ${count.toLocaleString()} files?`,
    message: "Each of them opens in a tab of its own.",
    confirmText: "Open all",
    cancelText: "Cancel",
  });
}

async function confirmHiddenFiles({ name }: FolderItem, count: number): Promise<boolean> {
  return showConfirmDialog({
    heading: count === 1 ? `Delete “${name}” and a hidden file?` : `Delete “${name}” and ${count} hidden files?`,
    message:
      "The folder looks empty, but holds files that the vault doesn't show, such as those of .git. They can be restored from Trash one by one.",
    confirmText: "Delete all",
    cancelText: "Cancel",
    danger: true,
  });
}
