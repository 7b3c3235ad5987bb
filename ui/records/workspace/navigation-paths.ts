import { renamedItem, shownPath } from "./item-identity";
import type { FloatingPaneRecord, PageParams, WorkspaceLayout } from "./layout";
import { mapTabGroups } from "./layout-tree";

/** A file or folder of the vault that has a new path. */
export interface PathMove {
  readonly from: string;
  readonly to: string;
}

/** Where a path leads after the moves: that of a moved file, or of a file inside a moved folder. */
export function movedPath(path: string, moves: readonly PathMove[]): string {
  const move = moves.find(({ from }) => path === from || path.startsWith(`${from}/`));
  return move ? move.to + path.slice(move.from.length) : path;
}

/** The same params with the path that the moves gave their file; themselves when nothing moved. */
export function rewriteParamPaths(pageId: string, params: PageParams, moves: readonly PathMove[]): PageParams {
  return shownPath(pageId, params) === null ? params : renamedItem(pageId, params, (path) => movedPath(path, moves));
}

/** Gives the params of a page that follow what it shows; themselves when nothing is to change. */
export type ParamRewrite = (pageId: string, params: PageParams) => PageParams;

/** Lets the tabs and floating panes of a layout follow what they show. The layout itself when none has to. */
export function rewriteNavigation<Layout extends Pick<WorkspaceLayout, "root" | "floats">>(
  layout: Layout,
  rewrite: ParamRewrite,
): Layout {
  const follow = <Pane extends { pageId: string; params: PageParams }>(pane: Pane): Pane => {
    const params = rewrite(pane.pageId, pane.params);
    return params === pane.params ? pane : { ...pane, params };
  };
  const root = mapTabGroups(layout.root, (group) => {
    const children = group.children.map(follow);
    return children.some((leaf, index) => leaf !== group.children[index]) ? { ...group, children } : group;
  });
  const floats: readonly FloatingPaneRecord[] = layout.floats.map(follow);
  const floatsMoved = floats.some((float, index) => float !== layout.floats[index]);
  if (!root || (root === layout.root && !floatsMoved)) return layout;
  return { ...layout, root, floats: floatsMoved ? floats : layout.floats };
}
