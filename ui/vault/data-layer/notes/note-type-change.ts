/*
 * Commits a planned change of a note's type, or fills in properties its type asks for, and reports
 * the outcome as a value. Plan and options are validated and turned into a map of edits before the
 * note is touched. The audited mutation then calls a guard with the note's current header, which
 * compares type, definitions and revision with the evidence in the plan. What the guard finds is
 * kept in two variables that the code after the mutation reads to choose its answer. If the
 * mutation throws, a journal left behind decides between recovery and plain rejection.
 */
import { messageOf } from "../../../../shared/error-message";
import { isMissingEntryError } from "../../../../shared/fs/errors";
import { isPlainObject, jsonEqual } from "../../../../shared/json/values";
import { ownValue, recordFrom } from "../../../note/properties/plain-data";
import { NOTE_TYPE_REGISTRY_PATH } from "../../../note/registry-files";
import type { FrontmatterValue, NoteFrontmatter } from "../../../note/text/records";
import { isBuiltinNoteType } from "../../../note/types/builtins";
import type { NoteTypeFileSnapshot } from "../../../note/types/note-type";
import {
  absentNoteTypeSnapshot,
  parseNoteTypeRegistryDocument,
  unreadableNoteTypeSnapshot,
} from "../../../note/types/registry-file";
import { checkNoteTypeTransition } from "../../../note/types/transitions";
import {
  frontmatterMatchesTypeChangeEvidence,
  hasValidTypeChain,
  type NoteTypeChangePlan,
  type TypeChangeOptions,
  typePropertyKeys,
  validateTypeChangeOptions,
  validateTypeChangePlan,
} from "../../../note/types/type-change-plan";
import { acceptsTypeChange, declaredNoteType } from "../../../note/types/type-names";
import { PropertyAuditError } from "../../../records/audit/audit-error";
import type { AuditRecoveryJournal } from "../../../records/audit/journal";
import { habitFieldsForNote } from "../../../records/routines/new-habit";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import type { AuditedProperty, TypeChangeResult } from "../operations/audit";
import { WorkspacePolicyError } from "../workspace/workspace-context";

/**
 * The guard can only answer yes or no, so it puts the reason for a no into a value of this type.
 */
type Refusal = Exclude<TypeChangeResult, { readonly status: "committed" }>;
/**
 * A key with undefined is to be removed, while a key not in the map is left alone. Setting a key
 * again replaces the earlier edit.
 */
type Edits = Map<string, FrontmatterValue | undefined>;

/**
 * The one way to change a note's type. The plan was made from an older state of note and types, so everything is
 * checked once more in the note's turn. Every outcome is an answer.
 */
