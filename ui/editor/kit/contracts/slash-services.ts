import type { EditorView } from "@codemirror/view";
import type { NoteFrontmatter } from "../../../note/text/records";
import type { SlashCommand, SlashCommandAction } from "./slash-commands";

/** A row of a list to pick from. */
export interface PickerItem {
  readonly title: string;
  readonly detail?: string;
  /** The type of the notes that a template is for. */
  readonly targetType?: string;
}

export interface TemplateItem extends PickerItem {
  readonly id: string;
}

export interface AppliedTemplate {
  /** False when there was no such template. */
  readonly applied: boolean;
  /** The note's fields with those that the template fills. */
  readonly fields: NoteFrontmatter;
  readonly body: string;
  /** Where the template wants the caret, in its body. */
  readonly cursorOffset: number | null;
  /** The template may decide what type the note has. */
  readonly setsType?: boolean;
}

export interface TemplateServices {
  /** By title. */
  listTemplates(): Promise<readonly TemplateItem[]>;
  resolveAndApply(request: {
    readonly templateId: string;
    readonly existingFields: NoteFrontmatter;
    readonly title: string;
    /** Of the note that gets the text. */
    readonly folder?: string | undefined;
  }): Promise<AppliedTemplate>;
}

/** A kind of block that a plug-in adds to notes. */
export interface PluginBlockKind {
  readonly globalId: string;
  readonly pluginId: string;
  readonly title?: string;
  readonly configSchema?: unknown;
}

export interface RegionLayoutChoice {
  readonly columns: number;
  readonly stackOnNarrow: boolean;
  readonly maxHeight: number | null;
}

/** What the slash menu takes from the application. A command whose service is missing isn't offered. */
export interface SlashServices {
  /** Lets the person pick from a list; null when they changed their mind. */
  readonly pickItem?: <T extends PickerItem>(
    items: readonly T[],
    options?: { readonly heading?: string; readonly placeholder?: string },
  ) => Promise<T | null>;
  readonly templates?: TemplateServices;
  /** Asks how many places a region has. */
  readonly askRegionLayout?: () => Promise<RegionLayoutChoice | null>;
  readonly pluginBlocks?: () => Promise<readonly PluginBlockKind[]>;
  /** Commands that belong to other parts of the application. The slash and what followed it are gone by then. */
  readonly slashActions?: { readonly [A in SlashCommandAction]?: (view: EditorView, command: SlashCommand) => unknown };
}
