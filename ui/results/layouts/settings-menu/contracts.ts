import type { ListDensity } from "../../../records/search/constants";
import type { BoardCardWidths, CardImage } from "../../../records/search/view-options";

/** A place that card pictures can come from. */
export interface CardImageSource {
  readonly source: CardImage["source"];
  /** Of a property. */
  readonly key?: string;
  readonly label: string;
}

export interface CardImageSettings {
  readonly value: CardImage;
  readonly sources: readonly CardImageSource[];
  /** Hears what has changed, to be laid over the present setting. */
  onChange(change: {
    readonly source?: CardImage["source"];
    readonly key?: string;
    readonly fit?: CardImage["fit"];
  }): void;
}

export interface ListLayoutChange {
  readonly density?: ListDensity;
  readonly previewLines?: number;
  readonly keepAtTop?: boolean;
  readonly showFolderPath?: boolean;
}

export interface ListLayoutSettings {
  readonly density: ListDensity;
  readonly previewLines: number;
  readonly previewLinesMax: number;
  readonly defaultPreviewLines: (density: ListDensity) => number;
  /** Left out where no files are kept at top. */
  readonly keepAtTop?: boolean;
  readonly showFolderPath: boolean;
  onChange(change: ListLayoutChange): void;
}

export interface BoardWidthSettings {
  readonly value: BoardCardWidths;
  onChange(widths: BoardCardWidths): void;
  onReset(): void;
}

/** The menu holds a section for each member that is given. */
export interface CardSettingsMenuOptions {
  /** The button that opens the menu. */
  readonly trigger: HTMLElement;
  readonly heading?: string;
  readonly cardArrangement?: { readonly value: "grid" | "feed"; onChange(value: "grid" | "feed"): void } | undefined;
  readonly listLayout?: ListLayoutSettings | undefined;
  readonly boardLayout?: BoardWidthSettings | undefined;
  readonly cardImage?: CardImageSettings | undefined;
}
