/*
 * Carries out the operations of an import preview one by one and reports most outcomes as results
 * with a code instead of throwing. An update writes its edits against the revision the preview
 * saw, while a create first rules out other holders of the identity, then writes the history and
 * last the note. Both derive the ids of their audit events from the plan, which is how a later try
 * recognises what an earlier one has finished. What is looked up once in a run hangs on the
 * context object, so a run has to pass the same object to each call.
 */
import { WriteQueues } from "../../../../shared/write-queues";
import type { ImportApplyMutationContext, ImportApplyMutationResult } from "../../../import/apply/contracts";
import { assertImportCreatePlan } from "../../../import/apply/create-plan";
import { importOperationResult } from "../../../import/apply/results";
import type {
  ImportCreateOperation,
  ImportPreviewChange,
  ImportPreviewOperation,
  ImportUpdateOperation,
} from "../../../import/preview/contracts";
import { derivedId, importCreateNoteId } from "../../../import/preview/ids";
import { foldedName } from "../../../import/routines/names";
import { sameTabularValue, type TabularValue } from "../../../import/tables/values";
import { ownValue } from "../../../note/properties/plain-data";
import type { FrontmatterValue, NoteFrontmatter } from "../../../note/text/records";
import { auditLabel } from "../../../records/audit/checks";
import type { PropertyAuditEvent, PropertyTimeline } from "../../../records/audit/types";
import { normalizePropertyAuditValue } from "../../../records/audit/value";
import { PLUGIN_LIMITS } from "../../../records/plugin-api/limits";
import type { IndexChangeBatch } from "../../index/changes";
import { pathOfFileKey } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import { propertiesRevisionOf, recordOfHeader } from "../notes/revisions";
import type { AuditedProperty } from "../operations/audit";
import { IMPORT_CHANGE_ORIGIN, PRIVATE_VALUES_CODE, type PrivateImportParts } from "../operations/imports";
import type { NoteRecord } from "../operations/notes";
import { foldersWithOthers, isNoteForOthers } from "../workspace/audience";
import { findOpened, type LockedHolders, mayBeClosed, readLockedHolders } from "./locked-holders";
import { findPrivateImportParts } from "./private-parts";
import type { PropertyHolders } from "./property-holders";

/** The same as for values that plug-ins send. */
const VALUE_BOUNDS = { maxBytes: PLUGIN_LIMITS.serializedMessageBytes, maxDepth: PLUGIN_LIMITS.viewStateDepth };

/** Changes and makes the notes of an import. Whatever a try that ended halfway has done is found, and not done again. */
export class NoteImports {
  /** Two rows of two imports may be about one thing. */
  private readonly identities = new WriteQueues();
  /** Looked for once in each run. */
  private readonly locked = new WeakMap<ImportApplyMutationContext, Promise<LockedHolders>>();
  /** What of an import is its owner's alone, by run. */
  private readonly privateParts = new WeakMap<ImportApplyMutationContext, Promise<PrivateImportParts>>();

  constructor(
    private readonly data: DataLayerInternals,
    private readonly holders: PropertyHolders,
  ) {}

  apply(
    operation: ImportPreviewOperation,
    context: ImportApplyMutationContext,
    batch: IndexChangeBatch,
  ): Promise<ImportApplyMutationResult> {
    // Creates with the same identity wait for one another, so the second looks for holders after
    // the first has ended. Updates need no such queue, as the expected revision guards them.
    return operation.kind === "update"
      ? this.update(operation, context, batch)
      : this.identities.run(`${foldedName(operation.identityProperty)} ${operation.identityKey}`, () =>
          this.create(operation, context, batch),
        );
  }

  /** Whether what an earlier try has done is still there. */
  async verify(
    operation: ImportPreviewOperation,
    context: ImportApplyMutationContext,
  ): Promise<ImportApplyMutationResult> {
    // The id of a created note follows from its operation id, so it can be found again without
    // having been stored anywhere.
    const id = operation.kind === "update" ? operation.note.id : importCreateNoteId(operation.operationId);
    const note = await this.data.get(id);
    if (!note) return importOperationResult(operation, "missing", { code: "checkpointed-note-missing" });
    const label = note.title ?? null;
    return (await this.isDone(operation, context, note))
      ? importOperationResult(operation, "unchanged", { code: "checkpoint-verified", label })
      : importOperationResult(operation, "stale", { code: "checkpointed-state-changed", label });
  }

