import { folderOf, isInFolder, joinPath, normalizeVaultPath } from "../../../shared/fs/paths";
import type { AssistantData } from "../../../ui/ai/assistant/contracts";
import { localizeRecipeImage } from "../../../ui/meals/import/recipe-images";
import { aiResultSource } from "../../../ui/records/ai/actions";
import { searchVault } from "../../../ui/search/engine/search-vault";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import { refusalOfChange } from "../../../ui/vault/data-layer/workspace/workspace-policies";
import { notePath } from "../../../ui/vault/index/path-rules";
import { isTemplate } from "../../../ui/vault/index/templates";
import { carryChange } from "./carry-change";
import { spokenType, withTypeNames } from "./type-names";

/** Models write line feeds alone. The data layer gives a file the line ends back that it had. */
function withLineFeeds(text: string): string {
  return text.replace(/\r\n?/g, "\n");
}

function tryToCarry(...texts: Parameters<typeof carryChange>): string | undefined {
  try {
    return carryChange(...texts);
  } catch {
    return undefined;
  }
}

/**
 * The open vault for the assistant's tools. What is private or locked isn't there for them, whatever they ask.
 * `sharedFolders` gives the folders in which others write, too.
 */
export function createVaultAssistantData(vault: VaultDataLayer, sharedFolders: () => readonly string[]): AssistantData {
  const readable = (noteId: string) => {
    const meta = vault.getFile(noteId);
    return meta && vault.mayRead(meta, "assistant") ? meta : null;
  };
  const assertReadable = (noteId: string) => {
    if (!readable(noteId)) throw new Error(`Note not found: ${noteId}`);
  };
  /**
   * Keeps a note as it was and as it is after a write, so that undo leaves what else is written in it. `madeOf` tells what
   * the write alone made of the earlier text: somebody may type all the while.
   */
  const change = async <T>(
    noteId: string,
    source: string,
    write: () => Promise<T>,
    madeOf: (before: string) => string | undefined = () => undefined,
  ): Promise<T> => {
    const before = await vault.keepPresentVersion(noteId, source);
    let made: string | undefined;
    try {
      const written = await write();
      // What was refused has made nothing.
      made = madeOf(before);
      return written;
    } finally {
      // Without it, undo brings the whole earlier text back.
      await vault.keepPresentVersion(noteId, aiResultSource(source), made).catch(() => {});
    }
  };
  return {
    links: vault,
    workspaceContext: vault.workspaceContext,
    async get(noteId) {
      if (!readable(noteId)) return null;
      const note = await vault.get(noteId);
      if (!note || note.private) return null;
      // What is being typed may not be in the file yet.
      const content = withLineFeeds(vault.getOpenBody(noteId) ?? note.content);
      return { ...note, type: spokenType({ ...note, custom: note.customProperties }), content };
    },
    getMetaById: readable,
    listFiles: () => vault.listFiles().filter((meta) => vault.mayRead(meta, "assistant")),
    resolveTitle(title) {
      const id = vault.resolveTitle(title);
      return id !== null && readable(id) ? id : null;
    },
    listFolderTree: () => vault.listFolderTree(),
    async search(query, options) {
      const reply = await searchVault(withTypeNames(query), {
        ...options,
        includePrivate: false,
        workspaceScope: { dataLayer: vault },
      });
      // Locked notes are found by their titles.
      const results = reply.results.filter(({ id }) => !vault.getFile(id) || readable(id));
      return { ...reply, results, total: reply.total - (reply.results.length - results.length) };
    },
    async getCanvas(noteId) {
      return readable(noteId) ? vault.getCanvas(noteId) : null;
    },

    defaultFolder: (type) => vault.getSubdirForType(type),
    create: (type, fields, body, folder, source) => vault.create(type, fields, body, folder, source),
    async update(given, { title, fields, body: reviseBody }, source) {
      let [base, next] = ["", ""];
      const body =
        reviseBody &&
        ((current: string) => {
          base = withLineFeeds(current);
          next = reviseBody(base);
          return next;
        });
      assertReadable(given);
      const noteId = await vault.ensureId(given);
      const write = async () => {
        if (fields || body) {
          await vault.reviseNote(noteId, source, (current, frontmatter) => ({
            ...(fields && { fields: fields(frontmatter) }),
            ...(body && { body: body(current) }),
          }));
        }
        if (title !== undefined) await vault.update(noteId, { title }, undefined, source, source);
        return noteId;
      };
      return change(noteId, source, write, (before) => tryToCarry(base, next, withLineFeeds(before)));
    },
    async putCanvas(noteId, revise, source) {
      assertReadable(noteId);
      let written: unknown = null;
      const note = (stored: unknown) => {
        written = revise(stored);
        return written;
      };
      await vault.reviseCanvas(noteId, note, { source });
      await vault.keepCanvasVersion(noteId, written, { source: aiResultSource(source) }).catch(() => {});
    },
    async completeTaskOccurrence(noteId, source) {
      assertReadable(noteId);
      const write = () => vault.completeTaskOccurrence(noteId, { source });
      // Only the header changes: whatever the text has besides was typed meanwhile.
      return change(noteId, source, write, (before) => before);
    },
    createFolder: (folder) => vault.createFolder(folder),
    async moveFiles(noteIds, folder) {
      noteIds.forEach(assertReadable);
      return vault.moveFiles(noteIds, folder);
    },
    findFolderForNew: (folder) => vault.findFolderForNew(folder),
    assertMayChange(noteIds, operation) {
      for (const noteId of noteIds) {
        const file = vault.getFile(noteId);
        const refusal = file && refusalOfChange(vault.workspacePolicy, notePath(file), operation);
        if (refusal) throw new Error(refusal);
      }
    },
    saveAiAction: (action) => vault.saveAiAction(action),
    meals: {
      getRecipes() {
        const recipes = vault
          .listFilesOfType("recipe")
          .filter((meta) => !isTemplate(meta) && vault.mayRead(meta, "assistant"));
        return new Map(recipes.map((recipe) => [recipe.id, recipe]));
      },
      listMeals: (range) => vault.listMeals(range).filter(({ id }) => readable(id)),
      planMeal: (...args) => vault.planMeal(...args),
      previewRecipeImport: (...args) => vault.previewRecipeImport(...args),
      importRecipe: (...args) => vault.importRecipe(...args),
      localizeRecipeImage: (draft) => localizeRecipeImage(draft, { data: vault }),
    },
    ownerShareRootForNote(noteId) {
      const file = vault.getFile(noteId);
      return (file && sharedFolders().find((folder) => isInFolder(file.subdir, folder))) ?? null;
    },
    async foldersLinkingTo(noteIds) {
      const files = noteIds.flatMap((id) => vault.getFile(id) ?? []);
      const { rows, hasMore, status } = await vault.getFileReferences(
        files.flatMap((file) => [
          { kind: "note", id: file.id },
          { kind: "path", path: notePath(file) },
        ]),
      );
      return hasMore || status.state !== "ready" ? null : rows.map(({ source }) => folderOf(source.ownerPath));
    },
    isShared(folder) {
      const shared = sharedFolders();
      if (folder === undefined) return shared.length > 0;
      // The vault takes other letter case for the folder that is there.
      const path = normalizeVaultPath(folder).toLowerCase();
      return shared.some((root) => isInFolder(path, root.toLowerCase()));
    },
  };
}

