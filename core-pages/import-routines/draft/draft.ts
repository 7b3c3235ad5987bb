/*
 * Holds an import routine while it is edited and converts it in both directions: routineToDraft
 * opens a saved one, draftToRoutineInput makes the input for saving. Between them
 * validateRoutineDraft names what is still lacking. The scope changes shape on the way: a draft
 * keeps the choice of folder, search or entire vault, a routine only a query and its provenance.
 * Validation and saving both take that query from draftScopeQuery, and scopeOf reads the choice
 * back from what it wrote. The functions leave the draft they get unchanged.
 */
import { foldedName, isTitleIdentity } from "../../../ui/import/routines/names";
import type {
  AuditSelection,
  ImportMapping,
  ImportProvenance,
  ImportRoutine,
} from "../../../ui/import/routines/routine";
import type { CellConversion } from "../../../ui/import/tables/convert-cell";
import type { IdentityType, TabularValue } from "../../../ui/import/tables/values";
import { queryForFolder } from "../../../ui/search/language/folder-query";
import type { ImportRoutineInput } from "../../../ui/vault/data-layer/operations/imports";

/** A routine while somebody works on it: it may lack anything. */
export interface RoutineDraft {
  name: string;
  source: DraftSource;
  /** The columns of the file, as far as they are known. */
  headers: readonly string[];
  scope: DraftScope;
  identity: { sourceField: string; property: string; type: IdentityType };
  mappings: DraftMapping[];
  /** What the values of the last sample look like, by column. */
  suggestedConversions: Readonly<Record<string, CellConversion>>;
  create: DraftCreation;
  automation: { watchSource: boolean; autoApply: boolean };
  /** New notes are to be named by the column "title", once the columns are known. */
  titleSeedPending?: boolean;
}

export interface DraftSource {
  kind: "csv" | "xlsx";
  assetPath: string | null;
  filePerRun: boolean;
  encoding: "auto" | "utf-8" | "utf-16le" | "utf-16be";
  delimiter: string;
  headerRow: number;
  sheet: string;
}

export interface DraftScope {
  kind: "folder" | "search" | "entire";
  folder: string;
  query: string;
  /**
   * Counts for the kind "entire" alone: until it is true the query stays empty, which validation
   * reports.
   */
  entireConfirmed: boolean;
  provenance: ImportProvenance | null;
}

export interface DraftMapping extends Mutable<Omit<ImportMapping, "audit">> {
  audit: AuditSelection | null;
  /** The property isn't there yet. */
  createProperty: boolean;
  /** Only these are saved. */
  confirmed: boolean;
}

interface DraftCreation {
  enabled: boolean;
  folder: string;
  titleTemplate: string;
  templateId: string | null;
  bodyTemplate: string;
  defaults: Readonly<Record<string, TabularValue>>;
  /** What of the template's header isn't taken over. */
  omittedTemplateProperties: readonly string[];
}

type Mutable<T> = { -readonly [K in keyof T]: T[K] };

/** All notes of the vault. */
const ENTIRE_VAULT = "type:note";
/**
 * Written by draftScopeQuery and looked for by scopeOf. With another text here, routines saved
 * with this one would open as searches.
 */
const FOLDER_LABEL = "Folder: ";

/**
 * These also fill the settings that a saved routine lacks: a CSV source is saved without a sheet,
 * a workbook without encoding and delimiter.
 */
const NEW_SOURCE: DraftSource = {
  kind: "csv",
  assetPath: null,
  filePerRun: true,
  encoding: "utf-8",
  delimiter: ",",
  headerRow: 1,
  sheet: "Sheet1",
};

export function createRoutineDraft(headers: readonly string[] = []): RoutineDraft {
  // Without headers the column is taken to be "id" and the title template is {{id}}; the headers
  // Nr and Name give Nr and {{Nr}}.
  const [sourceField = "id"] = headers;
  return {
    name: "",
    source: { ...NEW_SOURCE },
    headers,
    scope: { kind: "folder", folder: "", query: "", entireConfirmed: false, provenance: null },
    identity: { sourceField, property: "", type: "string" },
    mappings: [],
    suggestedConversions: {},
    create: {
      enabled: false,
      folder: "",
      titleTemplate: `{{${sourceField}}}`,
      templateId: null,
      bodyTemplate: "",
      defaults: {},
      omittedTemplateProperties: [],
    },
    automation: { watchSource: false, autoApply: false },
  };
}

