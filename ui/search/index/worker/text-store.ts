import type { Database, PreparedStatement, SqlValue } from "@sqlite.org/sqlite-wasm";
import { foldText } from "../../fold-text";
import type { SearchIndexHit } from "../../index-port";
import { placeOfTerm, type TermPlace } from "../../term-place";
import { searchError } from "../errors";
import { HITS_WITH_SNIPPET, PREVIEW_SCAN_CHARS, SEARCH_BATCH_SIZE } from "../limits";
import { buildPreviewText } from "../preview-text";
import type { ManifestRecord, PreviewRecord, SearchDocument, SearchSource } from "../records";
import { cutSnippet, cutSnippetAt } from "../snippet";
import { stripIndexMarkers } from "../strip-markers";
import { parseTextExpression, type TextExpression, trigramQuestion } from "./text-expression";

/** Raise it when the tables or what stands in them change: a store of another version is emptied. */
const VERSION = 7;

/**
 * `trigrams` tells which texts hold some three letters in a row, in any script. Whether these belong together, the
 * texts tell. They are read folded, and kept so in memory as far as there is room.
 */
const SCHEMA = `
  CREATE TABLE documents (row INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, revision TEXT NOT NULL, tags TEXT NOT NULL);
  CREATE TABLE texts (row INTEGER PRIMARY KEY, titleLength INTEGER NOT NULL, text TEXT NOT NULL);
  CREATE VIRTUAL TABLE trigrams USING fts5(text, content='', detail=none, tokenize='trigram case_sensitive 1');
  INSERT INTO trigrams(trigrams, rank) VALUES('secure-delete', 1);
  PRAGMA user_version = ${VERSION};
`;

/** In UTF-16 code units, for all texts together. */
const MAX_TEXT_IN_MEMORY = 48 * 1024 * 1024;
/** With more to read than this, all texts are read in their order, which is faster than one by one. */
const MANY_TEXTS = 1_000;
/**
 * Wiping one part of one text from the index rewrites a page, so that a few hundred notes would take longer than the
 * worker may. Beyond so many parts they are only struck out, and `purge` writes the index anew without them.
 */
const MAX_WIPED_PARTS = 12_000;
const PAGES_PURGED_AT_ONCE = 50;
/** The row of `trigrams_data` in which the index lists its levels. */
const LEVELS_RECORD = 10;

interface HeldText {
  readonly folded: string;
  /** The title stands first, then a line feed and the body. */
  readonly titleLength: number;
  /** Folding has moved nothing: a place in the folded text is the same in the text itself. */
  readonly isAsLong: boolean;
}

/** Whether a database was written by another version of this application, and is of no use any more. */
export function isOfAnotherVersion(db: Database): boolean {
  const version = db.selectValue("PRAGMA user_version");
  return version !== 0 && version !== VERSION;
}

/** The texts of a vault's notes in an SQLite database, and the search in them. */
export class TextStore {
  private readonly rows = new Map<string, { readonly row: number; readonly revision: string }>();
  private readonly ids = new Map<number, string>();
  private readonly statements = new Map<string, PreparedStatement>();
  private candidateRows = new Set<number>();
  private readonly texts = new Map<number, HeldText>();
  private textLength = 0;

  constructor(private readonly db: Database) {
    // Nobody else has the file, so no statement need look whether it has changed.
    db.exec("PRAGMA locking_mode = EXCLUSIVE; PRAGMA synchronous = NORMAL; PRAGMA temp_store = MEMORY;");
    // Deleted and locked notes must not stay readable in the file, nor in its journal, which would be kept as it is.
    db.exec("PRAGMA secure_delete = ON; PRAGMA journal_mode = TRUNCATE;");
    if (db.selectValue("PRAGMA user_version") !== VERSION) this.createTables();
    for (const [row, id, revision] of this.select("SELECT row, id, revision FROM documents", [])) {
      this.remember(Number(row), String(id), String(revision));
    }
  }

  close(): void {
    for (const statement of this.statements.values()) statement.finalize();
    this.statements.clear();
    this.db.close();
  }

  manifest(after: string): ManifestRecord[] {
    const sql = "SELECT id, revision, tags FROM documents WHERE id > ? ORDER BY id LIMIT ?";
    return [...this.select(sql, [after, SEARCH_BATCH_SIZE])].map(([id, revision, tags]) => ({
      id: String(id),
      revision: String(revision),
      tags: JSON.parse(String(tags)),
    }));
  }

