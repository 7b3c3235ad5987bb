import type { ListDensity } from "../../records/constants";
import type { BoardCardWidths, CardImage } from "../../records/view-options";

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

export interface ListLayoutSettings {
  readonly density: ListDensity;
  readonly previewLines: number;
  readonly previewLinesMax?: number;
  readonly defaultPreviewLines: (density: ListDensity) => number;
  readonly keepAtTop?: boolean;
  readonly showFolderPath?: boolean;
  onChange(change: {
    readonly density?: ListDensity;
    readonly previewLines?: number;
    readonly keepAtTop?: boolean;
    readonly showFolderPath?: boolean;
  }): void;
}

/** A property that cards can show. */
export interface CardFieldChoice {
  readonly key: string;
  readonly label: string;
  readonly source: "builtin" | "custom";
}

/** The menu holds a section for each member that is given. */
export interface CardSettingsMenuOptions {
  /** The button that opens the menu. */
  readonly trigger: HTMLElement;
  readonly heading?: string;
  readonly cardArrangement?: { readonly value: "grid" | "feed"; onChange(value: "grid" | "feed"): void };
  readonly cardImage?: CardImageSettings;
  readonly listLayout?: ListLayoutSettings;
  readonly boardLayout?: BoardCardWidths;
  readonly onBoardLayoutChange?: (widths: BoardCardWidths) => void;
  readonly onBoardLayoutReset?: () => void;

  /** The properties that cards can show, in the order of their selection. */
  readonly properties?: readonly CardFieldChoice[];
  readonly selectedKeys?: readonly string[];
  readonly onSelectionChange?: (keys: readonly string[]) => void;
  readonly onEditProperty?: (field: CardFieldChoice) => void;
  readonly showFieldLabels?: boolean;
  readonly onShowFieldLabelsChange?: (isOn: boolean) => void;
  readonly previewParagraphs?: number;
  readonly previewParagraphsMax?: number;
  readonly onPreviewParagraphsChange?: (count: number) => void;
  /** Whether an item card shows its properties or its text. */
  readonly displayMode?: "card" | "preview";
  readonly onDisplayModeChange?: (mode: "card" | "preview") => void;
  /** False leaves out what is above the properties. */
  readonly showSummaryOptions?: boolean;
}
