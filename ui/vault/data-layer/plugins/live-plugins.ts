/*
 * Keeps live plug-ins as files of the vault and hands out the operations that read, change,
 * restore and delete them. Creating, updating and restoring share one path: the operation supplies
 * a function that turns the current bundle into the next or into a refusal, and the store runs it
 * under a lock on the bundle's path, keeps the replaced bundle and has the new one written. Two
 * JSON documents stand beside the bundles, one with the revision that last ran and one with the
 * enabled intents. Both maps belong to the caller: bytes about to be written are noted in one,
 * synced bytes are looked up in the other.
 */
import { isMissingEntryError } from "../../../../shared/fs/errors";
import { folderOf } from "../../../../shared/fs/paths";
import type { VaultFsEntry } from "../../../../shared/fs/types";
import { asPlainObject, isPlainObject, type PlainObject } from "../../../../shared/json/values";
import { ownValue } from "../../../note/properties/plain-data";
import {
  type LiveEnabledIntents,
  parseLiveEnabledIntentState,
  writeLiveEnabledIntents,
} from "../../../records/live-plugins/enabled-intent";
import { LIVE_BUNDLE_FILE, PLUGIN_FOLDER } from "../../../records/plugin-api/constants";
import { PLUGIN_LIMITS } from "../../../records/plugin-api/limits";
import {
  applyLivePluginPatch,
  createLivePluginBundle,
  decodeLivePluginBundle,
  encodeLivePluginBundle,
  type LivePluginBundle,
} from "../../../records/plugin-api/live-bundle";
import { LivePluginContractError, type LivePluginProvenance } from "../../../records/plugin-api/live-content";
import { summarizeLivePluginRevision } from "../../../records/plugin-api/live-records";
import { isCanonicalPluginId, isSha256Revision } from "../../../records/plugin-api/text-rules";
import type { DataLayerInternals } from "../internals";
import type {
  LivePluginAuthor,
  LivePluginChange,
  LivePluginDeletion,
  LivePluginOperations,
} from "../operations/live-plugins";
import { LIVE_PLUGIN_INTENTS_PATH, PLUGIN_REVISIONS_FOLDER, WORKING_PLUGINS_PATH } from "../vault-files";
import { isPlainFile } from "../writing/file-comparison";
import { ifStill, untilReplaced } from "../writing/replacing";
import { readOrNull, reviseInTurn, updateDocument } from "../writing/vault-documents";
import { assertPersonal } from "./stored-data";