  apply(documents: readonly SearchDocument[], removed: readonly string[]): void {
    const gone = [...new Set([...removed, ...documents.map(({ id }) => id)])];
    const added: { readonly row: number; readonly document: SearchDocument }[] = [];
    this.db.exec("BEGIN");
    try {
      this.delete(gone.flatMap((id) => this.rows.get(id)?.row ?? []));
      for (const document of documents) added.push({ row: this.insert(document), document });
      this.db.exec("COMMIT");
    } catch (error) {
      this.db.exec("ROLLBACK");
      throw error;
    }
    for (const id of gone) {
      const known = this.rows.get(id);
      if (known) {
        this.ids.delete(known.row);
        this.candidateRows.delete(known.row);
        this.forgetText(known.row);
      }
      this.rows.delete(id);
    }
    for (const { row, document } of added) this.remember(row, document.id, document.revision);
  }

  /** Fails when a note isn't held as the caller thinks. */
  setCandidates(sources: readonly SearchSource[], reset: boolean, dropped: readonly string[] = []): void {
    if (reset) this.candidateRows = new Set();
    for (const id of dropped) this.candidateRows.delete(this.rows.get(id)?.row ?? -1);
    for (const { id, revision } of sources) {
      const known = this.rows.get(id);
      if (known?.revision !== revision) throw searchError("search-cache-changed");
      this.candidateRows.add(known.row);
    }
  }

  /** The best hits first. Only those come with their snippets. */
  query(text: string): SearchIndexHit[] {
    const expression = parseTextExpression(text);
    if (!expression) return [];
    const found: { readonly row: number; readonly rank: number }[] = [];
    for (const row of this.possibleRows(expression)) {
      const text = this.readText(row);
      const place = placeOf(expression, text);
      if (!place) continue;
      // Of a single word, its place says so already.
      const isNamed = expression.type !== "term" && isNamedSo(expression, text);
      found.push({ row, rank: rankOf(place, text.titleLength) - (isNamed ? 4 : 0) });
    }
    found.sort((a, b) => a.rank - b.rank || a.row - b.row);
    return found.map(({ row, rank }, index) => ({
      noteId: this.ids.get(row)!,
      rank,
      snippet: index < HITS_WITH_SNIPPET ? this.snippet(row, expression) : null,
    }));
  }

  snippets(text: string, ids: readonly string[]): PreviewRecord[] {
    const expression = parseTextExpression(text);
    if (!expression) return [];
    return ids.flatMap((id) => {
      const known = this.rows.get(id);
      return known ? [{ id, text: this.snippet(known.row, expression) }] : [];
    });
  }

  previews(sources: readonly SearchSource[]): PreviewRecord[] {
    const sql = "SELECT titleLength, substr(text, 1, titleLength + ?) FROM texts WHERE row = ?";
    return sources.flatMap(({ id, revision }) => {
      const known = this.rows.get(id);
      if (known?.revision !== revision) return [];
      const [titleLength, start] = this.first(sql, [PREVIEW_SCAN_CHARS, known.row]) ?? [0, ""];
      return [{ id, text: buildPreviewText(String(start).slice(Number(titleLength) + 1)) }];
    });
  }

  clear(): void {
    this.createTables();
    this.rows.clear();
    this.ids.clear();
    this.candidateRows.clear();
    this.texts.clear();
    this.textLength = 0;
  }

  /** Goes on taking what was struck out off the file. False when there is nothing to do. */
  purge(): boolean {
    // That the index doesn't wipe stands in the file, so the next start finishes what this one doesn't.
    if (this.first("SELECT v FROM trigrams_config WHERE k = 'secure-delete'", [])?.[0] === 1) return false;
    const before = Number(this.db.changes(true));
    this.command("merge", -PAGES_PURGED_AT_ONCE);
    // The command itself counts as one change.
    if (Number(this.db.changes(true)) - before >= 2) return true;
    if (this.mayHoldStruckParts()) this.indexAnew();
    this.command("secure-delete", 1);
    return true;
  }

  /** Takes some more texts into memory, before anybody searches. False when there is nothing to do. */
  warm(count: number): boolean {
    if (this.textLength >= MAX_TEXT_IN_MEMORY || this.texts.size >= this.ids.size) return false;
    let taken = 0;
    for (const row of this.ids.keys()) {
      if (this.texts.has(row)) continue;
      this.readText(row);
      if (++taken === count || this.textLength >= MAX_TEXT_IN_MEMORY) break;
    }
    return taken > 0;
  }

