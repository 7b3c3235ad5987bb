import { isHiddenVaultPath } from "../../../shared/fs/paths";
import { jsonEqual } from "../../../shared/json/values";
import type { SettingField, SettingsDeclaration } from "../../records/plugin-api/settings";
import type { JsonValue } from "../../records/plugin-api/shapes";
import {
  HOST_STORAGE_PREFIX,
  type PluginStorageDocument,
  type PluginStorageMutation,
} from "../../records/plugin-services/storage-document";
import { PluginHostError } from "../contracts/errors";
import type { PluginDataReview, PluginStorageService, StorageArea, StorageSession } from "../contracts/sessions";
import { PluginLocalDataStore } from "./local-data-store";
import { ScopedVault } from "./scoped-vault";
import { type SettingReferences, validatePluginSettingValue } from "./setting-values";

const SETTING_PREFIX = `${HOST_STORAGE_PREFIX}settings.`;
/** Somebody reviews one plug-in at a time. */
const MAX_REVIEWS = 8;

/** One of the two documents of a plug-in. */
interface StoredDocument {
  read(): Promise<PluginStorageDocument>;
  update(mutations: readonly PluginStorageMutation[]): Promise<readonly string[]>;
  subscribe(listener: () => void): () => void;
}

interface Review {
  readonly pluginId: string;
  readonly vault: ScopedVault;
  readonly synced: string;
  readonly local: string;
}

/** Keeps what plug-ins store: in the vault, which goes to all devices, and on this one. */
export class PluginStorage implements PluginStorageService {
  private readonly reviews = new Map<string, Review>();
  private readonly locals = new Map<string, PluginLocalDataStore>();

  constructor(private readonly factory?: IDBFactory) {}

  open(pluginId: string, settings: SettingsDeclaration | null): StorageSession {
    const vault = ScopedVault.require();
    const documents = { synced: syncedDocument(vault, pluginId), local: this.localDocument(vault, pluginId) };
    return Object.freeze<StorageSession>({
      vaultIdentity: vault.identity,
      storage: Object.freeze({ synced: areaOf(documents.synced), local: areaOf(documents.local) }),
      settings: settingsOf(documents, settings, referencesOf(vault)),
      observeSynced: (listener) => ({ dispose: documents.synced.subscribe(listener) }),
    });
  }

  private localStoreOf({ identity }: ScopedVault): PluginLocalDataStore {
    const store = this.locals.get(identity) ?? new PluginLocalDataStore(identity, this.factory);
    this.locals.set(identity, store);
    return store;
  }

  private localDocument(vault: ScopedVault, pluginId: string): StoredDocument {
    const store = this.localStoreOf(vault);
    return {
      read: () => vault.run(() => store.read(pluginId)),
      update: (mutations) => vault.run(() => store.update(pluginId, mutations)),
      subscribe: (listener) => store.subscribe(pluginId, listener),
    };
  }

  async listOwners(): Promise<readonly string[]> {
    const vault = ScopedVault.require();
    const [synced, local] = await Promise.all([
      vault.run((data) => data.listPluginDataNamespaces()),
      this.localStoreOf(vault).list(),
    ]);
    return [...new Set([...synced, ...local])].sort();
  }

  async previewRemoval(pluginId: string): Promise<PluginDataReview> {
    const vault = ScopedVault.require();
    const [synced, local] = await this.inspect(vault, pluginId);
    const reviewId = crypto.randomUUID();
    this.reviews.set(reviewId, { pluginId, vault, synced: synced.revision, local: local.revision });
    for (const old of [...this.reviews.keys()].slice(0, -MAX_REVIEWS)) this.reviews.delete(old);
    const checkpoints = synced.checkpoints || local.checkpoints;
    const choices = synced.choices || local.choices;
    return Object.freeze({ reviewId, synced: synced.present, local: local.present, checkpoints, choices });
  }

