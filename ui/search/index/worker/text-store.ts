import type { Database, PreparedStatement, SqlValue } from "@sqlite.org/sqlite-wasm";
import type { SearchIndexHit } from "../../index-port";
import { searchError } from "../errors";
import { HITS_WITH_SNIPPET, PREVIEW_SCAN_CHARS, SEARCH_BATCH_SIZE } from "../limits";
import { buildPreviewText } from "../preview-text";
import type { ManifestRecord, PreviewRecord, SearchDocument, SearchSource } from "../records";
import { cutSnippet } from "../snippet";
import { stripIndexMarkers } from "../strip-markers";
import { parseTextExpression, type TextExpression, termsOf, trigramQuestion } from "./text-expression";

/** Raise it when the tables change: a store of another version is emptied. */
const VERSION = 1;

/**
 * `trigrams` tells which texts hold some three letters in a row, in any script; `texts` then tells where the whole
 * term stands. `folded` is there only for texts whose lower case SQLite can't work out itself.
 */
const SCHEMA = `
  CREATE TABLE documents (row INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, revision TEXT NOT NULL, tags TEXT NOT NULL);
  CREATE TABLE texts (row INTEGER PRIMARY KEY, titleLength INTEGER NOT NULL, folded TEXT, text TEXT NOT NULL);
  CREATE VIRTUAL TABLE trigrams USING fts5(text, content='', detail=none, tokenize='trigram case_sensitive 1');
  INSERT INTO trigrams(trigrams, rank) VALUES('secure-delete', 1);
  PRAGMA user_version = ${VERSION};
`;
const LOWER_CASE = "coalesce(folded, lower(text))";

/** Up to so many candidates are looked up one by one where the parts of three letters don't help. */
const FEW_CANDIDATES = 1_000;

/** The texts of a vault's notes in an SQLite database, and the search in them. */
export class TextStore {
  private readonly rows = new Map<string, { readonly row: number; readonly revision: string }>();
  private readonly ids = new Map<number, string>();
  private readonly statements = new Map<string, PreparedStatement>();
  private candidateRows = new Set<number>();

  constructor(private readonly db: Database) {
    // Deleted and locked notes must not stay readable in the file.
    db.exec("PRAGMA secure_delete = ON; PRAGMA synchronous = NORMAL; PRAGMA temp_store = MEMORY;");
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
    const added: { readonly row: number; readonly document: SearchDocument }[] = [];
    this.db.exec("BEGIN");
    try {
      for (const id of removed) this.delete(id);
      for (const document of documents) {
        this.delete(document.id);
        added.push({ row: this.insert(document), document });
      }
      this.db.exec("COMMIT");
    } catch (error) {
      this.db.exec("ROLLBACK");
      throw error;
    }
    for (const id of [...removed, ...documents.map((document) => document.id)]) {
      const known = this.rows.get(id);
      if (known) this.ids.delete(known.row);
      this.rows.delete(id);
    }
    for (const { row, document } of added) this.remember(row, document.id, document.revision);
  }