/**
 * Mappings come back confirmed, since no others are saved. Objects are copied one level deep:
 * setting a field of the draft's identity leaves the routine alone, but deeper objects such as the
 * defaults are shared and have to be replaced, not changed.
 */
export function routineToDraft(routine: ImportRoutine, headers: readonly string[] = []): RoutineDraft {
  const { name, source, identity, mappings, create, automation } = routine;
  // Without a sample the columns are gathered from the mappings. The identity column needn't have
  // a mapping, so it is put in front if it is absent: mappings of B and C with the identity A give
  // A, B, C.
  const known = headers.length > 0 ? headers : mappings.map(({ sourceField }) => sourceField);
  return {
    name,
    source: { ...NEW_SOURCE, ...source },
    headers: known.includes(identity.sourceField) ? known : [identity.sourceField, ...known],
    scope: scopeOf(routine),
    identity: { ...identity },
    mappings: mappings.map((mapping) => ({ ...mapping, createProperty: false, confirmed: true })),
    suggestedConversions: {},
    create: { ...create, bodyTemplate: create.bodyTemplate ?? "", omittedTemplateProperties: [] },
    automation: { ...automation },
  };
}

function scopeOf({ query: { query }, provenance }: ImportRoutine): DraftScope {
  const scope: DraftScope = { kind: "search", folder: "", query, entireConfirmed: false, provenance };
  // The missing provenance marks the confirmed choice of the entire vault. The same query typed as
  // a search is saved with the label "Manual search" and so opens as a search again.
  if (query === ENTIRE_VAULT && !provenance) return { ...scope, kind: "entire", query: "", entireConfirmed: true };
  // The folder comes from the label, as the query isn't parsed: "Folder: Books/Old" gives
  // Books/Old. A saved view whose name begins the same way isn't "manual" and stays a search.
  if (provenance?.sourceKind === "manual" && provenance.label.startsWith(FOLDER_LABEL)) {
    return { ...scope, kind: "folder", query: "", folder: provenance.label.slice(FOLDER_LABEL.length) };
  }
  return scope;
}

/** The notes that a draft is about, in the search language; empty where that isn't decided. */
export function draftScopeQuery({ scope }: Pick<RoutineDraft, "scope">): {
  readonly query: string;
  readonly provenance: ImportProvenance | null;
} {
  switch (scope.kind) {
    case "folder": {
      // Outer slashes don't count, so "/Books/Old/" becomes Books/Old. A lone "/" becomes empty
      // and is taken as no folder chosen, not as the whole vault.
      const folder = scope.folder.trim().replace(/^\/+|\/+$/g, "");
      if (folder === "") return { query: "", provenance: null };
      return { query: queryForFolder(folder), provenance: { label: FOLDER_LABEL + folder, sourceKind: "manual" } };
    }
    case "search": {
      const query = scope.query.trim().normalize("NFC");
      if (query === "") return { query, provenance: null };
      return { query, provenance: scope.provenance ?? { label: "Manual search", sourceKind: "manual" } };
    }
    case "entire":
      return { query: scope.entireConfirmed ? ENTIRE_VAULT : "", provenance: null };
  }
}

export type DraftErrors = Readonly<Partial<Record<DraftErrorKey, string>>>;
export type DraftErrorKey =
  | "name"
  | "headers"
  | "identitySource"
  | "identityProperty"
  | "scope"
  | "asset"
  | "sheet"
  | "createFolder"
  | "titleTemplate"
  | "templateFile"
  | "save"
  | "stale";

