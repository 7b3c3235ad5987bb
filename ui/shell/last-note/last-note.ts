import { isPlainObject } from "../../../shared/json/values";
import type { WorkspaceLayout } from "../../records/workspace/layout";
import { findLeaf } from "../../records/workspace/layout-tree";
import { type DeviceStore, LAST_NOTE_KEY_PREFIX, readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";

/** The note that the person saw last, and how its page lay in the window. Lengths are pixels. */
export interface LastNote {
  readonly noteId: string;
  readonly path: string;
  /** What stands above the text: the title, or the date of a journal entry. */
  readonly heading: string;
  /** How far the page lies from the edges of the window: top, right, bottom, left. */
  readonly insets: readonly [number, number, number, number];
  /** The window's width and height. Panes side by side share them. */
  readonly room: readonly [number, number];
  /** From the page's upper end. */
  readonly headingTop: number;
  readonly textTop: number;
  /** Room at both sides of the column of text, and the most that it may take. */
  readonly sides: string;
  readonly measure: string;
}

export interface LastNotePorts {
  readonly store: DeviceStore;
  vaultKey(): string;
}

/** Null when the next start has to wait for the workspace. */
export function readLastNote({ store, vaultKey }: LastNotePorts): LastNote | null {
  try {
    const value: unknown = JSON.parse(readDeviceKey(store, LAST_NOTE_KEY_PREFIX + vaultKey()) ?? "null");
    return isLastNote(value) ? value : null;
  } catch {
    return null;
  }
}

export function writeLastNote({ store, vaultKey }: LastNotePorts, note: LastNote | null): void {
  writeDeviceKey(store, LAST_NOTE_KEY_PREFIX + vaultKey(), note && JSON.stringify(note));
}

function isLastNote(value: unknown): value is LastNote {
  if (!isPlainObject(value)) return false;
  const { insets, room } = value;
  return (
    ["noteId", "path", "heading", "sides", "measure"].every((key) => typeof value[key] === "string") &&
    Array.isArray(insets) &&
    insets.length === 4 &&
    Array.isArray(room) &&
    room.length === 2 &&
    [...insets, ...room, value["headingTop"], value["textTop"]].every(Number.isFinite)
  );
}

/** The tab that is about to show the note from its beginning; null when the workspace opens with something else. */
export function leafOfLastNote(note: LastNote, { root, activeLeafId, floats }: WorkspaceLayout): string | null {
  const leaf = findLeaf(root, activeLeafId);
  const isSame = leaf?.pageId === "notes" && leaf.params["noteId"] === note.noteId;
  const isInPlace = root.type === "tabs" || (note.room[0] === innerWidth && note.room[1] === innerHeight);
  return isSame && isInPlace && leaf.params["lineNumber"] === undefined && floats.length === 0 ? leaf.id : null;
}

/** How the pane that shows a note lies in the window now. Null while something else stands in place of its text. */
export function measureNotePane(leaf: Element): Omit<LastNote, "noteId" | "path"> | null {
  const main = leaf.querySelector<HTMLElement>(".editor-pane-main");
  const heading = main?.querySelector<HTMLTextAreaElement>(".inline-filename-header-input");
  const text = main?.querySelector<HTMLElement>(".editor-pane-text .cm-content");
  if (!main || !heading || !text?.checkVisibility()) return null;
  const { top, right, bottom } = main.getBoundingClientRect();
  // A side panel before the text is closed after the next start.
  const { left } = (main.closest(".editor-pane-body") ?? main).getBoundingClientRect();
  const from = top - main.scrollTop;
  return {
    heading: heading.value,
    insets: [top, innerWidth - right, innerHeight - bottom, left],
    room: [innerWidth, innerHeight],
    headingTop: heading.getBoundingClientRect().top - from,
    textTop: text.getBoundingClientRect().top - from,
    sides: getComputedStyle(main).paddingInline,
    measure: getComputedStyle(heading.closest(".editor-pane-column") ?? main).maxWidth,
  };
}