  /** Fails when a note isn't held as the caller thinks. */
  setCandidates(sources: readonly SearchSource[], reset: boolean): void {
    if (reset) this.candidateRows = new Set();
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
    const terms = [...termsOf(expression)];
    const found: { readonly row: number; readonly rank: number }[] = [];
    for (const [row, titleLength, ...positions] of this.places(expression, terms)) {
      if (!this.candidateRows.has(Number(row))) continue;
      const place = placeOf(expression, (term) => Number(positions[terms.indexOf(term)]), Number(titleLength));
      if (place) found.push({ row: Number(row), rank: rankOf(place, Number(titleLength)) });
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
    const sql = "SELECT substr(text, titleLength + 2, ?) FROM texts WHERE row = ?";
    return sources.flatMap(({ id, revision }) => {
      const known = this.rows.get(id);
      if (known?.revision !== revision) return [];
      const [body] = [...this.select(sql, [PREVIEW_SCAN_CHARS, known.row])][0] ?? [];
      return [{ id, text: buildPreviewText(String(body ?? "")) }];
    });
  }

  clear(): void {
    this.createTables();
    this.rows.clear();
    this.ids.clear();
    this.candidateRows.clear();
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

  private delete(id: string): void {
    const row = this.rows.get(id)?.row;
    if (row === undefined) return;
    // The index forgets a text only when it is told the text again.
    const forget = `INSERT INTO trigrams(trigrams, rowid, text) SELECT 'delete', row, ${LOWER_CASE} FROM texts WHERE row = ?`;
    this.run(forget, [row]);
    this.run("DELETE FROM texts WHERE row = ?", [row]);
    this.run("DELETE FROM documents WHERE row = ?", [row]);
  }

  private insert({ id, revision, title, content, tags }: SearchDocument): number {
    // SQLite takes a zero for the end of a text.
    const text = `${title}\n${stripIndexMarkers(content)}`.replaceAll("\0", " ");
    const lower = text.toLowerCase();
    const folded = lower === asciiLowerCase(text) ? null : lower;
    this.run("INSERT INTO documents(id, revision, tags) VALUES(?, ?, ?)", [id, revision, JSON.stringify(tags)]);
    const row = Number(this.db.selectValue("SELECT last_insert_rowid()"));
    const titleLength = lengthOf(title);
    this.run("INSERT INTO texts(row, titleLength, folded, text) VALUES(?, ?, ?, ?)", [row, titleLength, folded, text]);
    this.run("INSERT INTO trigrams(rowid, text) VALUES(?, ?)", [row, lower]);
    return row;
  }

  /** Row, length of the title, and where each term stands first: counted from 1, or 0. */
  private *places(expression: TextExpression, terms: readonly string[]): Generator<SqlValue[]> {
    const positions = terms.map((_, index) => `instr(lowerCase, ?${index + 1})`).join(", ");
    // Held as one value, so that each row is put into lower case once for all terms.
    const rowsOf = (where: string) =>
      `WITH found AS MATERIALIZED (SELECT row, titleLength, ${LOWER_CASE} AS lowerCase FROM texts ${where})
       SELECT row, titleLength, ${positions} FROM found`;
    const single = (where: string) =>
      `SELECT row, titleLength, ${positions.replaceAll("lowerCase", LOWER_CASE)} FROM texts ${where}`;
    const select = terms.length === 1 ? single : rowsOf;
    const next = `?${terms.length + 1}`;
    const question = trigramQuestion(expression);
    if (question !== null) {
      const where = `WHERE row IN (SELECT rowid FROM trigrams WHERE trigrams MATCH ${next})`;
      yield* this.select(select(where), [...terms, question]);
    } else if (this.candidateRows.size <= FEW_CANDIDATES) {
      for (const row of this.candidateRows) yield* this.select(select(`WHERE row = ${next}`), [...terms, row]);
    } else {
      yield* this.select(select(""), terms);
    }
  }

  private snippet(row: number, expression: TextExpression): string {
    const [text, titleLength] = [...this.select("SELECT text, titleLength FROM texts WHERE row = ?", [row])][0] ?? [];
    const whole = String(text ?? "");
    const body = whole.slice(whole.indexOf("\n", Number(titleLength ?? 0)) + 1);
    const lower = body.toLowerCase();
    for (const term of shownTerms(expression)) {
      const position = lower.indexOf(term);
      if (position >= 0) return cutSnippet(body, position, term.length);
    }
    return "";
  }

  private run(sql: string, bind: readonly SqlValue[]): void {
    this.prepared(sql).bind(bind).stepReset();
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

interface Place {
  readonly position: number;
  readonly length: number;
}

/** Where the first term that decides stands, or null when the text doesn't match. */
function placeOf(expression: TextExpression, positionOf: (term: string) => number, titleLength: number): Place | null {
  if (expression.type === "term") {
    const place = { position: positionOf(expression.value), length: lengthOf(expression.value) };
    return place.position > 0 && (!expression.titleOnly || isInTitle(place, titleLength)) ? place : null;
  }
  let first: Place | null = null;
  for (const child of expression.children) {
    const place = placeOf(child, positionOf, titleLength);
    if (!place && expression.type === "and") return null;
    first ??= place;
    if (place && expression.type === "or") break;
  }
  return first;
}

function isInTitle({ position, length }: Place, titleLength: number): boolean {
  return position - 1 + length <= titleLength;
}

/** The smaller, the better: notes named so, then notes that speak of it early. */
function rankOf(place: Place, titleLength: number): number {
  if (!isInTitle(place, titleLength)) return place.position - titleLength;
  if (place.position > 1) return -1;
  return place.length === titleLength ? -3 : -2;
}

/** The terms that a snippet may show. */
function* shownTerms(expression: TextExpression): Generator<string> {
  if (expression.type !== "term") for (const child of expression.children) yield* shownTerms(child);
  else if (!expression.titleOnly) yield expression.value;
}

function asciiLowerCase(text: string): string {
  return text.replace(/[A-Z]+/g, (letters) => letters.toLowerCase());
}

/** In characters, as SQLite counts. */
function lengthOf(text: string): number {
  let length = 0;
  for (const _ of text) length += 1;
  return length;
}
