/*
 * Keeps, for each note id claimed by several files, the candidates by path, and a reverse table
 * from path to ids. Changes to an id's candidates go through one private setter, which updates
 * both tables together and drops an id left with fewer than two paths. Stored lists are checked
 * entry by entry before they take the same way in.
 */
import { isPlainObject } from "../../../shared/json/values";
import { IdBuckets } from "../../note/id-buckets";
import { canonicalPath } from "./path-rules";
import type { DuplicateNoteIdCandidate, DuplicateNoteIdEntry, NoteMeta } from "./records";

/** The files that claim a note id which others claim too. An id stays here while it has two or more of them. */
export class DuplicateIds {
  private readonly entries = new Map<string, Map<string, DuplicateNoteIdCandidate>>();
  private readonly idsByPath = new IdBuckets<string>();

  has(noteId: string): boolean {
    return this.entries.has(noteId);
  }

  list(): DuplicateNoteIdEntry[] {
    return [...this.entries].map(([id, candidates]) => ({ id, candidates: [...candidates.values()] }));
  }

  /**
   * Merges into what is already known: a path found again gets fresh data, the others stay.
   * Afterwards at most the candidate at `indexedPath` is marked as indexed.
   */
  record(noteId: string, found: readonly { meta: NoteMeta; path: string }[], indexedPath: string): void {
    const candidates = new Map(this.entries.get(noteId));
    for (const { meta, path } of found) {
      const { title, updated, type } = meta;
      const optional = { ...(updated !== undefined && { updated }), ...(meta.private && { private: true as const }) };
      candidates.set(path, { id: noteId, path, title, indexed: false, type, ...optional });
    }
    this.set(noteId, markIndexed(candidates.values(), indexedPath));
  }

  /** The ids that a file is known to claim beside others. */
  idsAt(path: string): string[] {
    return [...this.idsByPath.ids(path)];
  }

  paths(): string[] {
    return [...this.entries.values()].flatMap((candidates) => [...candidates.keys()]);
  }

  pathsOf(noteId: string): string[] {
    return [...(this.entries.get(noteId)?.keys() ?? [])];
  }

  /** A file that claims an id beside others has another path. */
  move(from: string, to: string): void {
    // `idsAt` gives a copy, which matters because `set` changes the buckets during the loop. If
    // `to` already claims the id, both candidates fall into one, so an id with just these two is
    // dropped.
    for (const id of this.idsAt(from)) {
      const candidates = [...this.entries.get(id)!.values()];
      this.set(
        id,
        candidates.map((candidate) => (candidate.path === from ? { ...candidate, path: to } : candidate)),
      );
    }
  }

  /** Forgets files, and ids that only one file claims now. Tells whether there was anything to forget. */
  forget(isGone: (path: string, noteId: string) => boolean): boolean {
    let changed = false;
    // Loops over a copy, since `set` deletes an id and adds it again at the end, where a live loop
    // would meet it once more.
    for (const [id, candidates] of [...this.entries]) {
      const kept = [...candidates.values()].filter(({ path }) => !isGone(path, id));
      if (kept.length === candidates.size) continue;
      changed = true;
      this.set(id, kept);
    }
    return changed;
  }

  clear(): void {
    this.entries.clear();
    this.idsByPath.clear();
  }

  /** Takes over a stored list, but for what is malformed in it. */
  load(stored: unknown): void {
    this.clear();
    if (!Array.isArray(stored)) return;
    for (const entry of stored) {
      if (!isPlainObject(entry) || typeof entry["id"] !== "string" || !Array.isArray(entry["candidates"])) continue;
      const id = entry["id"].trim();
      if (id !== "")
        this.set(
          id,
          entry["candidates"].flatMap((candidate) => readCandidate(id, candidate)),
        );
    }
  }

  private set(noteId: string, candidates: readonly DuplicateNoteIdCandidate[]): void {
    // Must come before the entry is replaced, because `pathsOf` reads the old paths from it.
    for (const path of this.pathsOf(noteId)) this.idsByPath.delete(path, noteId);
    const byPath = new Map(candidates.map((candidate) => [candidate.path, candidate]));
    this.entries.delete(noteId);
    // Counts distinct paths, not candidates: two for "a.md" make one, and the id is gone from both
    // tables.
    if (byPath.size < 2) return;
    this.entries.set(noteId, byPath);
    for (const path of byPath.keys()) this.idsByPath.add(path, noteId);
  }
}

function markIndexed(candidates: Iterable<DuplicateNoteIdCandidate>, path: string): DuplicateNoteIdCandidate[] {
  return [...candidates].map((candidate) => ({ ...candidate, indexed: candidate.path === path }));
}

/**
 * Gives an empty list for a malformed candidate, so that `flatMap` skips it. The id must equal the
 * trimmed one of its entry.
 */
function readCandidate(id: string, stored: unknown): DuplicateNoteIdCandidate[] {
  if (!isPlainObject(stored) || stored["id"] !== id) return [];
  const { path, title, updated, type } = stored;
  if (typeof path !== "string" || typeof title !== "string" || canonicalPath(path) === "") return [];
  return [
    {
      id,
      path: canonicalPath(path),
      title,
      indexed: stored["indexed"] === true,
      ...(typeof updated === "string" && { updated }),
      ...(typeof type === "string" && { type }),
      ...(stored["private"] === true && { private: true as const }),
    },
  ];
}
