import { dayKeyOfValue } from "../../../shared/day-keys";
import { copyTemplateBlocks } from "../../editor/kit/copy-blocks";
import { getNoteTypeRegistry } from "../../note/types/shared-registry";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { FileKey, NoteMeta } from "../../vault/index/records";
import { isTemplate } from "../../vault/index/templates";
import { headerOfTemplate, sanitizeCreationFields } from "../create-note";
import { createTemplates } from "../templates";

/** The note of one day. */
export interface JournalEntry {
  readonly id: FileKey;
  /** YYYY-MM-DD */
  readonly date: string;
  readonly title: string;
  readonly created?: string;
  /** Further notes of the day. What was written there has to be found. */
  readonly others?: readonly FileKey[];
  /** Where the template wants the caret, in the text of an entry that was made just now. */
  readonly cursorOffset?: number;
}

const DATE_KEY = /^\d{4}-\d{2}-\d{2}$/;

export function isDateKey(value: unknown): value is string {
  return typeof value === "string" && DATE_KEY.test(value);
}

/** The day of a journal note: its date, or the one in its title. */
export function journalDateOf({ date, title }: { readonly date?: unknown; readonly title?: string }): string | null {
  const day = typeof date === "string" ? dayKeyOfValue(date) : null;
  return day ?? /\d{4}-\d{2}-\d{2}/.exec(title ?? "")?.[0] ?? null;
}

/** All journal notes that have a day, newest first, one for each day: the one that was there first. */
export function listJournalEntries(data: Pick<VaultDataLayer, "listFilesOfType">): readonly JournalEntry[] {
  const byDate = new Map<string, JournalEntry>();
  for (const meta of data.listFilesOfType("journal")) {
    // Words of a day would come back on each day after it.
    const entry = isTemplate(meta) ? null : entryOf(meta);
    if (!entry) continue;
    const known = byDate.get(entry.date);
    const [first, other] = !known || isEarlier(entry, known) ? [entry, known] : [known, entry];
    byDate.set(entry.date, other ? { ...first, others: [...(known?.others ?? []), other.id] } : first);
  }
  return [...byDate.values()].sort((a, b) => (a.date < b.date ? 1 : -1));
}

function entryOf(meta: NoteMeta): JournalEntry | null {
  const { id, title, created } = meta;
  const date = journalDateOf({ date: (meta as { readonly date?: unknown }).date ?? meta.custom?.["date"], title });
  return date === null ? null : { id, date, title, ...(created && { created }) };
}

/** Two devices may each have made an entry for one day. All of them then go on with the same one. */
function isEarlier(a: JournalEntry, b: JournalEntry): boolean {
  return a.created !== undefined && (b.created === undefined || a.created < b.created);
}

const creations = new WeakMap<object, Map<string, Promise<JournalEntry>>>();

/** The entry of a day, which is made when there is none. Who asks meanwhile gets the same one. */
export async function ensureJournalEntry(data: VaultDataLayer, date: string): Promise<JournalEntry> {
  const known = listJournalEntries(data).find((entry) => entry.date === date);
  if (known) return known;
  const pending = creations.get(data) ?? new Map<string, Promise<JournalEntry>>();
  creations.set(data, pending);
  const creation = pending.get(date) ?? createEntry(data, date);
  pending.set(date, creation);
  try {
    return await creation;
  } finally {
    if (pending.get(date) === creation) pending.delete(date);
  }
}

async function createEntry(data: VaultDataLayer, date: string): Promise<JournalEntry> {
  // What somebody writes of their day is never to land with everybody who has the folder.
  if (data.workspacePolicy.kind === "shared-workspace") throw new Error("Your journal is in your own vault.");
  // After a crash, the index of a start may not know yet what the day before has made.
  await data.reconcileStartupSources().catch(() => {});
  const found = listJournalEntries(data).find((entry) => entry.date === date);
  if (found) return found;
  const title = `Journal — ${date}`;
  const registry = getNoteTypeRegistry();
  await registry.ensureLoaded();
  const templateId = registry.resolve("journal").template ?? null;
  const content = await createTemplates(data).resolveAndApply({
    templateId,
    existingFields: { title, date },
    title,
    folder: data.getSubdirForType("journal"),
    // The template speaks of the entry's own day.
    now: new Date(`${date}T00:00:00`),
    protect: ["title", "date"],
  });
  const fields = sanitizeCreationFields({ ...content.fields, title, date });
  const options = await headerOfTemplate(data, content.applied ? templateId : null);
  const id = await data.create("journal", fields, content.body, undefined, undefined, options);
  await copyTemplateBlocks(data, templateId, id, content.body);
  const { cursorOffset } = content;
  return { id, date, title, ...(cursorOffset !== null && { cursorOffset }) };
}
