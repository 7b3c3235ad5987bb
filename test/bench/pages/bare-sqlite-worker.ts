/*
 * Answers each message with the time that SQLite took to insert its texts, to run its search, or
 * both. The database is opened at the first message, before the clock starts, and stays for later
 * ones.
 */
import sqlite3InitModule, { type Database } from "@sqlite.org/sqlite-wasm";

// What SQLite itself needs to take in texts and to find words in them, with the same three-letter parts.

let database: Database | null = null;

// The database is set after two awaits, so a second message should wait for the first answer.
self.onmessage = async ({ data }: MessageEvent<{ texts?: readonly string[]; expression?: string }>) => {
  if (!database) {
    const sqlite3 = await sqlite3InitModule();
    const pool = await sqlite3.installOpfsSAHPoolVfs({ name: "bare", directory: "/bare", clearOnInit: true });
    database = new pool.OpfsSAHPoolDb("/bare.sqlite") as unknown as Database;
    database.exec("CREATE VIRTUAL TABLE texts USING fts5(text, tokenize='trigram')");
  }
  const db = database;
  const start = performance.now();
  if (data.texts) {
    const insert = db.prepare("INSERT INTO texts(text) VALUES(?)");
    // One transaction holds up to 500 texts: 1,200 of them make three, the last with 200.
    for (let from = 0; from < data.texts.length; from += 500) {
      db.exec("BEGIN");
      for (const text of data.texts.slice(from, from + 500)) insert.bind([text]).stepReset();
      db.exec("COMMIT");
    }
    insert.finalize();
  }
  const rows = data.expression
    ? db.selectArrays("SELECT rowid, bm25(texts) FROM texts WHERE texts MATCH ? ORDER BY 2", [data.expression])
    : [];
  self.postMessage({ ms: performance.now() - start, rows });
};
