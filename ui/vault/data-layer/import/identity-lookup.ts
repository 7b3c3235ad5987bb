import { deepFreeze } from "../../../../shared/json/values";
import { SHORT_SLICE_MS, Slices } from "../../../../shared/slices";
import type {
  ImportIdentityLookupPage,
  ImportIdentityLookupRequest,
  ImportIdentityLookupRow,
  ImportIdentityLookupSession,
  ImportPlanningNoteSnapshot,
} from "../../../import/preview/contracts";
import { ImportScopeError } from "../../../import/preview/scope-error";
import {
  LOOKUP_LIFETIME_MS,
  MAX_LOOKUP_PAGE_BYTES,
  MAX_LOOKUP_PAGE_SIZE,
  MAX_LOOKUP_SESSIONS,
  MAX_LOOKUP_VALUES,
} from "../../../import/routines/limits";
import { isPropertyName } from "../../../import/routines/names";
import { alikeScalars, normalizeIdentityScalar, scalarKey, type TabularScalar } from "../../../import/tables/values";
import { recordFrom } from "../../../note/properties/plain-data";
import type { VaultIndexChangeEvent } from "../../index/changes";
import { notePath } from "../../index/path-rules";
import { collectNotePropertyValues, scalarPropertyOf } from "../../index/property-rules";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import { propertiesRevisionOf } from "../notes/revisions";
import type { CompiledImportScope } from "../operations/imports";
import type { PropertyHolders } from "./property-holders";
import { importGuard } from "./routine-documents";

type Session = ImportIdentityLookupSession<CompiledImportScope>;

/** The open lookups of one vault. Whoever forgets to close one pays with it when others need the room. */
export class IdentityLookups {
  private readonly open = new Set<LookupSession>();

  constructor(
    private readonly data: DataLayerInternals,
    private readonly holders: PropertyHolders,
  ) {}

  async openLookup(request: ImportIdentityLookupRequest): Promise<Session> {
    const { data } = this;
    const assertWorkspace = importGuard(data);
    const { identity, pageSize, signal } = request;
    if (signal?.aborted) throw cancelled();
    if (!isPropertyName(identity.property) || !["string", "number", "boolean"].includes(identity.type)) {
      throw new ImportScopeError("invalid-input", "The typed identity property is invalid.");
    }
    const values = normalizeImportLookupValues(request);
    if (!Number.isSafeInteger(pageSize) || pageSize < 1 || pageSize > MAX_LOOKUP_PAGE_SIZE) {
      throw new ImportScopeError("invalid-input", "The page size of the identity lookup is invalid.");
    }
    const compile = await data.deps.loadImportScopes?.();
    if (!compile) throw new ImportScopeError("personal-workspace-required", "Indexed identity lookup is unavailable.");
    const scope = compile(request.query, request.dateContext);
    // After a crash, the index may not know yet what the last run has written.
    await data._runDeferredScan();
    assertWorkspace();
    for (const session of [...this.open]) if (session.isExpired) session.destroy();
    for (const session of this.open) if (this.open.size >= MAX_LOOKUP_SESSIONS) session.destroy();
    const session = new LookupSession(data, this.holders, {
      property: identity.property,
      values,
      pageSize,
      scope,
      assertWorkspace,
      onClose: () => this.open.delete(session),
    });
    this.open.add(session);
    const firstPage = await session.firstPageWith(signal);
    return {
      firstPage,
      scope,
      loadAfter: (cursor, pageSignal) => session.loadAfter(cursor, pageSignal ?? signal),
      destroy: () => session.destroy(),
    };
  }
}

interface LookupParts {
  readonly property: string;
  readonly values: readonly TabularScalar[];
  readonly pageSize: number;
  readonly scope: CompiledImportScope;
  assertWorkspace(): void;
  onClose(): void;
}

class LookupSession {
  private state: "open" | "stale" | "closed" = "open";
  private expiresAt: number;
  /** Where the one page begins that may come next. */
  private next: { readonly cursor: string; readonly position: number } | null = null;
  private readonly stopListening: () => void;
  /** By what identifies them. */
  private privateNotes: ReadonlyMap<string, NoteMeta> | null = null;

  constructor(
    private readonly data: DataLayerInternals,
    private readonly holders: PropertyHolders,
    private readonly parts: LookupParts,
  ) {
    this.expiresAt = data.monotonicNow() + LOOKUP_LIFETIME_MS;
    this.stopListening = data.onVaultChange((event) => {
      if (concernsLookups(event) && this.state === "open") this.state = "stale";
    });
  }

  get isExpired(): boolean {
    return this.data.monotonicNow() > this.expiresAt;
  }

  firstPageWith(signal: AbortSignal | undefined): Promise<ImportIdentityLookupPage> {
    return this.closingOnFailure(() => this.buildPage(0, signal));
  }

  loadAfter(cursor: string, signal: AbortSignal | undefined): Promise<ImportIdentityLookupPage> {
    return this.closingOnFailure(() => {
      this.assertUsable();
      if (this.next?.cursor !== cursor) {
        throw new ImportScopeError("cursor-invalid", "The identity lookup cursor is invalid or stale.");
      }
      return this.buildPage(this.next.position, signal);
    });
  }

