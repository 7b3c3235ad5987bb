/*
 * Decides whether words may go from one note into another, and words the error for when they may
 * not. `lost` compares the locked and private flags of both files, then their paths against the
 * ignore rules, and returns the first guard that the target lacks. Those rules are read again on a
 * vault reset, on the "active" phase and when the ignore file changes.
 */
import { messageOf } from "../../../../shared/error-message";
import { joinPath } from "../../../../shared/fs/paths";
import { IGNORE_FILE, IgnoreRules } from "../../../records/sync/ignore-rules";
import { notePath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import type { LinkOperations, WordGuard } from "../operations/links";

/** Words were to go where nobody agreed that they may. */
export class GuardLostError extends Error {
  override readonly name = "GuardLostError";

  constructor(readonly guard: WordGuard) {
    super(SENTENCES[guard]);
  }
}

const SENTENCES: Readonly<Record<WordGuard, string>> = {
  locked: "These words are from a locked note, and could be read there without its password.",
  private: "These words are from a private note, and others could read them there.",
  "kept-here": "These words are from a note that stays on this device, and would go to others there.",
};

/** Tells what protects words in their note. */
export class WordGuards {
  private readonly keptHere = new IgnoreRules();

  constructor(private readonly data: DataLayerInternals) {
    const reload = () => {
      this.keptHere.load(data.fs).catch((error: unknown) => {
        console.warn("What stays on this device could not be read:", messageOf(error));
      });
    };
    data.workspace.onReset(reload);
    data.phases.onChange((phase) => {
      if (phase === "active") reload();
    });
    data.index.subscribeVaultFile(IGNORE_FILE, reload);
  }

  readonly staysOnDevice = (path: string): boolean => this.keptHere.has(path);

  /**
   * Null also comes back when either file is unknown.
   */
  readonly lost: LinkOperations["guardLost"] = (from, to) => {
    const source = this.data.getFile(from);
    const target = typeof to === "string" ? this.data.getFile(to) : to;
    if (!source || !target) return null;
    const isLocked = "locked" in target && target.locked === true;
    // A locked target satisfies the private guard, too, so only an unlocked one can lose it.
    if (source.locked && !isLocked) return "locked";
    if (source.private && !target.private && !isLocked) return "private";
    // Only the folder is known of a note that isn't made yet.
    const place = "folder" in target ? joinPath(target.folder, source.filename ?? "") : notePath(target);
    // Only a move out of the ignored paths counts, not one between two of them.
    return this.keptHere.has(notePath(source)) && !this.keptHere.has(place) ? "kept-here" : null;
  };
}