/** What is asked of a live plug-in can't be done. */
export class LivePluginStoreError extends Error {
  override readonly name = "LivePluginStoreError";

  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

const YOU: LivePluginAuthor = { authorKind: "user", actorId: "local-user" };
/**
 * Takes only a name of 64 lowercase hex digits and captures it without folder or ending. Files
 * with other names are passed over in listing, trimming and deleting.
 */
const REVISION_FILE = /\/([0-9a-f]{64})\.json$/;

const bundlePathOf = (pluginId: string) => `${PLUGIN_FOLDER}/${pluginId}/${LIVE_BUNDLE_FILE}`;
/**
 * Drops the prefix, so "sha256:ab12…" is looked for as "ab12….json". listRevisions puts the prefix
 * back when it goes from file names to revisions.
 */
const revisionPathOf = (pluginId: string, revision: string) =>
  `${PLUGIN_REVISIONS_FOLDER}/${pluginId}/${revision.slice("sha256:".length)}.json`;

/** What a change makes of the plug-in that is there: its next revision, or why there is none. */
type Next = (current: LivePluginBundle | null) => Promise<LivePluginBundle | LivePluginChange>;

/**
 * Plug-ins that are scripts of the vault. Each is one file; what it replaces is kept as a file of its own, named by its
 * revision, so that it can be taken back.
 */
export function livePluginStore(
  data: DataLayerInternals,
  synced: ReadonlyMap<string, Uint8Array>,
  written: Map<string, Uint8Array>,
): Omit<LivePluginOperations, "onLivePluginEnabledIntentChange"> {
  const store = new LivePluginStore(data, written);
  return {
    readLivePlugin: (pluginId) => store.read(pluginId),
    readLivePluginRevision: (pluginId, revision) => store.readRevision(pluginId, revision),
    listLivePluginRevisions: (pluginId) => store.listRevisions(pluginId),
    createLivePlugin: ({ pluginId, content }, author = YOU) =>
      store.change(pluginId, "created", async (current) => {
        if (current) return { status: "already-exists", actualRevision: current.revision };
        // A package is somebody else's, whatever it is called.
        if (await data.fs.stat(`${PLUGIN_FOLDER}/${pluginId}/manifest.json`)) {
          return { status: "already-exists", actualRevision: null };
        }
        const provenance = provenanceOf(author, "create");
        return createLivePluginBundle({ pluginId, content, parentRevision: null, provenance });
      }),
    updateLivePlugin: ({ pluginId, expectedRevision, patch }, author = YOU) =>
      store.change(pluginId, "updated", async (current) => {
        // refuseOthers answers "not-found" for null, so past it there is a current bundle and the
        // assertion on current holds.
        const refused = refuseOthers(current, expectedRevision);
        return (
          refused ?? applyLivePluginPatch({ current: current!, patch, provenance: provenanceOf(author, "update") })
        );
      }),
    restoreLivePlugin: ({ pluginId, expectedRevision, revision }, author = YOU) =>
      store.change(pluginId, "restored", async (current) => {
        const refused = refuseOthers(current, expectedRevision);
        if (refused) return refused;
        const stored = await store.readRevision(pluginId, revision);
        if (!stored) {
          const message = "The requested live plugin revision is unavailable.";
          throw new LivePluginStoreError("live-plugin.revision-not-found", message);
        }
        const { manifest, javascript, css, settingsSchema } = stored;
        // Only the content is taken over. Revision, parent and provenance are made anew, with the
        // current revision as parent, so the history grows by one: after 1, 2 and a return to 1
        // there are three revisions.
        const content = { manifest, javascript, css, ...(settingsSchema && { settingsSchema }) };
        const provenance = provenanceOf(author, "restore");
        return createLivePluginBundle({ pluginId, content, parentRevision: current!.revision, provenance });
      }),
    keepLivePluginRevision: (bundle) => store.keepRevision(bundle),
    rememberWorkingLivePlugin: (pluginId, revision) => store.setWorking(pluginId, revision),
    // With no synced bytes for the path, decode gives null and the answer is false.
    cameLivePluginWithSync: async (pluginId, revision) =>
      (await store.decode(pluginId, synced.get(bundlePathOf(pluginId)) ?? null))?.revision === revision,
    async deleteLivePlugin({ pluginId, expectedRevision }) {
      const answer = await store.remove(pluginId, expectedRevision);
      if (answer.status !== "deleted") return answer;
      // The plug-in has gone, whether or not the wish for it can go too.
      await changeIntent(data, pluginId, null).catch((error: unknown) => {
        console.warn(`[vault] what was wanted of the plug-in ${pluginId} stays in the vault:`, error);
      });
      return answer;
    },
    async getLivePluginEnabledIntents() {
      assertPersonal(data);
      return readIntents((await data._readJson<PlainObject>(LIVE_PLUGIN_INTENTS_PATH, {})) as PlainObject);
    },
    setLivePluginEnabledIntent: ({ pluginId, enabledIntent }) => changeIntent(data, pluginId, enabledIntent),
  };
}

/**
 * Null from the parser is an error and not an empty state. changeIntent reads through here before
 * it writes, so a document that can't be understood, such as one with schemaVersion 2, stays as it
 * is.
 */
function readIntents(document: PlainObject): LiveEnabledIntents {
  const intents = isPlainObject(document) ? parseLiveEnabledIntentState(document) : null;
  if (intents) return intents;
  const message = "Live plugin intent state must be a strict bounded versioned object.";
  throw new LivePluginStoreError("live-plugin.state-corrupt", message);
}

/** With null, nothing more is said of the plug-in. */
async function changeIntent(data: DataLayerInternals, pluginId: string, intent: boolean | null): Promise<void> {
  assertPersonal(data);
  if (!isCanonicalPluginId(pluginId)) {
    throw new LivePluginStoreError("live-plugin.invalid-request", "Invalid live plugin enabled intent.");
  }
  await updateDocument(data, LIVE_PLUGIN_INTENTS_PATH, (document) => {
    const intents = new Map(readIntents(document));
    // A missing entry counts as null, so clearing what isn't there writes nothing. False is a
    // value of its own: setting it where there was no entry is a change.
    if ((intents.get(pluginId) ?? null) === intent) return { changed: false, value: undefined };
    if (intent === null) intents.delete(pluginId);
    else intents.set(pluginId, intent);
    writeLiveEnabledIntents(document, intents);
    return { changed: true, value: undefined };
  });
}

function provenanceOf(author: LivePluginAuthor, operation: LivePluginProvenance["operation"]): LivePluginProvenance {
  return { schemaVersion: 1, ...author, authoredAt: new Date().toISOString(), operation };
}

/** Whoever changes a plug-in has seen the revision that is there. */
function refuseOthers(
  current: LivePluginBundle | null,
  expectedRevision: string,
): Extract<LivePluginChange, { readonly status: "not-found" | "stale" }> | null {
  if (!current) return { status: "not-found" };
  if (current.revision === expectedRevision) return null;
  return { status: "stale", expectedRevision, actualRevision: current.revision };
}

/**
 * Does the file work behind the operations. The bundle in place has no revision file until it is
 * replaced or kept on request, which is why readRevision and listRevisions look in both places.
 */
class LivePluginStore {
  constructor(
    private readonly data: DataLayerInternals,
    private readonly written: Map<string, Uint8Array>,
  ) {}

