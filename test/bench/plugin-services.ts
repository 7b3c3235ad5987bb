import { mkdir, writeFile } from "node:fs/promises";
import { IDBFactory } from "fake-indexeddb";
import { HostVaultFs } from "../../shared/fs/node/host-vault-fs";
import { MemoryStateStore } from "../../ui/platform/test-state-store";
import { createPluginScope } from "../../ui/plugins/host/plugin-scope";
import { PLATFORM_TIMERS } from "../../ui/plugins/host/timers";
import type { PluginMethods } from "../../ui/plugins/plugin-api/records/method-types";
import { packageOf } from "../../ui/plugins/plugin-api/records/test-manifest";
import { PluginServices } from "../../ui/plugins/services/plugin-services";
import { PluginStorage } from "../../ui/plugins/services/storage";
import { WindowSync } from "../../ui/sync/sync-handle";
import { createDataLayerInternals } from "../../ui/vault/data-layer/data-layer";
import { installActiveDataLayer } from "../../ui/vault/data-layer/workspace-scope";
import { DesktopVaultFs } from "../../ui/vault/fs/desktop-vault-fs";
import { createMemoryVaultBridge } from "../../ui/vault/fs/memory-vault-bridge";
import { VersionHistory } from "../../ui/vault/history/version-history";
import { createVaultIndex } from "../../ui/vault/index/vault-index";
import type { Bench } from "./bench";

const NOTES = 100;
const ASSETS = 50_000;
const FOLDERS = 50;
const PAGE = 200;
const ROUNDS = 9;

/** What plug-ins are given, against what the application does itself. */
export default async function measure(bench: Bench): Promise<void> {
  const root = await bench.folder();
  for (let folder = 0; folder < FOLDERS; folder += 1) {
    await mkdir(`${root}/Files/${folder}`, { recursive: true });
    for (let file = 0; file < ASSETS / FOLDERS; file += 1) await writeFile(`${root}/Files/${folder}/${file}.txt`, "x");
  }
  const ids = Array.from({ length: NOTES }, (_, number) => `n${number}`);
  for (const id of ids) await writeFile(`${root}/${id}.md`, `---\nid: ${id}\ntitle: ${id}\n---\n\nA short text.\n`);
  const fs = new DesktopVaultFs("bench", createMemoryVaultBridge(new HostVaultFs(root), "bench"));
  const history = new VersionHistory(fs);
  const data = createDataLayerInternals({ fs, index: createVaultIndex(), history, personalVaultIdentity: "bench" });
  await data.init();
  installActiveDataLayer(data);
  const methods = openMethods();

  const times = { batch: [] as number[], single: [] as number[] };
  for (let round = 0; round < ROUNDS; round += 1) {
    const known = await Promise.all(ids.map((id) => methods["metadata.get"](id)));
    const operations = known.map((note) => ({
      ...{ id: note!.id, expectedPropertiesRevision: note!.propertiesRevision, changes: { round: -round } },
    }));
    const start = performance.now();
    const results = await methods["notes.updatePropertiesBatch"](operations, { operation: "bench" });
    const middle = performance.now();
    for (const id of ids) await data.update(id, { round });
    times.single.push(performance.now() - middle);
    times.batch.push(middle - start);
    if (results.some(({ status }) => status !== "updated")) throw new Error("Not all notes were changed.");
  }
  const median = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1]!;
  bench.row(`a plug-in's batch of ${NOTES} notes`, median(times.batch), median(times.single));

  const paths: string[] = [];
  const list = async () => {
    paths.length = 0;
    let cursor: string | null = null;
    do {
      const page: Awaited<ReturnType<PluginMethods["assets.list"]>> = await methods["assets.list"]({
        limit: PAGE,
        ...(cursor && { cursor }),
      });
      for (const { path } of page.assets) paths.push(path);
      cursor = page.cursor;
    } while (cursor);
  };
  const ours = await bench.median(list, 3);
  if (paths.length !== ASSETS) throw new Error(`${paths.length} files were listed.`);
  const stats = await bench.median(async () => {
    for (const path of paths) await fs.stat(path);
  }, 3);
  bench.row(`a plug-in lists ${ASSETS} files, ${PAGE} a page`, ours, stats);
  installActiveDataLayer(null);
  await data.shutdown();
}

/** All methods, for a native plug-in that may do everything. */
function openMethods(): PluginMethods {
  const nothing = () => {};
  const navigation = { openNote: nothing, openAsset: nothing, openView: nothing, openSettings: nothing };
  const services = new PluginServices({
    host: { navigation, theme: { get: () => ({ mode: "light", contrast: "normal" }), subscribe: () => nothing } },
    ...{ storage: new PluginStorage(new IDBFactory()), device: { id: "laptop", label: "Laptop" } },
    ...{ stateStore: new MemoryStateStore(), sync: new WindowSync(), timers: PLATFORM_TIMERS, now: Date.now },
    deviceSecrets: { get: async () => null, put: async () => {}, delete: async () => {} },
    chooseTransport: () => () => Promise.reject(new Error("There is no web here.")),
    confirmManual: async () => true,
  });
  services.vaultOpened();
  const manifest = packageOf({ "main.js": "" }, { id: "shelf" });
  const { id, name, version, runtime, permissions } = manifest;
  const plugin = { id, name, version, runtime, permissions, digest: "sha256:1" };
  const scope = createPluginScope({ pluginId: id, workspaceContext: { kind: "personal" } });
  return services.open({ plugin, manifest, scope, caller: "native", preview: false }).methods as PluginMethods;
}