  private async update(
    operation: ImportUpdateOperation,
    context: ImportApplyMutationContext,
    batch: IndexChangeBatch,
  ): Promise<ImportApplyMutationResult> {
    const { data } = this;
    const { changes, note: planned } = operation;
    const { title: label, propertiesRevision } = planned;
    const missing = () => importOperationResult(operation, "missing", { retryable: true, code: "note-missing", label });
    // Decides what a revision other than the planned one means. An earlier try changes the
    // revision as well, so a note that holds the desired values and their events counts as
    // applied, and any other is stale. Retention runs again because that try may have stopped
    // between its write and this step.
    const settled = async (note: NoteRecord) => {
      if (!(await this.isDone(operation, context, note))) {
        return importOperationResult(operation, "stale", { retryable: true, code: "properties-revision-stale", label });
      }
      await this.applyRetention(note.id, changes);
      return importOperationResult(operation, "unchanged", { code: "already-applied", label });
    };

    const file = data.getFile(planned.id);
    if (!file) return missing();
    // Asked before an id or a value is written, so a denied operation leaves the file as it was.
    if (await this.wouldTellOthers(file, context)) {
      return importOperationResult(operation, "denied", { code: PRIVATE_VALUES_CODE, label });
    }
    let expected = propertiesRevision;
    let noteId = file.id;
    // A file without an id of its own is known by its path. Its current content is compared with
    // the preview first, and only then does it get an id.
    if (pathOfFileKey(noteId) !== null) {
      // A file that nothing is going to change in gets no id either.
      const note = await data.get(noteId);
      if (!note) return missing();
      if (fileRevision(file, note.frontmatter) !== expected) return settled(note);
      noteId = await data.ensureId(noteId);
      // The preview's revision was taken before the id was written, so the write below is measured
      // against the file as it stands now.
      expected = propertiesRevisionOf(data.getFile(noteId) ?? file);
    }
    // A property that isn't to be present is passed as `undefined`, which keeps it apart from one
    // that is to hold null.
    const edits = Object.fromEntries(
      changes.map(({ property, desired, desiredPresent }) => [
        property,
        desiredPresent ? (desired as FrontmatterValue) : undefined,
      ]),
    );
    const { runId } = context;
    // The events go along with the edits in one call. `fileRevision` lets the comparison use what
    // the file holds, even where the index lags behind.
    const result = await data._mutateAuditedProperties(
      noteId,
      edits,
      {
        expectedPropertiesRevision: expected,
        propertiesRevision: fileRevision,
        auditedProperties: Object.fromEntries(auditedChanges(operation, context)),
        changeOrigin: IMPORT_CHANGE_ORIGIN,
        changeRunId: runId,
      },
      batch,
    );
    // The note has changed since it was looked up, so it is read again: by now it may be gone,
    // already as planned, or different.
    if (result.status === "stale") {
      const note = await data.get(noteId);
      return note ? settled(note) : missing();
    }
    await this.applyRetention(noteId, changes);
    const { changedProperties } = result;
    return result.status === "updated"
      ? importOperationResult(operation, "updated", { label, changedProperties })
      : importOperationResult(operation, "unchanged", { code: "already-applied", label });
  }