export async function commitNoteTypeChange(
  data: DataLayerInternals,
  readJournal: (noteId: string) => Promise<AuditRecoveryJournal | null>,
  noteId: string,
  givenPlan: unknown,
  givenOptions: unknown,
): Promise<TypeChangeResult> {
  let plan: NoteTypeChangePlan;
  let options: TypeChangeOptions;
  let edits: Edits;
  // Whatever is thrown in here concerns the input alone, and nothing has been written yet, so it
  // all becomes "invalid-plan".
  try {
    plan = validateTypeChangePlan(givenPlan);
    options = validateTypeChangeOptions(givenOptions);
    edits = editsOf(plan, options, data.now());
  } catch (error) {
    return rejected("invalid-plan", messageOf(error));
  }
  const { noteRevision } = plan.evidence;
  const hashOf = options.noteRevision as (meta: NoteMeta, frontmatter: NoteFrontmatter) => string;
  // Hashing goes through asPlanned, so an id given to the file since the plan does not look like
  // an edit.
  const revisionOf = (meta: NoteMeta, frontmatter: NoteFrontmatter) => hashOf(meta, asPlanned(frontmatter, plan));
  // Both are set by the guard and read afterwards, so they have to live outside it.
  let refusal: Refusal | null = null;
  let isApplied = false;
  try {
    const result = await data._mutateAuditedProperties(
      noteId,
      Object.fromEntries(edits),
      {
        expectedPropertiesRevision: noteRevision,
        propertiesRevision: revisionOf,
        auditedProperties: (options.auditedProperties ?? {}) as Readonly<Record<string, AuditedProperty>>,
        changeOrigin: options.changeOrigin ?? "note-type-change",
      },
      undefined,
      undefined,
      {
        allowTypeMutation: true,
        // Without another type, the note's file alone tells what became of the change.
        recoverAllChanges: options.mode !== "additions-only",
        allowPrivate: true,
        async guard(meta, header) {
          const frontmatter = asPlanned(header, plan);
          // This comes first because the two note checks depend on it. On a repeated book-to-film
          // change the type is film and the hash is new; both are accepted only because the edits
          // are all there. The definitions are checked even then.
          isApplied = isAlreadyApplied(frontmatter, plan, edits);
          refusal =
            checkType(frontmatter, plan, isApplied) ??
            checkDefinitions(await readNoteTypes(data), plan, options) ??
            (isApplied ? null : checkNote(revisionOf(meta, frontmatter), frontmatter, plan));
          return refusal === null;
        },
        // A function rather than a value, since the guard finds the answer only after these
        // options were built.
        acceptAlreadyApplied: () => isApplied,
      },
    );
    // If the mutation is stale without a reason from the guard, the expected revision did not fit,
    // hence the fallback.
    if (result.status === "stale") return refusal ?? conflict("note-revision");
    return {
      status: "committed",
      changed: result.status === "updated",
      propertiesRevision: result.propertiesRevision,
      changedProperties: result.changedProperties,
    };
  } catch (error) {
    // A journal means the change had begun and may be half written, so the caller must not take it
    // for a refusal. Without one the error is reported as a rejection.
    const journal = await readJournal(noteId);
    if (journal) return { status: "recovery-required", stage: journal.stage, message: messageOf(error) };
    return rejected(isRefusedAuthority(error) ? "authority" : "preparation-failed", messageOf(error));
  }
}

/** What the change does to the properties; undefined takes one away. Throws for a plan that contradicts itself. */
function editsOf(plan: NoteTypeChangePlan, options: TypeChangeOptions, now: number): Edits {
  const { oldType, newType, additions, emptyRemovals, valuedRemovals, evidence } = plan;
  const { removalPolicy, mode = "change-type", initialValues = {}, auditedProperties = {} } = options;
  const removals = [...emptyRemovals, ...valuedRemovals];
  const { frontmatter } = evidence;
  if (mode === "additions-only" && (oldType !== newType || removalPolicy !== "keep" || removals.length > 0)) {
    throw new TypeError("An additions-only mutation cannot change type or remove properties.");
  }
  // Even an empty value counts as present here: a note with pages: "" cannot have pages as an
  // addition.
  for (const { key } of additions) {
    if (Object.hasOwn(frontmatter, key)) {
      throw new TypeError(`The planned addition “${key}” is already present in the captured note.`);
    }
  }
  // This compares the plan with its own evidence. Whether the stored note still agrees is checked
  // later, in the guard.
  for (const { key, value } of removals) {
    if (!Object.hasOwn(frontmatter, key) || !jsonEqual(frontmatter[key], value)) {
      throw new TypeError(`The planned removal “${key}” does not match the captured note.`);
    }
  }
  if (Object.hasOwn(auditedProperties, "type")) {
    throw new TypeError("Declared type identity is not a property-audit event.");
  }
  const edits: Edits = new Map();
  if (mode === "change-type") edits.set("type", newType);
  // The order of the steps below decides which edit wins. Additions come first, then the fields of
  // the new type, over which initial values take precedence, and removals last.
  for (const { key, value } of additions) edits.set(key, value as FrontmatterValue);
  const ownFields = mode === "change-type" && oldType !== newType ? fieldsOfNewType(newType, frontmatter, now) : {};
  // What a task calls its status says nothing of a habit, and the other way round.
  const isOtherStatus = [oldType, newType].sort().join() === "habit,task";
  for (const [key, value] of Object.entries({ ...ownFields, ...initialValues })) {
    if (key === "status" && isOtherStatus) edits.set(key, value);
    else if ([undefined, null, ""].includes(ownValue(frontmatter, key) as null)) edits.set(key, value);
  }
  // For a book with author "Ada" and an empty pages, "keep" removes nothing, "remove-empty" takes
  // pages and "remove-all" takes both.
  const removed = { keep: [], "remove-empty": emptyRemovals, "remove-all": removals }[removalPolicy];
  for (const { key } of removed) edits.set(key, undefined);
  return edits;
}