/** Finds notes that are there, but not for the assistant. */
export function createHiddenNoteLookup(
  vault: Pick<VaultDataLayer, "getFile" | "mayRead">,
): (noteId: string) => { readonly title: string } | null {
  return (noteId) => {
    const file = vault.getFile(noteId);
    return file && !vault.mayRead(file, "assistant") ? { title: file.title } : null;
  };
}

/** What a note is called among all: with its folder, where others have its title. */
export function distinctTitle(
  vault: Pick<VaultDataLayer, "getFile" | "resolveAllForTitle">,
  noteId: string,
): string | undefined {
  const file = vault.getFile(noteId);
  const isAlone = file && vault.resolveAllForTitle(file.title).length <= 1;
  return isAlone ? file.title : file ? joinPath(file.subdir, file.title) : undefined;
}

/** The vault for a conversation that sees nothing of it, and only adds to it. */
export function webOnlyData(data: AssistantData): AssistantData {
  const refuse = (): never => {
    throw new Error("Existing files can't be reached in web-only mode.");
  };
  return {
    links: data.links,
    workspaceContext: data.workspaceContext,
    defaultFolder: (type) => data.defaultFolder(type),
    create: (...args) => data.create(...args),
    saveAiAction: (action) => data.saveAiAction(action),
    meals: { ...data.meals, getRecipes: () => new Map(), listMeals: refuse, planMeal: refuse },
    get: async () => refuse(),
    getMetaById: () => null,
    listFiles: () => [],
    resolveTitle: () => null,
    listFolderTree: async () => refuse(),
    search: async () => refuse(),
    getCanvas: async () => refuse(),
    update: async () => refuse(),
    putCanvas: async () => refuse(),
    completeTaskOccurrence: async () => refuse(),
    createFolder: async () => refuse(),
    moveFiles: async () => refuse(),
    findFolderForNew: (folder) => data.findFolderForNew(folder),
    assertMayChange: refuse,
    ownerShareRootForNote: () => null,
    foldersLinkingTo: async () => refuse(),
    isShared: (folder) => data.isShared(folder),
  };
}
