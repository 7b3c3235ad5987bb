/*
 * Builds the CodeMirror extensions that plug-ins contribute and gives each open note editor its
 * own list of them. A pane is filled when it opens, when its context changes and on refresh(): the
 * fitting records are selected and sorted, extensions are created for those not yet tried, and the
 * pane's callback runs only if the list differs from the last one. A record that fails is kept as
 * null in the pane's map, so it is left out and not tried again until the context changes or the
 * record drops out of the selection for a while.
 */
import { syntaxTree } from "@codemirror/language";
import { type Extension, Facet, RangeSetBuilder, StateEffect, StateField } from "@codemirror/state";
import { Decoration, EditorView, keymap, ViewPlugin, WidgetType } from "@codemirror/view";
import { messageOf } from "../../../shared/error-message";
import type {
  EditorExtensionHost,
  EditorExtensionPane,
  EditorPane,
  PluginExtension,
} from "../../editor/note-editor/plugin-extensions";
import type { BlockConfig, BlockConfigSchema } from "../../records/plugin-api/block-config";
import { type EditorExtensionPriorityTier, PLUGIN_HOST_API_VERSION } from "../../records/plugin-api/constants";
import type { EditorExtensionContext, EditorExtensionModules } from "../../records/plugin-api/native-api";
import { PluginHostError, type ReportPluginError } from "../contracts/errors";
import type { ContributionLookup, EditorExtensionRecord } from "../contracts/registry";

/**
 * Handed to each record's create(). CodeMirror recognizes extension values by instance, so a
 * plug-in has to build them with these classes; values from a second copy of the library are
 * rejected by the editor.
 */
export const EDITOR_MODULES = Object.freeze<EditorExtensionModules>({
  version: PLUGIN_HOST_API_VERSION,
  state: Object.freeze({ StateEffect, StateField, Facet, RangeSetBuilder }),
  view: Object.freeze({
    ...{ Decoration, ViewPlugin, WidgetType, keymap },
    EditorView: Object.freeze({
      theme: EditorView.theme,
      baseTheme: EditorView.baseTheme,
      domEventHandlers: EditorView.domEventHandlers,
      updateListener: EditorView.updateListener,
    }),
  }),
  language: Object.freeze({ syntaxTree }),
});

/**
 * Ranks for an ascending sort, so low comes first and high last.
 */
const TIERS: Readonly<Record<EditorExtensionPriorityTier, number>> = { low: 0, normal: 1, high: 2 };
const collator = new Intl.Collator();

interface Pane {
  context: EditorPane;
  readonly show: (extensions: readonly PluginExtension[]) => void;
  /** By contribution, so that a change of others leaves them as they are. Null for those that failed here. */
  made: Map<EditorExtensionRecord, PluginExtension | null>;
  /**
   * What show last received. It is compared by identity, so extensions have to be reused for a
   * pane to stay untouched.
   */
  shown: readonly PluginExtension[];
}

/** Gives each note editor what plug-ins add to it. One that fails is missing there, and harms nothing else. */
export class PluginEditorExtensions implements EditorExtensionHost {
  private readonly panes = new Set<Pane>();

  constructor(
    private readonly registry: Pick<ContributionLookup, "list">,
    private readonly reportError: ReportPluginError,
  ) {}

  /**
   * Fills the pane before it returns, so show may already have run by then. With nothing to add it
   * isn't called, since the list starts out empty.
   */
  openPane(context: EditorPane, show: Pane["show"]): EditorExtensionPane {
    const pane: Pane = { context, show, made: new Map(), shown: [] };
    this.panes.add(pane);
    this.fill(pane);
    return {
      updateContext: (changes) => {
        pane.context = { ...pane.context, ...changes };
        // Extensions were created for the old context, so none is reused. This also forgets
        // failures, which gives a failed record another try.
        pane.made.clear();
        this.fill(pane);
      },
      close: () => this.panes.delete(pane),
    };
  }

  /** Call it when plug-ins came, went or changed. */
  refresh(): void {
    for (const pane of this.panes) this.fill(pane);
  }