  destroy(): void {
    if (this.state === "closed") return;
    this.state = "closed";
    this.next = null;
    this.stopListening();
    this.parts.onClose();
  }

  private async closingOnFailure<T>(work: () => Promise<T>): Promise<T> {
    try {
      return await work();
    } catch (error) {
      this.destroy();
      throw error;
    }
  }

  private assertUsable(): void {
    this.parts.assertWorkspace();
    if (this.state === "stale") {
      throw new ImportScopeError("lookup-stale", "Indexed note state changed during identity lookup.");
    }
    if (this.state === "closed" || this.isExpired) {
      throw new ImportScopeError("cursor-invalid", "The identity lookup session is closed or expired.");
    }
  }

  private async buildPage(from: number, signal: AbortSignal | undefined): Promise<ImportIdentityLookupPage> {
    const { values, pageSize, scope } = this.parts;
    const rows: ImportIdentityLookupRow[] = [];
    const slices = new Slices(SHORT_SLICE_MS);
    let size = 0;
    let position = from;
    for (; position < values.length && rows.length < pageSize; position += 1) {
      if (slices.due()) await slices.rest();
      if (signal?.aborted) throw cancelled();
      this.assertUsable();
      const row = this.classify(values[position] as TabularScalar);
      size += JSON.stringify(row).length;
      if (size > MAX_LOOKUP_PAGE_BYTES && rows.length > 0) break;
      if (size > MAX_LOOKUP_PAGE_BYTES) {
        const message = "One identity classification cannot fit in a bounded result page.";
        throw new ImportScopeError("result-too-large", message);
      }
      rows.push(row);
    }
    this.assertUsable();
    const hasMore = position < values.length;
    this.next = hasMore ? { cursor: `ii1_${crypto.randomUUID()}`, position } : null;
    this.expiresAt = this.data.monotonicNow() + LOOKUP_LIFETIME_MS;
    const page = { rows, total: values.length, cursor: this.next?.cursor ?? null, dateContext: scope.dateContext };
    if (!hasMore) this.destroy();
    return page;
  }

  private classify(value: TabularScalar): ImportIdentityLookupRow {
    const { property, scope } = this.parts;
    const shown = this.holders.find(property, value, 3);
    const found = shown.length > 0 ? shown : this.findPrivate(value);
    const matches = found.slice(0, 2).map((meta) => ({
      scope: !meta.private && scope.matches(meta) ? ("in-scope" as const) : ("out-of-scope" as const),
      note: snapshotOf(meta),
    }));
    return {
      value,
      identityKey: scalarKey(value),
      classification:
        found.length === 0
          ? "no-admitted-match"
          : found.length > 1
            ? "duplicate-admitted-match"
            : matches[0]?.scope === "in-scope"
              ? "unique-in-scope"
              : "out-of-scope-conflict",
      matches,
      matchesTruncated: found.length > 2,
    };
  }

  /** No import changes a private note, and none makes it a second time for everybody to read. */
  private findPrivate(value: TabularScalar): readonly NoteMeta[] {
    this.privateNotes ??= new Map(
      this.data.listFiles().flatMap((meta) => {
        const held = meta.private ? scalarPropertyOf(meta, this.parts.property) : null;
        return held === null ? [] : [[scalarKey(held), meta] as const];
      }),
    );
    const notes = this.privateNotes;
    return alikeScalars(value).flatMap((form) => notes.get(scalarKey(form)) ?? []);
  }
}

/** Sorted, so that the pages don't depend on the order of a file. */
function normalizeImportLookupValues({ identity, values }: ImportIdentityLookupRequest): readonly TabularScalar[] {
  const refuse = (message: string) => new ImportScopeError("invalid-input", message);
  if (!Array.isArray(values) || values.length > MAX_LOOKUP_VALUES) {
    throw refuse("The identity value allocation is invalid.");
  }
  const byKey = new Map<string, TabularScalar>();
  for (const given of values) {
    const value = normalizeIdentityScalar(given, identity.type);
    if (value === null) throw refuse("An identity value does not match its configured type.");
    byKey.set(scalarKey(value), value);
  }
  if (byKey.size < values.length) throw refuse("Identity values must be unique after normalization.");
  return [...byKey].sort(([a], [b]) => (a < b ? -1 : 1)).map(([, value]) => value);
}

/** What is typed in a note, or happens to other files, changes no answer. */
function concernsLookups({ fullReset, changes, files }: VaultIndexChangeEvent): boolean {
  const isTyping = (change: (typeof changes)[number]) =>
    change.kind === "updated" &&
    change.changedKeys?.every((key) => key === "updated") === true &&
    !change.bodyChangedKeys?.includes("tags");
  return fullReset || files.length > 0 || !changes.every(isTyping);
}

function snapshotOf(meta: NoteMeta): ImportPlanningNoteSnapshot {
  return deepFreeze({
    id: meta.id,
    title: meta.title,
    path: notePath(meta),
    values: recordFrom(collectNotePropertyValues(meta)) as ImportPlanningNoteSnapshot["values"],
    propertiesRevision: propertiesRevisionOf(meta),
    updatedAt: meta.updated ?? "",
  });
}

function cancelled(): ImportScopeError {
  return new ImportScopeError("cancelled", "Identity lookup was cancelled.");
}
