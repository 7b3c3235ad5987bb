import type { MenuEntry } from "../../kit/menu";
import type { InkSheet } from "../../records/ink/types";
import type { InkEditController } from "./edit-controller";

interface InkControls {
  readonly element: HTMLElement;
  destroy(): void;
}

export interface InkToolbarOptions {
  readonly controller: InkEditController;
  getSheet(): InkSheet | null;
  onFingerDrawing?(on: boolean): void;
  /** Groups that don't fit are hidden, and the surface offers `overflowItems` in its own menu. */
  readonly foldIntoMenu?: boolean;
  /** The surface begins or ceases to need that menu. */
  onOverflowChange?(): void;
}

export interface InkToolbar extends InkControls {
  /** To be called after each change of the controller, the session or the sheet. */
  update(): void;
  overflowItems(): readonly MenuEntry[];
  hasOverflow(): boolean;
  setFingerDrawing(on: boolean): void;
}

/** In viewport coordinates. */
export interface InkBox {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

/** Where the selection is, and the part of the window in which the bar may stand. */
export interface InkSelectionPlacement {
  readonly box: InkBox;
  readonly area: InkBox;
}

export interface InkSelectionBarOptions {
  readonly controller: InkEditController;
  /** The bar is gone and the focus was in it. */
  onDismiss(): void;
}

export interface InkSelectionBar extends InkControls {
  /** Without a placement the bar hides. */
  update(placement: InkSelectionPlacement | null): void;
  hide(): void;
}

export interface InkBookmarksPanelOptions {
  readonly controller: InkEditController;
  getSheet(): InkSheet | null;
  canEdit?(): boolean;
  onJump(bookmarkId: string): void;
  onClose(): void;
}

export interface InkBookmarksPanel extends InkControls {
  isOpen(): boolean;
  setOpen(on: boolean): void;
  update(): void;
  /** In pixels of the surface. */
  place(top: number, height: number): void;
}