  private fill(pane: Pane): void {
    const wanted = selectExtensions(this.registry.list("editorExtensions"), pane.context);
    // While this maps, pane.made is still the old map, in which make() looks up earlier failures.
    // Records that are no longer wanted drop out with it.
    pane.made = new Map(wanted.map((record) => [record, pane.made.get(record) ?? this.make(record, pane)]));
    const extensions = [...pane.made.values()].filter((made) => made !== null);
    const isSame = extensions.length === pane.shown.length && extensions.every((each, at) => each === pane.shown[at]);
    pane.shown = extensions;
    if (!isSame) pane.show(extensions);
  }

  private make(record: EditorExtensionRecord, pane: Pane): PluginExtension | null {
    // Only a record that is there with null gets here, as a made one is reused by fill(). It has
    // failed before, and this keeps it from being run and reported again.
    if (pane.made.has(record)) return null;
    const { noteId, noteType, readOnly } = pane.context;
    const given = Object.freeze<EditorExtensionContext>({
      ...{ noteId, noteType: noteType || "note", readOnly, mode: modeOf(pane.context) },
      configuration: defaultsOf(record.configSchema),
    });
    // Takes the phase first and the error later: "create" is reported at once, while "mount" goes
    // out with the extension for whoever puts it into the editor. It marks the record but doesn't
    // refill the pane; the next fill leaves it out.
    const refuse = (phase: string) => (error: unknown) => {
      pane.made.set(record, null);
      this.reportError(describeExtensionFailure(error, phase), {
        pluginId: record.pluginId,
        phase: "editor-extension",
      });
    };
    try {
      return { extension: record.create(EDITOR_MODULES, given) as Extension, refuse: refuse("mount") };
    } catch (error) {
      refuse("create")(error);
      return null;
    }
  }
}

/** Those for a pane, in the order in which the editor takes them. */
export function selectExtensions(
  records: readonly EditorExtensionRecord[],
  pane: Pick<EditorPane, "noteType" | "readOnly">,
): readonly EditorExtensionRecord[] {
  // Without noteTypes a record fits every type, while an empty list fits none. A note without a
  // type counts as "note".
  const fits = ({ appliesTo: { modes, noteTypes } }: EditorExtensionRecord) =>
    modes.includes(modeOf(pane)) && (!noteTypes || noteTypes.includes(pane.noteType || "note"));
  // filter() makes a new array, so the sort leaves the registry's list alone. The tier outweighs
  // the order: low with order 9 comes before normal with order 1, as 0 - 1 is already negative.
  return records
    .filter(fits)
    .sort(
      (a, b) =>
        TIERS[a.priority.tier] - TIERS[b.priority.tier] ||
        a.priority.order - b.priority.order ||
        collator.compare(a.globalId, b.globalId),
    );
}

function modeOf({ readOnly }: Pick<EditorPane, "readOnly">): "read" | "edit" {
  return readOnly ? "read" : "edit";
}

function defaultsOf({ properties }: BlockConfigSchema): BlockConfig {
  // Only a missing default is left out; false, 0 or an empty text is kept.
  const defaults = Object.entries(properties).flatMap(([name, field]) =>
    field.default === undefined ? [] : [[name, field.default]],
  );
  return Object.freeze(Object.fromEntries(defaults));
}

export function describeExtensionFailure(error: unknown, phase: string): PluginHostError {
  // CodeMirror throws a plain error here, so its wording is the only thing by which a second copy
  // can be told from other failures.
  const isForeign = /multiple instances|unrecognized extension value/i.test(messageOf(error));
  const cause = { cause: error };
  if (isForeign) {
    const message = "This editor extension used a duplicate CodeMirror runtime and was disabled in this pane.";
    return new PluginHostError("editor-extension.duplicate-runtime", message, cause);
  }
  const message = "This editor extension failed and was disabled in this pane.";
  return new PluginHostError(`editor-extension.${phase}-failed`, message, cause);
}
