import { folderOf, isInFolder } from "../../../../shared/fs/paths";
import { Slices } from "../../../../shared/slices";
import { IGNORE_FILE, IgnoreRules, withoutRule, withoutRulesFor, withRule } from "../../../records/sync/ignore-rules";
import { notePath } from "../../index/path-rules";
import { pathAfterMoves } from "../../references/repair-plan";
import type { DataLayerInternals } from "../internals";
import type { FileFollower, FileMove } from "../operations/file-operations";
import { readOrNull } from "../writing/vault-documents";

interface KeptHere extends FileMove {
  /** The rule that keeps it here in its new place. */
  readonly rule: string;
}

/**
 * What a vault keeps on this device stays here when its folder gets another name or place. The rule for that has to be there, and
 * sync has to know it, before the folder moves: it would be sent at once. To be planned last: whoever fails calls the move off.
 */
export function keptHereFollower(data: DataLayerInternals): FileFollower<{ readonly kept: readonly KeptHere[] }> {
  const revise = async (change: (text: string) => string) => {
    await data.reviseDocument(IGNORE_FILE, (bytes) => {
      const text = new TextDecoder().decode(bytes ?? undefined);
      const next = change(text);
      return { bytes: next === text ? null : new TextEncoder().encode(next), value: undefined };
    });
    await data.syncHook?.takeIgnoreRules?.();
  };
  return {
    name: "kept-here",
    async plan({ moves }) {
      const moved = moves.filter(({ from, to }) => from !== to);
      const rules = moved.length > 0 && data.workspace.isPersonal ? await readOrNull(data.fs, IGNORE_FILE) : null;
      if (!rules) return null;
      const kept = await findKept(data, new TextDecoder().decode(rules), moved);
      if (kept.length === 0) return null;
      await revise((text) => kept.reduce((all, { rule, from }) => withRule(all, rule, from), text));
      return { kept };
    },
    async apply({ moves }, { kept }) {
      const paths = listPaths(data);
      const isAnythingThere = (matches: (path: string) => boolean) => paths.some(matches);
      await revise((text) =>
        kept.reduce(
          (all, { rule, from, to }) =>
            pathAfterMoves(from, moves) === to ? withoutRulesFor(all, from, isAnythingThere) : withoutRule(all, rule),
          text,
        ),
      );
    },
  };
}

/**
 * The outermost of what is kept here in these folders, or with them, and would not be in its new place. A file that is moved out
 * of a folder leaves what keeps that here.
 */
async function findKept(
  data: DataLayerInternals,
  text: string,
  moved: readonly FileMove[],
): Promise<readonly KeptHere[]> {
  const rules = new IgnoreRules();
  rules.take(text);
  const slices = new Slices();
  const folders = new Set(data.index.listFolders());
  const kept = new Map<string, KeptHere>();
  const movedFolders = moved.filter(({ from }) => folders.has(from));
  const isNamed = (path: string) => withoutRulesFor(text, path, () => false) !== text;
  const inside = [
    ...moved.flatMap(({ from }) => (!folders.has(from) && isNamed(from) ? [from] : [])),
    ...(movedFolders.length === 0
      ? []
      : listPaths(data).filter((path) => movedFolders.some(({ from }) => isInFolder(path, from)))),
  ];
  // A folder comes before what lies in it.
  for (const path of inside.sort((a, b) => a.length - b.length)) {
    if (slices.due()) await slices.rest();
    const isCovered = moved.every(({ from }) => from !== path) && rules.has(folderOf(path));
    const to = pathAfterMoves(path, moved);
    if (isCovered || !rules.has(path) || rules.has(to)) continue;
    kept.set(path, { from: path, to, rule: `/${to}${folders.has(path) ? "/" : ""}` });
  }
  return [...kept.values()];
}

function listPaths({ index }: DataLayerInternals): string[] {
  const assets = index.listAssetMeta().map(({ path }) => path);
  return [
    ...index.listFolders(),
    ...index.listNoteMeta().map(notePath),
    ...index.listBareFiles().map(notePath),
    ...assets,
  ];
}