  private async create(
    operation: ImportCreateOperation,
    context: ImportApplyMutationContext,
    batch: IndexChangeBatch,
  ): Promise<ImportApplyMutationResult> {
    const { data } = this;
    // Its return value isn't used, so a bad plan can only stop here by throwing, before anything
    // is looked up or written.
    assertImportCreatePlan(operation, context.routine, VALUE_BOUNDS);
    const noteId = importCreateNoteId(operation.operationId);
    const { identity, identityProperty, destination, properties, changes } = operation;
    const conflict = (code: string, label: string | null) =>
      importOperationResult(operation, "identity-conflict", { code, label });
    // Two are enough to tell the cases apart. Only this operation's own note: an earlier try made
    // it, and the work goes on. Only another note: the identity already exists. Two notes, even if
    // one is its own: the identity is a duplicate.
    const holders = this.holders.find(identityProperty, identity, 2);
    const other = holders.find(({ id }) => id !== noteId);
    if (holders.length > 1) return conflict("identity-duplicate", destination.title);
    if (other) return conflict("identity-already-exists", other.title);
    const label = destination.title;
    const made = data.index.getNoteMeta(noteId);
    if (made?.locked) return conflict("locked-note", made.title);
    // An earlier try got as far as the note. It is accepted only if it still matches the plan, and
    // events missing from its history are added; one edited since is a conflict and stays
    // untouched.
    if (made) {
      const own = await data.get(noteId);
      if (!own || !isAsPlanned(operation, own)) return conflict("created-note-diverged", own?.title ?? label);
      await this.recordCreation(operation, context, noteId, new Date(data.now()).toISOString());
      return importOperationResult(operation, "unchanged", { code: "already-created", label });
    }
    // Reading locked notes means opening each candidate, so it comes after the checks that the
    // index can answer.
    const locked = await this.lockedHolders(context, identityProperty);
    const sealed = findOpened(locked, identity);
    if (sealed) return conflict("locked-note", sealed.title);
    // A closed note can't be compared, so a mere suspicion stops the create. The result is
    // retryable, because the note may be open in a later run.
    if (mayBeClosed(locked, operation)) {
      return importOperationResult(operation, "identity-conflict", { retryable: true, code: "closed-note", label });
    }
    const created = new Date(data.now()).toISOString();
    const { table, template } = await this.findPrivateParts(context);
    // Before the note: one whose history can't be kept isn't made, and none is left without it by a crash.
    await this.recordCreation(operation, context, noteId, created);
    // Order matters in this object: id, title and times come last, so no planned property can
    // replace them.
    await data.create(
      "note",
      {
        [identityProperty]: identity,
        ...((table || template) && { private: true }),
        ...(properties as NoteFrontmatter),
        id: noteId,
        title: label,
        created,
        updated: created,
      },
      destination.body ?? "",
      destination.folder,
      IMPORT_CHANGE_ORIGIN,
      { changeSet: batch, changeRunId: context.runId, reuseSameIdFile: true },
    );
    return importOperationResult(operation, "created", {
      label,
      changedProperties: changes.map(({ property }) => property),
    });
  }

  private findPrivateParts(context: ImportApplyMutationContext): Promise<PrivateImportParts> {
    // The promise is stored, not its result, so operations that run side by side share one search.
    const parts = this.privateParts.get(context) ?? findPrivateImportParts(this.data, context.routine);
    this.privateParts.set(context, parts);
    return parts;
  }

  /** Whether others would see values of a private table in a note, and nobody has been asked. */
  private async wouldTellOthers(note: NoteMeta, context: ImportApplyMutationContext): Promise<boolean> {
    // The cheap checks come first: folders are looked up only for a run that isn't manual and
    // whose table is private.
    if (context.execution.mode === "manual" || !(await this.findPrivateParts(context)).table) return false;
    return isNoteForOthers(this.data, await foldersWithOthers(this.data), note);
  }

  private lockedHolders(context: ImportApplyMutationContext, property: string): Promise<LockedHolders> {
    // The picture is that of the first create in the run. A note unlocked later still counts as
    // closed until a run with a new context looks again.
    const known = this.locked.get(context) ?? readLockedHolders(this.data, property);
    this.locked.set(context, known);
    return known;
  }

  /** Whether a note holds what it was to get, and its history knows of it. */
  private async isDone(
    operation: ImportPreviewOperation,
    context: ImportApplyMutationContext,
    note: NoteRecord,
  ): Promise<boolean> {
    // Comparing values needs no further read, so the ledger is fetched only when they match.
    if (!isAsPlanned(operation, note)) return false;
    const audited = auditedChanges(operation, context);
    if (audited.length === 0) return true;
    const ledger = await this.data.readPropertyAudit(note.id);
    // Equal values alone don't prove that the import wrote them. If a person typed the same value,
    // this event id is missing and the operation isn't done. Without a ledger the answer is no,
    // too.
    return audited.every(([property, { eventId }]) =>
      ownValue(ledger?.record.properties, property)?.events.some(({ id }) => id === eventId),
    );
  }

  /** Has each property keep as many of its changes as its mapping says. */
  private async applyRetention(noteId: string, changes: readonly ImportPreviewChange[]): Promise<void> {
    // Changes without an audit policy are left out, and if none remains the note isn't touched.
    const wanted = changes.flatMap(({ property, audit }) => (audit ? [{ property, ...audit }] : []));
    if (wanted.length > 0) await this.data._applyPropertyAuditRetentionToNote(noteId, wanted);
  }