  private createTables(): void {
    for (const statement of this.statements.values()) statement.finalize();
    this.statements.clear();
    const drops = ["trigrams", "texts", "documents"].map((table) => `DROP TABLE IF EXISTS ${table};`).join("");
    this.db.exec(`BEGIN; ${drops} ${SCHEMA} COMMIT;`);
  }

  private remember(row: number, id: string, revision: string): void {
    this.rows.set(id, { row, revision });
    this.ids.set(row, id);
  }

  private delete(rows: readonly number[]): void {
    // The index gathers changes only as long as their rows rise.
    const ordered = [...rows].sort((a, b) => a - b);
    let parts = 0;
    for (const row of ordered) if (parts <= MAX_WIPED_PARTS) parts += countParts(this.readText(row).folded);
    if (parts > MAX_WIPED_PARTS) this.command("secure-delete", 0);
    for (const row of ordered) {
      // The index forgets a text only when it is told the text again.
      this.run("INSERT INTO trigrams(trigrams, rowid, text) VALUES('delete', ?, ?)", [row, this.readText(row).folded]);
      this.run("DELETE FROM texts WHERE row = ?", [row]);
      this.run("DELETE FROM documents WHERE row = ?", [row]);
    }
  }

  /**
   * Only a merge into the index's last level drops what was struck out. After a good share of all texts has gone, the
   * last merge may end below it. The record of the levels then ends with an empty one: two zeros.
   */
  private mayHoldStruckParts(): boolean {
    return this.first("SELECT substr(block, -2) = x'0000' FROM trigrams_data WHERE id = ?", [LEVELS_RECORD])?.[0] === 1;
  }

  private indexAnew(): void {
    this.db.transaction(() => {
      this.run("INSERT INTO trigrams(trigrams) VALUES(?)", ["delete-all"]);
      for (const row of [...this.ids.keys()].sort((a, b) => a - b)) {
        this.run("INSERT INTO trigrams(rowid, text) VALUES(?, ?)", [row, this.readText(row).folded]);
      }
    });
  }

  private command(name: "merge" | "secure-delete", value: number): void {
    this.run("INSERT INTO trigrams(trigrams, rank) VALUES(?, ?)", [name, value]);
  }

  private insert({ id, revision, title, content, tags }: SearchDocument): number {
    // SQLite takes a zero for the end of a text.
    const text = `${title}\n${stripIndexMarkers(content)}`.replaceAll("\0", " ");
    this.run("INSERT INTO documents(id, revision, tags) VALUES(?, ?, ?)", [id, revision, JSON.stringify(tags)]);
    const row = Number(this.db.selectValue("SELECT last_insert_rowid()"));
    this.run("INSERT INTO texts(row, titleLength, text) VALUES(?, ?, ?)", [row, title.length, text]);
    this.run("INSERT INTO trigrams(rowid, text) VALUES(?, ?)", [row, foldText(text)]);
    return row;
  }

  /** The candidates that may match. */
  private possibleRows(expression: TextExpression): Iterable<number> {
    const question = trigramQuestion(expression);
    let rows: Iterable<number> = this.candidateRows;
    let count = this.candidateRows.size;
    if (question !== null) {
      const isAllInMemory = this.texts.size >= this.ids.size;
      const held: number[] = [];
      for (const [row] of this.select("SELECT rowid FROM trigrams WHERE trigrams MATCH ?", [question])) {
        if (this.candidateRows.has(row as number)) held.push(row as number);
        // Looking through the texts in memory takes less time than a long answer of the database.
        if (isAllInMemory && held.length > MANY_TEXTS) return this.candidateRows;
      }
      rows = held;
      count = held.length;
    }
    if (count - this.texts.size > MANY_TEXTS) this.readAllTexts();
    return rows;
  }

  private readAllTexts(): void {
    for (const [row, titleLength, text] of this.select("SELECT row, titleLength, text FROM texts", [])) {
      if (!this.texts.has(row as number)) this.hold(row as number, titleLength as number, text as string);
      if (this.textLength >= MAX_TEXT_IN_MEMORY) return;
    }
  }