  private assertId(pluginId: unknown): void {
    assertPersonal(this.data);
    if (isCanonicalPluginId(pluginId)) return;
    throw new LivePluginStoreError("live-plugin.invalid-request", "Invalid live plugin ID.");
  }

  async read(pluginId: string): Promise<LivePluginBundle | null> {
    this.assertId(pluginId);
    return this.decode(pluginId, await this.readFile(bundlePathOf(pluginId)));
  }

  /** A larger file than there can be isn't read at all. */
  private async readFile(path: string): Promise<Uint8Array | null> {
    // Null means there is no file; a folder or anything else that isn't a plain file throws. Kept
    // revisions are read here too, under the same limit as bundles.
    const stat = await this.data.fs.stat(path);
    if (!stat) return null;
    if (!isPlainFile(stat)) {
      throw new LivePluginStoreError("live-plugin.invalid-request", "Live plugin content must be an ordinary file.");
    }
    return this.data.fs.readBounded(path, PLUGIN_LIMITS.liveBundleBytes);
  }

  /**
   * Three outcomes have to be told apart: no bytes give null, bytes that are no bundle throw from
   * the decoder, and a whole bundle with another ID throws a LivePluginStoreError. revisionIn
   * relies on the difference.
   */
  async decode(pluginId: string, bytes: Uint8Array | null): Promise<LivePluginBundle | null> {
    if (!bytes) return null;
    const bundle = await decodeLivePluginBundle(bytes);
    if (bundle.pluginId === pluginId) return bundle;
    const message = "Live plugin file identity does not match its canonical package directory.";
    throw new LivePluginStoreError("live-plugin.invalid-request", message);
  }

  async readRevision(pluginId: string, revision: string): Promise<LivePluginBundle | null> {
    this.assertId(pluginId);
    // Checked before the path is built, because revisionPathOf cuts off the prefix without looking
    // at it.
    if (!isSha256Revision(revision)) {
      throw new LivePluginStoreError("live-plugin.invalid-request", "Invalid live plugin revision request.");
    }
    const stored = await this.decode(pluginId, await this.readFile(revisionPathOf(pluginId, revision)));
    // Without a kept file the revision may still be the one in place. A kept file that is damaged
    // throws and doesn't lead here.
    if (!stored) {
      const current = await this.read(pluginId);
      return current?.revision === revision ? current : null;
    }
    if (stored.revision === revision) return stored;
    const message = "Stored live revision content does not match its content address.";
    throw new LivePluginStoreError("live-plugin.revision-collision", message);
  }