  /** The history of a new note begins with what it was given. */
  private async recordCreation(
    operation: ImportCreateOperation,
    context: ImportApplyMutationContext,
    noteId: string,
    timestamp: string,
  ): Promise<void> {
    const audited = auditedChanges(operation, context);
    if (audited.length === 0) return;
    const stored = await this.data.readPropertyAudit(noteId);
    // The whole record is written back below, so it starts from the stored timelines, and those of
    // other properties survive.
    const properties: Record<string, PropertyTimeline> = { ...stored?.record.properties };
    let isNew = false;
    for (const [property, { eventId, policyIds: _, ...event }] of audited) {
      const known = ownValue(properties, property);
      // The id is the same on each try, so an event that is already there isn't added twice.
      if (known?.events.some(({ id }) => id === eventId)) continue;
      const value = normalizePropertyAuditValue(operation.properties[property]);
      const next = { id: eventId, value, timestamp, ...event } as PropertyAuditEvent;
      // A property without a history had no value before the note existed, so its baseline is null
      // at the time of creation. A known baseline is kept.
      const baseline = known?.baseline ?? { value: null, capturedAt: timestamp };
      properties[property] = { ...known, baseline, events: [...(known?.events ?? []), next] };
      isNew = true;
    }
    if (isNew) {
      // The write names the revision that was read, or null if there was no ledger, so it rests on
      // the state that was merged above.
      await this.data.writePropertyAudit(
        noteId,
        { version: 1, noteId, properties },
        { expectedRevision: stored?.revision ?? null },
      );
    }
    // Runs even if no event was new, since an earlier try may have ended before it.
    await this.applyRetention(noteId, operation.changes);
  }
}

/** The revision of what a file holds. The index may know an older state of it. */
const fileRevision = (meta: NoteMeta, frontmatter: NoteFrontmatter) =>
  propertiesRevisionOf(recordOfHeader({ ...frontmatter, id: meta.id }, meta));

/** What the history of properties keeps of a change, by property. */
function auditedChanges(
  { operationId, kind, changes, sourceRow }: ImportPreviewOperation,
  { routine, runId, sourceLabel, execution }: ImportApplyMutationContext,
): readonly (readonly [property: string, event: AuditedProperty])[] {
  // Gives one event for each change that has an audit policy. Creating with operation o1 and
  // mapping m1 yields the same event id in runs r1 and r2; updating yields two, one for each run.
  return changes.flatMap(({ property, mappingId, audit }) => {
    if (!audit) return [];
    // The same file may be imported again, and change the same note once more. A note is made once.
    const of = kind === "update" ? [operationId, mappingId, runId] : [operationId, mappingId];
    // An empty label is left out of the event instead of being stored.
    const routineLabel = auditLabel(routine.name);
    const source = auditLabel(sourceLabel);
    const event = {
      eventId: derivedId("tie1:", of),
      actor: execution.mode === "automation" ? "automation" : "local-user",
      origin: IMPORT_CHANGE_ORIGIN,
      policyId: audit.policyId,
      routineId: routine.id,
      ...(routineLabel && { routineLabel }),
      runId,
      rowReference: `row:${sourceRow}`,
      ...(source && { sourceLabel: source }),
    };
    return [[property, event] as const];
  });
}

/**
 * A missing property counts as null, so a change that takes a property away is fulfilled both by
 * its absence and by an explicit null. For an update only the changed properties matter; a create
 * must also match in title, identity and each planned property. Further properties that the note
 * has gained don't count against it.
 */
function isAsPlanned(operation: ImportPreviewOperation, { frontmatter, title }: NoteRecord): boolean {
  const holds = (property: string, value: TabularValue) =>
    sameTabularValue((ownValue(frontmatter, property) ?? null) as TabularValue, value);
  if (!operation.changes.every(({ property, desired }) => holds(property, desired))) return false;
  if (operation.kind === "update") return true;
  const { identityProperty, identity, properties, destination } = operation;
  return (
    title === destination.title &&
    holds(identityProperty, identity) &&
    Object.entries(properties).every(([property, value]) => holds(property, value))
  );
}
