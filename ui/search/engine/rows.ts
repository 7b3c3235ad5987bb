/*
 * Turns the records that a search found into the rows that its consumers receive. `buildAllRows`
 * sends a whole list of ids through `buildResultRow` with neither match nor picture, so those rows
 * have score 0 and no snippet. A caller that has a match or a picture hands them to
 * `buildResultRow` itself.
 */
import { joinPath } from "../../../shared/fs/paths";
import { Slices } from "../../../shared/slices";
import { changedAt } from "../../vault/index/changed-at";
import { habitFieldsOf } from "../../vault/index/habit-fields";
import type { SearchRecord, SearchResultRow } from "../result";
import type { TextMatch } from "./match-text";
import type { RecordsById } from "./universe";

/** The rows of a whole result, without texts and pictures. The window stays free meanwhile. */
export async function buildAllRows(
  ids: readonly string[],
  recordsById: RecordsById,
  signal?: AbortSignal,
): Promise<SearchResultRow[]> {
  const slices = new Slices();
  const rows: SearchResultRow[] = [];
  for (const id of ids) {
    const record = recordsById.get(id);
    if (record) rows.push(buildResultRow(record));
    // `due` is asked only while the row count is a multiple of 256, zero included. The signal is
    // checked after a rest, because no other code can run, and so abort, between two rests.
    if (rows.length % 256 === 0 && slices.due()) {
      await slices.rest();
      signal?.throwIfAborted();
    }
  }
  return rows;
}

/**
 * One frozen object serves all rows without custom values, so that no consumer can change it for
 * the others.
 */
const NO_VALUES = Object.freeze({});

/** A record as every consumer of a search receives it. */
export function buildResultRow(
  record: SearchRecord,
  match?: Partial<TextMatch>,
  firstBodyImage: string | null = null,
): SearchResultRow {
  const { subdir = "", filename = "", _bare, bareRef, _asset, assetRef } = record;
  const snippet = match?.snippet ?? "";
  // Spreading a falsy value adds nothing, so `_bare` or `isRecurring` are absent when the record
  // lacks them, while `status` or `due` fall back to an empty string.
  return {
    id: record.id,
    ...(_bare && { _bare, bareRef }),
    ...(_asset && { _asset, assetRef }),
    title: record.title,
    type: record.type,
    tags: record.tags ?? [],
    subdir,
    folder: record.folder ?? subdir,
    path: record.path ?? joinPath(subdir, filename),
    filename,
    fileModified: record.lastModified ?? null,
    score: match?.rank ?? 0,
    snippet,
    excerpt: snippet,
    matchLines: [],
    status: record.status ?? "",
    priority: record.priority ?? "",
    due: record.due ?? "",
    date: record.date ?? "",
    start: record.start ?? "",
    end: record.end ?? "",
    allDay: record.allDay ?? null,
    attendees: record.attendees ?? [],
    habitQuantity: record.habitQuantity ?? null,
    habitUnit: record.habitUnit ?? null,
    habitMode: record.habitMode ?? null,
    ...habitFieldsOf(record),
    ...(record.isRecurring !== undefined && { isRecurring: record.isRecurring }),
    ...(record.repeatFrequency !== undefined && { repeatFrequency: record.repeatFrequency }),
    mealPlanning: record.mealPlanning ?? null,
    custom: record.custom ?? NO_VALUES,
    ...(record.innerKeys && { innerKeys: record.innerKeys }),
    firstBodyImage,
    created: record.created ?? "",
    updated: changedAt(record),
  };
}
