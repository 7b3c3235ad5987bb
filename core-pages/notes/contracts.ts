import type { EditorPane } from "../../ui/editor/pane/contracts";
import type { IconName } from "../../ui/kit/icons";
import type { MenuEntry } from "../../ui/kit/menu";
import type { PageParams } from "../../ui/records/workspace/layout";
import type { PageContext } from "../../ui/records/workspace/page-context";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";

/** The note that the page shows, as its extras see it. */
export interface NoteScene {
  readonly noteId: string;
  readonly data: VaultDataLayer;
  readonly pane: EditorPane;
  readonly ctx: PageContext;
  /** Holds the pane; what stands beside the note is added after it. */
  readonly layout: HTMLElement;
  /** Draws the bar's buttons again after something they show has changed. */
  refreshActions(): void;
  /** Opens the note anew, once its file was changed as a whole. */
  reopen(): void;
}

/** Something to do with the note, for the bar above it or the menu at the bar's end. */
export interface NoteAction {
  readonly label: string;
  readonly icon?: IconName;
  /** Stands in the bar while there is room, and in the menu otherwise. */
  readonly inBar?: boolean;
  /** Given, the action is a switch. */
  readonly isOn?: () => boolean;
  readonly isAvailable?: () => boolean;
  run(): void;
}

/** One of the things that the page hangs around a note. */
export interface NoteExtra {
  readonly actions?: readonly NoteAction[];
  /** Stands first in the bar. Where there is no room for it, the menu begins with its entries. */
  readonly barElement?: HTMLElement;
  readonly menuEntries?: () => readonly MenuEntry[];
  /** Its buttons and entries are about the text, and go while something else is shown in the text's place. */
  readonly isForText?: boolean;
  /** Hears what a command or a link asks of the open note. */
  receive?(params: PageParams): void;
  /** Brings the text into view before it is scrolled; null when it is there already. */
  showText?(): Promise<unknown> | null;
  /** Whether something else is shown in the text's place. */
  hidesText?(): boolean;
  /** Takes the keys in the place of the text. False when the text has them. */
  focus?(): boolean;
  /** Called before the pane goes. */
  dispose(): void;
}

export type NoteExtraFactory = (scene: NoteScene) => NoteExtra;