  async listRevisions(pluginId: string): ReturnType<LivePluginOperations["listLivePluginRevisions"]> {
    const current = await this.read(pluginId);
    const files = await this.revisionFiles(`${PLUGIN_REVISIONS_FOLDER}/${pluginId}`);
    const names = files.flatMap(({ path }) => REVISION_FILE.exec(path)?.[1] ?? []);
    // One that is damaged can't be taken back, and stands in the way of no other.
    const read = names.map((name) => this.readRevision(pluginId, `sha256:${name}`).catch(() => null));
    const bundles = [current, ...(await Promise.all(read))].filter((bundle) => bundle !== null);
    const working = (await this.readWorking())[pluginId];
    // Keyed by revision, so a bundle that is both in place and kept is listed once.
    const summaries = new Map(
      bundles.map((bundle) => {
        const { revision } = bundle;
        return [revision, { ...summarizeLivePluginRevision(bundle), ranLast: revision === working }];
      }),
    );
    return [...summaries.values()].sort((a, b) => Date.parse(b.authoredAt) - Date.parse(a.authoredAt));
  }

  /** Puts the next revision in the place of the one that is there, which is kept. */
  change(pluginId: string, status: "created" | "updated" | "restored", next: Next): Promise<LivePluginChange> {
    // This isn't an async function, so a bad ID throws at the call and doesn't come as a rejected
    // promise.
    this.assertId(pluginId);
    const path = bundlePathOf(pluginId);
    const { data } = this;
    return data._lockedVaultConfigWrite(path, async () => {
      const read = () => this.readFile(path);
      const { value } = await reviseInTurn<LivePluginChange>(
        data,
        path,
        async (bytes) => {
          const current = await this.decode(pluginId, bytes);
          const bundle = await next(current);
          // Bundles are told from refusals by a "revision" field at the top, so no refusal may
          // have one. Null bytes mean there is nothing to write.
          if (!("revision" in bundle)) return { bytes: null, value: bundle };
          // The old bundle is stored before the new bytes are handed over. If a later step fails,
          // there is one copy too many; the other way round, the replaced bundle could be lost.
          if (current) await this.keepRevision(current);
          const previousRevision = current?.revision ?? null;
          const encoded = encodeLivePluginBundle(bundle);
          // Before the file is there, and sync sees it.
          this.written.set(path, encoded);
          return { bytes: encoded, value: { status, bundle, previousRevision } };
        },
        read,
      );
      return value;
    });
  }

  async keepRevision(bundle: LivePluginBundle): Promise<void> {
    this.assertId(bundle.pluginId);
    const { data } = this;
    const path = revisionPathOf(bundle.pluginId, bundle.revision);
    const bytes = encodeLivePluginBundle(bundle);
    // The name comes from the content, so a file that is there already isn't written again and
    // keeps its time of modification, by which forgetOldRevisions ranks.
    if (!(await data.fs.stat(path))) {
      await data.fs.mkdir(path.slice(0, path.lastIndexOf("/")));
      await data._mutateSynced([path], () => data.fs.write(path, bytes));
    }
    await this.forgetOldRevisions();
  }

  /** With null, none of the plug-in's revisions is to stay. */
  async setWorking(pluginId: string, revision: string | null): Promise<void> {
    this.assertId(pluginId);
    await updateDocument(this.data, WORKING_PLUGINS_PATH, (document) => {
      if ((ownValue(document, pluginId) ?? null) === revision) return { changed: false, value: undefined };
      if (revision === null) delete document[pluginId];
      else document[pluginId] = revision;
      return { changed: true, value: undefined };
    });
  }

  /** By plug-in, what last ran of it. */
  private async readWorking(): Promise<PlainObject> {
    // If the document can't be read, no revision counts as the one that last ran.
    return asPlainObject(await this.data._readJson<unknown>(WORKING_PLUGINS_PATH, {}).catch(() => ({})));
  }