/** What a draft lacks to be a routine. */
export function validateRoutineDraft(draft: RoutineDraft, writable: ReadonlySet<string> | null): DraftErrors {
  const { source, identity, create, scope } = draft;
  const isBlank = (text: string) => text.trim() === "";
  // Null means that the writable properties aren't known, and then nothing is held against the
  // choice. An empty property passes too, because it has a message of its own under the same key.
  const isKnown = identity.property === "" || isTitleIdentity(identity) || writable?.has(identity.property) !== false;
  const problems: readonly (readonly [DraftErrorKey, boolean, string])[] = [
    ["name", isBlank(draft.name), "Give this routine a name."],
    ["headers", draft.headers.length === 0, "Enter or detect at least one source header."],
    ["identitySource", identity.sourceField === "", "Choose the Unique ID column."],
    ["identityProperty", identity.property === "", "Choose the Matching note property."],
    [
      "identityProperty",
      create.enabled && !isKnown,
      "Choose or create a writable matching property before creating new notes.",
    ],
    [
      "scope",
      draftScopeQuery(draft).query === "",
      scope.kind === "entire" ? "Confirm Entire vault before continuing." : "Choose a folder or enter a search.",
    ],
    ["asset", !source.filePerRun && !source.assetPath, "Choose an indexed vault file, or select a file each run."],
    ["sheet", source.kind === "xlsx" && isBlank(source.sheet), "Choose an Excel worksheet."],
    ["createFolder", create.enabled && isBlank(create.folder), "Choose a destination folder for new notes."],
    ["titleTemplate", create.enabled && isBlank(titleTemplateOf(draft)), "Give new notes a title template."],
  ];
  // Of two problems with one key the later message would win. The two for identityProperty can't
  // meet, since one needs an empty property and the other a chosen one. An empty result means that
  // nothing is lacking.
  return Object.fromEntries(problems.filter(([, isProblem]) => isProblem).map(([key, , message]) => [key, message]));
}

/** Notes that are found by their titles have them from the column that says which note is meant. */
function titleTemplateOf({ identity, create }: RoutineDraft): string {
  return isTitleIdentity(identity) ? `{{${identity.sourceField}}}` : create.titleTemplate.trim();
}

export function draftToRoutineInput(draft: RoutineDraft): ImportRoutineInput {
  const { source, identity, create, automation } = draft;
  const { kind, filePerRun, encoding, delimiter } = source;
  const file = {
    assetPath: filePerRun ? null : source.assetPath || null,
    filePerRun,
    headerRow: Number(source.headerRow) || 1,
  };
  const { query, provenance } = draftScopeQuery(draft);
  // Only a fixed file can be watched, and only a watched one is applied automatically. With a file
  // per run, both are saved as false even if the draft has them on.
  const watchSource = automation.watchSource && !filePerRun;
  return {
    name: draft.name.trim(),
    source: kind === "csv" ? { kind, ...file, encoding, delimiter } : { kind, ...file, sheet: source.sheet.trim() },
    query: { query },
    provenance,
    identity: { ...identity },
    mappings: draft.mappings
      .filter(({ confirmed }) => confirmed)
      .map(({ confirmed: _, createProperty: _create, ...mapping }) => mapping),
    create: {
      enabled: create.enabled,
      folder: create.folder.trim(),
      titleTemplate: titleTemplateOf(draft),
      templateId: create.templateId || null,
      bodyTemplate: create.bodyTemplate || null,
      defaults: create.defaults,
    },
    automation: { watchSource, autoApply: watchSource && automation.autoApply },
  };
}

/** How many changes a property's history keeps from now on. */
export interface RetentionChange {
  readonly property: string;
  readonly policyId: string;
  readonly keepLatest: number;
  /** Null where nothing was kept by this rule before. */
  readonly previousKeepLatest: number | null;
}

/** What saving a draft changes of the histories that are there already. A new routine has none. */
export function auditRetentionChanges(
  saved: Pick<ImportRoutine, "mappings"> | null,
  draft: Pick<RoutineDraft, "mappings">,
): readonly RetentionChange[] {
  if (!saved) return [];
  // Limits are looked up by policy and not by property, so a history whose mapping now fills
  // another property is still compared with its own former limit.
  const before = new Map(saved.mappings.flatMap(({ audit }) => (audit ? [[audit.policyId, audit.keepLatest]] : [])));
  return draft.mappings.flatMap(({ confirmed, audit, property }) => {
    const previousKeepLatest = audit ? (before.get(audit.policyId) ?? null) : null;
    // A limit going from 20 to 5 is reported with 20 as the previous one, an unchanged 20 isn't,
    // and a new policy is reported with null. Mappings without an audit or not confirmed are
    // passed over.
    if (!confirmed || !audit || audit.keepLatest === previousKeepLatest) return [];
    return [{ property, ...audit, previousKeepLatest }];
  });
}

/** Whether two names of columns or properties are one. */
export const isSameName = (a: string, b: string) => foldedName(a) === foldedName(b);
