import { jsonEqual } from "../../../shared/json/values";
import { InkCommandError } from "../../records/ink/errors";
import {
  InkTableDraft,
  type InkTouchedRecords,
  inkRecord,
  inkTableSize,
  recordInkOrigin,
} from "../../records/ink/sheet-versions";
import { INK_TABLES, type InkPage, type InkSheet, type InkTableName } from "../../records/ink/types";
import { validateInkSheet } from "../../records/ink/validate";

export interface InkWorkingCopy {
  /** Becomes the new sheet once it is validated. Nothing may be written from then on. */
  readonly sheet: InkSheet;
  /** Which records were written. */
  readonly touched: InkTouchedRecords;
  /** Writes a record, or removes it with null. The page goes by the id of the sheet. */
  put(table: InkTableName | "page", id: string, record: object | null): void;
}

/** A copy of a sheet to write to. It shares all tables and records that are left alone. */
export function createInkWorkingCopy(from: InkSheet): InkWorkingCopy {
  return new WorkingCopy(validateInkSheet(from));
}

class WorkingCopy implements InkWorkingCopy {
  readonly sheet: InkSheet;
  readonly touched = new Map<InkTableName | "page", Set<string>>();
  private readonly drafts = new Map<InkTableName, InkTableDraft>();

  constructor(from: InkSheet) {
    this.sheet = { ...from };
    recordInkOrigin(this.sheet, from, this.touched);
  }

  put(table: InkTableName | "page", id: string, record: object | null): void {
    const sheet = this.sheet as { -readonly [Member in keyof InkSheet]: InkSheet[Member] };
    if (table === "page") {
      if (id !== sheet.id || !record) {
        throw new InkCommandError("Page changes must retain the sheet identity and settings");
      }
      if (jsonEqual(sheet.page, record)) return;
      sheet.page = record as InkPage;
      this.touch(table, id);
      return;
    }
    if (!INK_TABLES.includes(table)) throw new InkCommandError("Unknown ink table");
    const present = inkRecord<object>(sheet[table], id);
    if (present === record || (present && record && jsonEqual(present, record))) return;
    let draft = this.drafts.get(table);
    if (!draft) {
      draft = new InkTableDraft(sheet[table] ?? {});
      this.drafts.set(table, draft);
    }
    draft.set(id, record);
    this.touch(table, id);
    if ((table === "links" || table === "bookmarks") && inkTableSize(draft.records) === 0) {
      delete sheet[table];
      this.drafts.delete(table);
    } else (sheet as Record<string, unknown>)[table] = draft.records;
  }

  private touch(table: InkTableName | "page", id: string): void {
    const ids = this.touched.get(table);
    if (ids) ids.add(id);
    else this.touched.set(table, new Set([id]));
  }
}
