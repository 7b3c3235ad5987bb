import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import type { LinkBinding } from "../../note/links/records";
import { VersionHistory } from "../history/version-history";
import { createVaultIndex } from "../index/vault-index";
import { createDataLayerInternals } from "./data-layer";
import type { DataLayerDeps } from "./deps";
import type { DataLayerInternals } from "./internals";
import type { FileBackedBodySession } from "./notes/body-sessions";

export { noteText } from "../index/test-index";

export interface TestVault {
  readonly fs: MemoryVaultFs;
  readonly data: DataLayerInternals;
  /** The text of a file, null where none is. */
  text(path: string): Promise<string | null>;
  /** The texts in a note's history, oldest first. */
  versions(noteId: string): Promise<string[]>;
  paths(): Promise<string[]>;
}

/** An editor that has a file open and saves nothing by itself. */
export function typedText(body: string): FileBackedBodySession & { body: string } {
  const editor = {
    body,
    getBody: () => editor.body,
    takeInFile: () => true,
    applyBody(text: string) {
      editor.body = text;
    },
    editBody(text: string) {
      editor.body = text;
    },
    onTakenIn: () => () => {},
    withPersistencePaused: <T>(work: () => Promise<T>) => work(),
  };
  return editor;
}

/** The file of link bindings of a vault that an earlier version has prepared: links go by it, not by titles. */
export function preparedBindings(...bindings: readonly LinkBinding[]): string {
  const preparation = { version: 1, generation: 1, preparedAt: "2026-05-01T10:00:00.000Z" };
  const members = Object.fromEntries(bindings.map((binding) => [binding.key, binding]));
  return JSON.stringify({ __schema: 1, __preparation: preparation, ...members });
}

/** A data layer over files in memory, started, with a clock of its own: one second for each look at it. */
export async function openTestVault(
  files: Readonly<Record<string, string>> | MemoryVaultFs = {},
  deps: Partial<DataLayerDeps> = {},
): Promise<TestVault> {
  let time = Date.parse("2026-05-01T10:00:00Z");
  const now = () => {
    time += 1000;
    return time;
  };
  const fs = files instanceof MemoryVaultFs ? files : new MemoryVaultFs(files, { now });
  let ids = 0;
  const data: DataLayerInternals = createDataLayerInternals({
    fs,
    index: createVaultIndex({
      now,
      resolveWikilink: (source, target) => data._resolveLinkedFile(source, target),
    }),
    history: new VersionHistory(fs, { now }),
    now,
    createId: () => `id-${++ids}`,
    idOfFile: async () => null,
    ...deps,
  });
  await data.init();
  const text = async (path: string) => ((await fs.stat(path)) ? new TextDecoder().decode(await fs.read(path)) : null);
  const list = async (folder: string) => {
    const found: string[] = [];
    if (!(await fs.stat(folder))) return found;
    for await (const entry of fs.walk(folder)) if (entry.kind === "file") found.push(entry.path);
    return found.sort();
  };
  return {
    fs,
    data,
    text,
    paths: () => list(""),
    versions: async (noteId) =>
      Promise.all((await list(`.quimbel/versions/${noteId}`)).map(async (p) => (await text(p))!)),
  };
}