  /** So many of each plug-in stay, the newest, and what last ran. Where not all fit, those with the most lose theirs. */
  private async forgetOldRevisions(): Promise<void> {
    const { liveRevisionRecentItems, liveRevisionVaultBytes } = PLUGIN_LIMITS;
    const working = Object.entries(await this.readWorking());
    // These are set aside before ranking: they take no rank and nothing from the byte budget.
    const staying = new Set(working.map(([id, revision]) => revisionPathOf(id, String(revision))));
    const all = await this.revisionFiles(PLUGIN_REVISIONS_FOLDER);
    const newest = all.filter(({ path }) => !staying.has(path)).sort((a, b) => b.modifiedAt - a.modifiedAt);
    const counts = new Map<string, number>();
    // The list runs newest first, so the newest file of each folder gets rank 0, the next 1, and
    // so on. A plug-in with many changes can't push out another by rank.
    const ranked = newest.map((file) => {
      const folder = folderOf(file.path);
      const rank = counts.get(folder) ?? 0;
      counts.set(folder, rank + 1);
      return { ...file, rank };
    });
    let left = liveRevisionVaultBytes;
    // Sorted by rank, the newest file of each plug-in claims space before the second newest of
    // any. With 100 bytes and files of 30, one of "quiet" and three of "busy", rank 0 takes 60 and
    // rank 1 of "busy" takes 30; its rank 2 finds 10 left and goes. The filter counts as it runs,
    // so it has to follow the sort; true means delete, and only a file that stays lowers the
    // budget.
    const old = ranked
      .sort((a, b) => a.rank - b.rank)
      .filter(({ size, rank }) => {
        if (rank >= liveRevisionRecentItems || size > left) return true;
        left -= size;
        return false;
      });
    await this.deleteFiles(old.map(({ path }) => path));
  }

  private async revisionFiles(folder: string): Promise<VaultFsEntry[]> {
    const files: VaultFsEntry[] = [];
    try {
      for await (const entry of this.data.fs.list(folder, { recursive: true })) {
        if (entry.kind === "file" && REVISION_FILE.test(entry.path)) files.push(entry);
      }
    } catch (error) {
      // A folder that isn't there holds no revisions, as before the first replacement. Other
      // failures are passed on, so that a list cut short isn't taken for a full one.
      if (!isMissingEntryError(error)) throw error;
    }
    return files;
  }

  private async deleteFiles(paths: readonly string[]): Promise<void> {
    const { fs } = this.data;
    if (paths.length === 0) return;
    await this.data._mutateSynced([...paths].sort(), async () => {
      for (const path of paths) await fs.delete(path);
    });
  }

  private async revisionIn(pluginId: string, bytes: Uint8Array): Promise<string | null> {
    try {
      return (await this.decode(pluginId, bytes))?.revision ?? null;
    } catch (error) {
      // Damaged bytes have no revision, and null then matches a request with null. A bundle of
      // another plug-in throws a different error, which is passed on, so that file isn't deleted
      // here.
      if (error instanceof LivePluginContractError) return null;
      throw error;
    }
  }

  /** What it stored stays, as that of any plug-in. */
  remove(pluginId: string, expectedRevision: string | null): Promise<LivePluginDeletion> {
    this.assertId(pluginId);
    const path = bundlePathOf(pluginId);
    const { data } = this;
    return data._lockedVaultConfigWrite(path, async () => {
      const answer = await untilReplaced<LivePluginDeletion>(path, async () => {
        // Read without the size limit of readFile, so that an oversized file can be deleted as
        // well.
        const bytes = await readOrNull(data.fs, path);
        if (!bytes) return { status: "not-found" };
        const actualRevision = await this.revisionIn(pluginId, bytes);
        if (actualRevision !== expectedRevision) return { status: "stale", expectedRevision, actualRevision };
        const condition = await ifStill(bytes);
        await data._mutateSynced([path], () => data.fs.delete(path, condition));
        return { status: "deleted", previousRevision: expectedRevision };
      });
      if (answer.status !== "deleted") return answer;
      // The bundle goes first. If a later step fails, revisions may remain without a plug-in; the
      // other way round, a plug-in could remain without its history.
      const revisions = await this.revisionFiles(`${PLUGIN_REVISIONS_FOLDER}/${pluginId}`);
      await this.deleteFiles(revisions.map((file) => file.path));
      // The plug-in is deleted by now, so a failure to clear its working entry or a folder doesn't
      // turn the answer into an error.
      await this.setWorking(pluginId, null).catch(() => undefined);
      // With other files in them they stay.
      for (const folder of [`${PLUGIN_FOLDER}/${pluginId}`, `${PLUGIN_REVISIONS_FOLDER}/${pluginId}`]) {
        await data.fs.deleteDir(folder).catch(() => undefined);
      }
      data.index.notifyVaultFileChanged(path, "deleted");
      return answer;
    });
  }
}