/** What a task or a habit needs to be one. Values that the note has already stay. */
function fieldsOfNewType(type: string, frontmatter: object, now: number): NoteFrontmatter {
  if (type === "task") return { status: "todo" };
  return type === "habit" ? (habitFieldsForNote(frontmatter, now) as unknown as NoteFrontmatter) : {};
}

/** What every note has. */
const IDENTITY = ["id", "title", "created", "updated"];

/** A header without what its file has got with its id, if it had none when the change was planned. */
function asPlanned(frontmatter: NoteFrontmatter, { evidence }: NoteTypeChangePlan): NoteFrontmatter {
  // If the plan knew {type, author, pages} and the file now has id and title too, those two are
  // dropped and the hash stays the same. If the plan knew an id, nothing is dropped, so a new
  // title counts as an edit.
  const isKnown = (key: string) => Object.hasOwn(evidence.frontmatter, key);
  if (isKnown("id")) return frontmatter;
  return recordFrom(Object.entries(frontmatter).filter(([key]) => isKnown(key) || !IDENTITY.includes(key)));
}

/** A note without a time of change has got one with the change. */
function isAlreadyApplied(frontmatter: NoteFrontmatter, plan: NoteTypeChangePlan, edits: Edits): boolean {
  const { updated: _, ...others } = frontmatter;
  // Without this, a repeated commit would stumble over the time that the first one wrote, and
  // would not be recognised as applied.
  const current = Object.hasOwn(plan.evidence.frontmatter, "updated") ? frontmatter : others;
  return frontmatterMatchesTypeChangeEvidence(current, plan, edits);
}

/**
 * The new type alone is not enough: a note that got it in another way, without the planned edits,
 * is a conflict.
 */
function checkType(frontmatter: NoteFrontmatter, plan: NoteTypeChangePlan, isApplied: boolean): Refusal | null {
  const type = declaredNoteType(frontmatter);
  return type === plan.oldType || (isApplied && type === plan.newType) ? null : conflict("note-snapshot");
}

/**
 * Goes from the evidence to the rules: a plan made from other definitions is a conflict and worth
 * planning again, while one that the current definitions forbid is rejected.
 */