  private readText(row: number): HeldText {
    const held = this.texts.get(row);
    if (held) return held;
    const [titleLength, text] = this.first("SELECT titleLength, text FROM texts WHERE row = ?", [row]) ?? [0, ""];
    return this.hold(row, titleLength as number, text as string);
  }

  private hold(row: number, titleLength: number, text: string): HeldText {
    const folded = foldText(text);
    const isAsLong = folded.length === text.length;
    const foldedTitleLength = isAsLong ? titleLength : foldText(text.slice(0, titleLength)).length;
    const held = { folded, titleLength: foldedTitleLength, isAsLong };
    if (this.textLength < MAX_TEXT_IN_MEMORY) {
      this.texts.set(row, held);
      this.textLength += held.folded.length;
    }
    return held;
  }

  private forgetText(row: number): void {
    this.textLength -= this.texts.get(row)?.folded.length ?? 0;
    this.texts.delete(row);
  }

  private snippet(row: number, expression: TextExpression): string {
    const held = this.readText(row);
    const terms = [...shownTerms(expression)];
    // Several words show best where they follow each other.
    for (const term of [terms.join(" "), ...terms]) {
      const place = placeOfTerm(held.folded.slice(held.titleLength + 1), term);
      if (!place) continue;
      const [text, titleLength] = this.first("SELECT text, titleLength FROM texts WHERE row = ?", [row]) ?? ["", 0];
      const body = String(text).slice(Number(titleLength) + 1);
      return (held.isAsLong ? cutSnippetAt : cutSnippet)(body, place.position, place.length, terms);
    }
    return "";
  }

  private run(sql: string, bind: readonly SqlValue[]): void {
    this.prepared(sql).bind(bind).stepReset();
  }

  private first(sql: string, bind: readonly SqlValue[]): SqlValue[] | undefined {
    for (const row of this.select(sql, bind)) return row;
    return undefined;
  }

  private *select(sql: string, bind: readonly SqlValue[]): Generator<SqlValue[]> {
    const statement = this.prepared(sql);
    try {
      if (bind.length > 0) statement.bind(bind);
      while (statement.step()) yield statement.get([]) as SqlValue[];
    } finally {
      statement.reset().clearBindings();
    }
  }

  private prepared(sql: string): PreparedStatement {
    let statement = this.statements.get(sql);
    if (!statement) {
      if (this.statements.size >= 50) {
        for (const old of this.statements.values()) old.finalize();
        this.statements.clear();
      }
      statement = this.db.prepare(sql);
      this.statements.set(sql, statement);
    }
    return statement;
  }
}

/** How many different three-letter parts a text has, or enough to know that they are too many. */
function countParts(text: string): number {
  const parts = new Set<string>();
  for (let at = 0; at + 3 <= text.length && parts.size <= MAX_WIPED_PARTS; at += 1) parts.add(text.slice(at, at + 3));
  return parts.size;
}

/** Where the first term that decides stands, or null when the text doesn't match. */
function placeOf(expression: TextExpression, text: HeldText): TermPlace | null {
  if (expression.type === "term") {
    const place = placeOfTerm(text.folded, expression.value);
    return place && (!expression.titleOnly || place.position + place.length <= text.titleLength) ? place : null;
  }
  let first: TermPlace | null = null;
  for (const child of expression.children) {
    const place = placeOf(child, text);
    if (!place && expression.type === "and") return null;
    first ??= place;
    if (place && expression.type === "or") break;
  }
  return first;
}

/** Whether a note has all the words in its name. */
function isNamedSo(expression: TextExpression, text: HeldText): boolean {
  if (expression.type === "term") {
    return placeOfTerm(text.folded.slice(0, text.titleLength), expression.value) !== null;
  }
  const isIn = (child: TextExpression) => isNamedSo(child, text);
  return expression.type === "and" ? expression.children.every(isIn) : expression.children.some(isIn);
}

/** The smaller, the better: notes named so, then notes that speak of it early. */
function rankOf({ position, length }: TermPlace, titleLength: number): number {
  if (position + length > titleLength) return Math.max(0, position - titleLength - 1);
  if (position > 0) return -1;
  return length === titleLength ? -3 : -2;
}

/** The terms that a snippet may show. */
function* shownTerms(expression: TextExpression): Generator<string> {
  if (expression.type !== "term") for (const child of expression.children) yield* shownTerms(child);
  else if (!expression.titleOnly) yield expression.value;
}
