/*
 * Builds the menu entries that create a canvas, a drawing or an ink note in a folder, leaving out
 * those whose page hasPage denies. Each entry hands its own create function to the shared make,
 * which settles the title, runs the function and tells of a failure in a toast. The create
 * functions write first and only then close the panel and navigate, so a failed write leaves the
 * person where they were.
 */
import { messageOf } from "../../../shared/error-message";
import { showPromptDialog } from "../../kit/dialogs";
import type { MenuAction } from "../../kit/menu";
import { showToast } from "../../kit/toast";
import type { PageId } from "../../records/workspace/core-pages";
import type { ShellActions } from "../../records/workspace/shell-actions";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";

export interface NewSurfacePorts {
  readonly data: VaultDataLayer;
  readonly shell: ShellActions;
  hasPage(pageId: PageId): boolean;
  /** Closes the panel if it only slid over the workspace. */
  closeTemporary(): void;
}

/** What one draws or arranges on, as far as there are pages for it. The panel's New buttons ask for a name. */
export function newSurfaceEntries(
  ports: NewSurfacePorts,
  folder: string,
  asksForName: boolean,
  onCreated: (noteId: string) => void = () => {},
): readonly MenuAction[] {
  const make = async (noun: "canvas" | "drawing" | "ink note", create: (title: string) => Promise<string>) => {
    const title = asksForName ? await askForName(noun) : "";
    // Null means that the prompt gave no name, and ends it without a word. An empty title, from a
    // blank answer or because nobody was asked, goes on and becomes the one in UNTITLED.
    if (title === null) return;
    try {
      onCreated(await create(title || UNTITLED[noun]));
    } catch (error) {
      showToast({ message: `Could not create ${noun}: ${messageOf(error)}` });
    }
  };
  const { data, shell, hasPage, closeTemporary } = ports;
  const entries: MenuAction[] = [];
  if (hasPage("canvases")) {
    const create = async (title: string) => {
      const id = await data.create("canvas", { title }, "", folder);
      // Awaited before the navigation, so that the page doesn't open ahead of the canvas's first
      // content.
      await data.putCanvas(id, { version: 1, nodes: [], edges: [] });
      closeTemporary();
      shell.navigateToCanvas?.(id);
      return id;
    };
    entries.push({ label: "New canvas", icon: "canvas", onSelect: () => void make("canvas", create) });
  }
  if (hasPage("drawing")) {
    const create = async (title: string) => {
      const id = await data.createDrawing({ title, subdir: folder });
      closeTemporary();
      shell.navigateToDrawing?.(id);
      return id;
    };
    entries.push({ label: "New drawing", icon: "drawing", onSelect: () => void make("drawing", create) });
  }
  if (hasPage("ink")) {
    const create = async (title: string) => {
      const { createInkNote } = await import("../../note-actions/create-ink-note");
      const created = await createInkNote(data, { title, subdir: folder });
      // A blocked note comes back as a result, not as an exception. Throwing takes it to the catch
      // in make, past the closing and the navigation.
      if (created.status === "blocked") throw new Error(created.message);
      closeTemporary();
      shell.shellNavigate?.("ink", { inkId: created.noteId });
      return created.noteId;
    };
    entries.push({ label: "New ink note", icon: "ink", onSelect: () => void make("ink note", create) });
  }
  return entries;
}

/**
 * The keys are the nouns that make takes, which also appear in the prompt and in the error
 * message.
 */
const UNTITLED = { canvas: "Untitled Canvas", drawing: "Untitled Drawing", "ink note": "Untitled Ink" } as const;

async function askForName(noun: string): Promise<string | null> {
  const name = await showPromptDialog({
    heading: `New ${noun}`,
    placeholder: `${capitalized(noun)} name`,
    confirmText: "Create",
  });
  return name?.trim() ?? null;
}

function capitalized(noun: string): string {
  return noun.charAt(0).toUpperCase() + noun.slice(1);
}