function checkDefinitions(
  { sourceRevision, definitions, state }: NoteTypeFileSnapshot,
  plan: NoteTypeChangePlan,
  options: TypeChangeOptions,
): Refusal | null {
  const { oldType, newType, additions, emptyRemovals, valuedRemovals, evidence } = plan;
  if (sourceRevision !== evidence.sourceRevision) return conflict("definition-revision");
  // Asked for inside the guard, so the numbers are current at the time of the change. The source
  // revision covers the types file alone; the generations also tell of changed property
  // definitions.
  const generations = options.currentDefinitionGenerations();
  if (!isPlainObject(generations)) {
    return rejected("invalid-plan", "The current definition-generation evidence is invalid.");
  }
  const { noteTypes, propertyDefinitions } = evidence.definitionGenerations;
  if (
    !jsonEqual(generations["noteTypes"], noteTypes) ||
    !jsonEqual(generations["propertyDefinitions"], propertyDefinitions)
  ) {
    return conflict("definition-revision");
  }

  const transition = checkNoteTypeTransition(oldType, newType, { customTypes: Object.keys(definitions) });
  if (!transition.allowed) {
    return rejected("forbidden-transition", transition.message ?? "This note-type transition is not permitted.");
  }
  const isBuiltIn = isBuiltinNoteType(newType);
  // A built-in type may stay as it is, which additions-only needs, or must be open to changes. A
  // custom type depends on the file, so it needs a readable one and a valid chain.
  const isOpen = isBuiltIn
    ? newType === oldType || acceptsTypeChange(newType)
    : state !== "unreadable" && hasValidTypeChain(definitions, newType);
  if (!isOpen) {
    const message = `The declared type transition to “${newType}” is not currently permitted.`;
    return rejected("forbidden-transition", message);
  }
  // This concerns planned additions only. The schedule of a new habit comes from editsOf and is
  // not listed there.
  if (isBuiltIn && additions.length > 0) {
    const message = "Built-in destinations cannot receive optional fields through type application.";
    return rejected("invalid-plan", message);
  }
  // A type without known keys gets an empty set, so additions for it or removals from it do not
  // fit. Book to film may add director and remove author; if film had author too, removing it
  // would be refused.
  const oldKeys = typePropertyKeys(definitions, oldType) ?? new Set();
  const newKeys = typePropertyKeys(definitions, newType) ?? new Set();
  const fits =
    additions.every(({ key }) => newKeys.has(key)) &&
    [...emptyRemovals, ...valuedRemovals].every(({ key }) => oldKeys.has(key) && !newKeys.has(key));
  if (fits) return null;
  return rejected("invalid-plan", "The type-change fields do not match the current declared type chains.");
}

/**
 * The hash comes from a function the caller gave, so the header is also compared with the
 * evidence, with no edits expected. For an applied change this is skipped, since its hash must
 * differ.
 */
function checkNote(revision: string, frontmatter: NoteFrontmatter, plan: NoteTypeChangePlan): Refusal | null {
  if (revision !== plan.evidence.noteRevision) return conflict("note-revision");
  return frontmatterMatchesTypeChangeEvidence(frontmatter, plan, {}) ? null : conflict("note-snapshot");
}

/** Where many notes change at once, one look at the definitions does for all that ask before it is over. */
function readNoteTypes(data: DataLayerInternals): Promise<NoteTypeFileSnapshot> {
  const underWay = readings.get(data);
  if (underWay) return underWay;
  // The entry goes as soon as the reading ends, also when it fails. If it stayed, later changes
  // would be checked against old definitions.
  const reading = readNoteTypeFile(data).finally(() => readings.delete(data));
  readings.set(data, reading);
  return reading;
}
/**
 * Keyed by data layer, so two vaults never share a reading, and weak, so an entry does not keep a
 * closed one in memory.
 */
const readings = new WeakMap<DataLayerInternals, Promise<NoteTypeFileSnapshot>>();

async function readNoteTypeFile({ backgroundFs: fs }: DataLayerInternals): Promise<NoteTypeFileSnapshot> {
  try {
    return parseNoteTypeRegistryDocument(await fs.read(NOTE_TYPE_REGISTRY_PATH)).snapshot;
  } catch (error) {
    // A missing file is a normal state, other failures mean that custom types cannot be judged.
    // Neither throws, so the guard can answer with a refusal.
    return isMissingEntryError(error) ? absentNoteTypeSnapshot() : unreadableNoteTypeSnapshot();
  }
}

function isRefusedAuthority(error: unknown): boolean {
  // Anything can be thrown, even null, so the code is read with care: without one it is an empty
  // string, which matches no prefix.
  const code = String((error as { readonly code?: unknown } | null)?.code ?? "");
  return (
    error instanceof WorkspacePolicyError ||
    code.startsWith("note-type-defs-") ||
    (error instanceof PropertyAuditError && code === "property-audit-personal-only")
  );
}

/**
 * Extract ties the reason to those that this status allows, so a reason meant for a rejection does
 * not compile here.
 */
function conflict(reason: Extract<Refusal, { readonly status: "conflict" }>["reason"]): Refusal {
  return { status: "conflict", reason };
}

function rejected(reason: Extract<Refusal, { readonly status: "rejected" }>["reason"], message: string): Refusal {
  return { status: "rejected", reason, message };
}
