import { Facet } from "@codemirror/state";
import type { CreateEditorOptions } from "../contracts";

/** How far the person may change the live blocks of a note: searches, figures and regions. */
export interface BlockInteractionOptions {
  readonly configurationReadOnly: boolean;
  /** What searches find can't be changed. */
  readonly resultsReadOnly: boolean;
  /** Null: as `configurationReadOnly` says. */
  readonly searchConfigurationReadOnly: boolean | null;
  /** A search is set up only after the person has said so. */
  readonly searchConfigurationEditToggle: boolean;
  readonly onSearchConfigurationEditingChange: ((isEditing: boolean) => void) | null;
  /** Searches may make new notes. */
  readonly allowCreate: boolean;
  readonly rowHandlePlacement: "inline" | "gutter";
  /** A block whose settings are gone can be made anew. */
  readonly allowMissingBlockRepair: boolean;
}

const DEFAULTS: BlockInteractionOptions = {
  configurationReadOnly: false,
  resultsReadOnly: false,
  searchConfigurationReadOnly: null,
  searchConfigurationEditToggle: false,
  onSearchConfigurationEditingChange: null,
  allowCreate: true,
  rowHandlePlacement: "inline",
  allowMissingBlockRepair: true,
};

/** Each member is as the last extension says that gives it. */
export const blockInteraction = Facet.define<Partial<BlockInteractionOptions>, BlockInteractionOptions>({
  combine: (values) => Object.assign({}, DEFAULTS, ...values),
});

export function isSearchSetupReadOnly(options: BlockInteractionOptions): boolean {
  return options.searchConfigurationReadOnly ?? options.configurationReadOnly;
}

/** What an editor that only presents a text lets the person do with its blocks. */
export function interactionOf(options: Partial<CreateEditorOptions>): Partial<BlockInteractionOptions> {
  if (!options.presentationMode) return {};
  const isEditable = options.presentationSearchConfigurationEditable === true;
  const resultsReadOnly = options.presentationResultsReadOnly === true;
  return {
    configurationReadOnly: true,
    resultsReadOnly,
    searchConfigurationReadOnly: !isEditable,
    searchConfigurationEditToggle: isEditable,
    onSearchConfigurationEditingChange: options.onPresentationSearchConfigurationEditingChange ?? null,
    allowCreate: !resultsReadOnly,
    allowMissingBlockRepair: false,
  };
}