  async removeAll(
    pluginId: string,
    reviewId: string,
    options: { readonly keepsChoices?: boolean } = {},
  ): Promise<void> {
    const review = this.reviews.get(reviewId);
    this.reviews.delete(reviewId);
    const stale = () =>
      new PluginHostError("plugin-data.review-stale", "Plugin data changed after the removal preview.");
    if (review?.pluginId !== pluginId) throw stale();
    const { vault } = review;
    const [synced, local] = await this.inspect(vault, pluginId);
    // Both or none.
    if (synced.revision !== review.synced || local.revision !== review.local) throw stale();
    await vault.run((data) => data.removePluginDataNamespace(pluginId, review.synced, options));
    await this.localStoreOf(vault).clear(pluginId, review.local, options);
  }

  private inspect(vault: ScopedVault, pluginId: string) {
    return Promise.all([
      vault.run((data) => data.inspectPluginDataNamespace(pluginId)),
      this.localStoreOf(vault).inspect(pluginId),
    ]);
  }
}

function syncedDocument(vault: ScopedVault, pluginId: string): StoredDocument {
  return {
    read: () => vault.run((data) => data.getPluginData(pluginId)),
    update: (mutations) => vault.run((data) => data.updatePluginData(pluginId, mutations)),
    subscribe: (listener) => vault.listen((data) => data.onPluginDataChange(pluginId, listener)),
  };
}

function areaOf(document: StoredDocument): StorageArea {
  return Object.freeze<StorageArea>({
    get: async (key) => (await document.read()).get(key) ?? null,
    set: async (key, value) => void (await document.update([{ key, value }])),
    delete: async (key) => void (await document.update([{ key, delete: true }])),
  });
}

function settingsOf(
  documents: Readonly<Record<"synced" | "local", StoredDocument>>,
  declaration: SettingsDeclaration | null,
  references: SettingReferences,
): StorageSession["settings"] {
  const fields = new Map(
    (declaration?.sections ?? []).flatMap((section) => section.fields).map((each) => [each.key, each]),
  );
  const requireField = (key: string) => {
    const field = fields.get(key);
    if (field && field.type !== "secret") return field;
    throw new PluginHostError("plugin-settings.unknown", `The plugin declares no setting “${key}”.`);
  };
  const documentOf = ({ storage }: SettingField) => documents[storage === "local" ? "local" : "synced"];
  const readAll = async () => {
    const [synced, local] = await Promise.all([documents.synced.read(), documents.local.read()]);
    return new Map([...synced, ...local].filter(([key]) => key.startsWith(SETTING_PREFIX)));
  };
  return Object.freeze<StorageSession["settings"]>({
    async get(key) {
      const field = requireField(key);
      const stored = (await documentOf(field).read()).get(SETTING_PREFIX + key);
      const preset = ("default" in field ? field.default : undefined) ?? null;
      // Another version of the plug-in may have stored it.
      return stored === undefined ? preset : validatePluginSettingValue(field, stored).catch(() => preset);
    },
    async set(key, value) {
      const field = requireField(key);
      const checked = await validatePluginSettingValue(field, value, references);
      await documentOf(field).update([{ key: SETTING_PREFIX + key, value: checked }]);
    },
    async delete(key) {
      await documentOf(requireField(key)).update([{ key: SETTING_PREFIX + key, delete: true }]);
    },
    subscribe(listener) {
      let known: Promise<ReadonlyMap<string, JsonValue>> = readAll().catch(() => new Map());
      let isOver = false;
      const compare = async () => {
        const before = known;
        known = readAll().catch(() => before);
        const [old, next] = await Promise.all([before, known]);
        const keys = [...new Set([...old.keys(), ...next.keys()])].filter(
          (key) => !jsonEqual(old.get(key), next.get(key)),
        );
        if (keys.length > 0 && !isOver) listener(keys.map((key) => key.slice(SETTING_PREFIX.length)));
      };
      const endings = Object.values(documents).map((document) => document.subscribe(() => void compare()));
      return {
        dispose() {
          isOver = true;
          for (const end of endings) end();
        },
      };
    },
  });
}

function referencesOf(vault: ScopedVault): SettingReferences {
  return {
    note: (id) => vault.run((data) => data.readablePluginNoteMeta(id) !== null),
    folder: async (path) => path === "" || (await isThere(path, "dir")),
    asset: (path) => isThere(path, "file"),
  };

  async function isThere(path: string, kind: "file" | "dir"): Promise<boolean> {
    return !isHiddenVaultPath(path) && vault.run(async (data) => (await data.statFile(path))?.kind === kind);
  }
}
