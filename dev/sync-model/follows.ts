import type { FileState, News } from "../../ui/sync/safety/file-state";

/**
 * How a file may stand once news of it were taken in, by how it stood before. The engine's README has the same table in
 * words. Where something is written in the file at the same moment, "same" is "changed", and both may be "asked".
 */
const FOLLOWS: Readonly<Record<News, Readonly<Record<FileState, readonly FileState[]>>>> = {
  text: {
    // One that was there already may have been moved or deleted since. Where others have its name, it isn't here.
    unknown: ["same", "changed", "asked", "deleted", "nameless", "unknown"],
    // "kept": whoever made it may only read. "deleted": it is one that the vault had, and has gone from here since.
    new: ["same", "changed", "asked", "nameless", "kept", "deleted"],
    same: ["same", "changed", "asked", "kept"],
    changed: ["same", "changed", "asked", "deleted", "kept"],
    deleted: ["deleted", "asked", "same", "changed"],
    displaced: ["same", "changed", "asked", "deleted", "displaced"],
    nameless: ["nameless", "same", "changed"],
    asked: ["asked", "same", "changed", "deleted"],
    kept: ["kept", "same", "changed", "asked"],
    "half-written": ["same", "changed", "asked", "kept"],
  },
  deleted: {
    // "new": the same file lies there, which came with the vault and is its owner's alone.
    unknown: ["unknown", "new"],
    new: ["new"],
    // "new": whoever deleted it didn't know of what is here, which goes up again. The rest stays if this was only an older place.
    same: ["unknown", "asked", "new", "same"],
    changed: ["unknown", "asked", "new", "changed"],
    deleted: ["unknown", "deleted"],
    displaced: ["unknown", "asked", "new", "displaced"],
    nameless: ["unknown", "nameless"],
    asked: ["asked", "unknown"],
    kept: ["kept", "unknown", "asked"],
    "half-written": ["unknown", "asked"],
  },
  // It stays as it is if its own revision has told its new place before. "unknown": a shared folder has it. "new": a server
  // that was set back doesn't know what is here, which goes up again.
  left: {
    unknown: ["unknown"],
    new: ["new"],
    same: ["same", "displaced", "unknown", "new"],
    changed: ["changed", "displaced", "unknown", "new"],
    deleted: ["deleted", "displaced", "unknown"],
    displaced: ["displaced", "unknown"],
    nameless: ["nameless", "displaced", "unknown"],
    asked: ["asked", "unknown"],
    kept: ["kept", "displaced", "unknown"],
    "half-written": ["displaced", "unknown"],
  },
  "made-private": {
    unknown: ["unknown", "new"],
    // It has another number from then on, unless it is the very one that its owner has taken back.
    new: ["unknown", "kept"],
    same: ["kept"],
    changed: ["kept"],
    deleted: ["unknown"],
    displaced: ["kept", "unknown"],
    nameless: ["unknown"],
    asked: ["kept", "unknown"],
    // "unknown": a reader has deleted theirs.
    kept: ["kept", "unknown"],
    "half-written": ["kept"],
  },
};

/** Which cells of the table the runs have reached. */
export class Reached {
  private readonly cells = new Set<string>();
  /** What has ended otherwise, and how often. */
  private readonly others = new Map<string, number>();

  readonly add = (news: News, before: FileState, after: FileState): void => {
    this.cells.add(`${news}, ${before}`);
    if (FOLLOWS[news][before].includes(after)) return;
    const cell = `${news}, ${before}: ${after}`;
    this.others.set(cell, (this.others.get(cell) ?? 0) + 1);
  };

  tell(): string {
    const all = Object.entries(FOLLOWS).flatMap(([news, states]) =>
      Object.keys(states).map((state) => `${news}, ${state}`),
    );
    const missed = all.filter((cell) => !this.cells.has(cell));
    const others = [...this.others].map(([cell, times]) => `${cell} (${times} times)`);
    return [
      `Reached ${all.length - missed.length} of ${all.length} cells of the table, not: ${missed.join("; ") || "none"}`,
      ...(others.length > 0 ? [`Not as the table has it: ${others.join("; ")}`] : []),
    ].join("\n");
  }
}
