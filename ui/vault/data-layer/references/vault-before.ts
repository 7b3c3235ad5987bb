/*
 * Lets references be resolved as they were before files moved. The context it builds takes an old
 * path, follows it forward with after(), asks the present context and brings what that finds back
 * with before(). recordOf() puts a record at its old place and resolves its references in that
 * context.
 */
import { isInFolder, splitPath } from "../../../../shared/fs/paths";
import { chooseByFolder } from "../../index/asset-table";
import { isNotePath } from "../../index/path-rules";
import type { ReferenceResolutionContext } from "../../references/ports";
import type { ReferenceSourceRecord } from "../../references/records";
import { orderMoves, pathAfterMoves } from "../../references/repair-plan";
import { resolveRecordReferences } from "../../references/resolve-target";
import type { FileMove } from "../operations/moves";

/** The vault as it was before some moves, of which each follows the ones before it. */
export class VaultBefore {
  /**
   * Last moves first, each turned round: A to B and then B to C become C to B and then B to A.
   */
  private readonly undone: readonly (readonly FileMove[])[];
  private readonly context: ReferenceResolutionContext;

  constructor(
    now: ReferenceResolutionContext,
    private readonly moves: readonly (readonly FileMove[])[],
  ) {
    this.undone = [...moves].reverse().map((each) => orderMoves(each.map(({ from, to }) => ({ from: to, to: from }))));
    this.context = {
      ...now,
      exists: (path) => {
        const present = this.after(path);
        // After a move from a.png to b.png, a.png existed because b.png does now. b.png itself
        // didn't: nothing moves it on, yet it leads back to a.png.
        return now.exists(present) && (present !== path || this.before(path) === path);
      },
      findInAnyCase: (path) => {
        // Gives moved paths their old spelling, since moves are matched by it. With a move from
        // img, IMG/b.png becomes img/b.png.
        const spelled = moves.flat().reduce((each, { from }) => {
          return isInFolder(each.toLowerCase(), from.toLowerCase()) ? from + each.slice(from.length) : each;
        }, path);
        if (this.context.exists(spelled)) return spelled;
        const present = now.findInAnyCase?.(this.after(spelled)) ?? null;
        return present && this.before(present);
      },
      assetCandidates: (reference) => {
        const { filename } = splitPath(reference);
        const renamed = moves
          .flat()
          .filter(({ from }) => isNamed(from, filename) && !isNotePath(from) && this.context.exists(from));
        // The present context only knows files by today's names. Those that had this name before a
        // move are added from the moves.
        const known = [
          ...now.assetCandidates(filename).map((path) => this.before(path)),
          ...renamed.map(({ from }) => from),
        ];
        // A file may come from both lists, and one that bears the name today may have had another
        // one then.
        return chooseByFolder(
          [...new Set(known)].filter((path) => isNamed(path, filename)),
          reference,
        );
      },
    };
  }

  recordOf(record: ReferenceSourceRecord): ReferenceSourceRecord {
    const { source } = record;
    const past = {
      ...record,
      source: { ...source, path: this.before(source.path), ownerPath: this.before(source.ownerPath) },
    };
    // If resolving gives nothing, the record still gets its old paths and keeps its references as
    // they were.
    return resolveRecordReferences(past, this.context) ?? past;
  }

  private before(path: string): string {
    return this.undone.reduce(pathAfterMoves, path);
  }

  private after(path: string): string {
    return this.moves.reduce(pathAfterMoves, path);
  }
}

function isNamed(path: string, filename: string): boolean {
  return splitPath(path).filename.toLowerCase() === filename.toLowerCase();
}
