import type { AssistantData, ContextScope } from "../../../ui/ai/assistant/contracts";
import { queryForFolder } from "../../../ui/search/language/folder-query";
import type { FolderTreeNode } from "../../../ui/vault/index/listings";
import { narrowQuery } from "./narrow-query";

/** Something outside the shared folder was asked for. */
export class OutsideSharedFolderError extends Error {
  override readonly name = "OutsideSharedFolderError";
  readonly code = "outside-shared-folder";

  constructor() {
    super("That is outside the shared folder.");
  }
}

/** The shared folder in which a conversation stays that is about a note there. Null for all else, and a shared vault. */
export function sharedFolderOf(data: Pick<AssistantData, "ownerShareRootForNote">, scope: ContextScope): string | null {
  return (scope.type === "file" && data.ownerShareRootForNote(scope.fileId)) || null;
}

/**
 * Keeps the tools within the shared folder in which the attached note lies: others write there, and what they write must
 * not reach the rest of the vault. Gives `data` itself for a note that nobody shares.
 */
export function createSharedFolderDataProxy(data: AssistantData, scope: ContextScope): AssistantData {
  const root = sharedFolderOf(data, scope);
  if (root === null) return data;
  const isInside = (id: unknown) => typeof id === "string" && data.ownerShareRootForNote(id) === root;
  const refuse = (): never => {
    throw new OutsideSharedFolderError();
  };
  const assertInside = (id: string) => isInside(id) || refuse();
  return {
    links: data.links,
    workspaceContext: data.workspaceContext,
    get: async (id) => (isInside(id) ? data.get(id) : null),
    getCanvas: async (id) => (isInside(id) ? data.getCanvas(id) : null),
    getMetaById: (id) => (isInside(id) ? data.getMetaById(id) : null),
    resolveTitle(title) {
      const id = data.resolveTitle(title);
      return isInside(id) ? id : null;
    },
    listFiles: () => data.listFiles().filter(({ id }) => isInside(id)),
    async listFolderTree() {
      const found = findFolder((await data.listFolderTree()).children, root);
      return { children: found ? [found] : [] };
    },
    async search(query, options) {
      // The folder is asked for in the query: a limit would cut off its notes otherwise, and the total count the vault's.
      const reply = await data.search(narrowQuery(queryForFolder(root), query), options);
      return { ...reply, results: reply.results.filter(({ id }) => isInside(id)) };
    },
    async update(id, ...rest) {
      assertInside(id);
      return data.update(id, ...rest);
    },
    async putCanvas(id, ...rest) {
      assertInside(id);
      return data.putCanvas(id, ...rest);
    },
    defaultFolder: () => root,
    async create(type, fields, body, folder, source) {
      if (!isFolderInside(folder, root)) refuse();
      return data.create(type, fields, body, folder, source);
    },
    completeTaskOccurrence: async (id, source) => {
      assertInside(id);
      return data.completeTaskOccurrence(id, source);
    },
    createFolder: async () => refuse(),
    moveFiles: async () => refuse(),
    findFolderForNew(folder) {
      const known = hasSteps(folder) ? refuse() : data.findFolderForNew(folder);
      return isFolderInside(known, root) ? known : refuse();
    },
    assertMayChange(ids, operation) {
      if (operation === "move" || !ids.every(isInside)) refuse();
      data.assertMayChange(ids, operation);
    },
    saveAiAction: (action) => data.saveAiAction(action),
    // Meals and recipes have folders of their own.
    meals: {
      getRecipes: () => new Map(),
      listMeals: refuse,
      planMeal: refuse,
      previewRecipeImport: refuse,
      importRecipe: refuse,
      localizeRecipeImage: refuse,
    },
    ownerShareRootForNote: (id) => (isInside(id) ? root : null),
    foldersLinkingTo: (noteIds) => data.foldersLinkingTo(noteIds),
    isShared: () => true,
  };
}

function findFolder(folders: readonly FolderTreeNode[], path: string): FolderTreeNode | null {
  for (const folder of folders) {
    const found = folder.path === path ? folder : findFolder(folder.children, path);
    if (found) return found;
  }
  return null;
}

function isFolderInside(folder: unknown, root: string): boolean {
  if (typeof folder !== "string" || hasSteps(folder)) return false;
  return folder === root || folder.startsWith(`${root}/`);
}

/** Whether a path may lead elsewhere than it seems. */
function hasSteps(folder: string): boolean {
  return folder.split(/[/\\]/).some((part) => part === "." || part === "..");
}
