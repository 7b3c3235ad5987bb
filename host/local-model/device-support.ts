import { readFileSync } from "node:fs";
import os from "node:os";
import { CATALOGUE_MANIFEST } from "../../shared/ai/local/catalogue-manifest";
import type { DeviceFacts } from "../../shared/ai/local/device-fit";
import { assertValidManifest, type ManifestFile, type ModelManifest } from "../../shared/ai/local/manifest";
import { messageOf } from "../../shared/error-message";

/** What this device can do with language models of its own. */
export interface DeviceSupport {
  /** The models that there are. */
  readonly manifest: ModelManifest;
  /** Whether they can run here. Their files can be managed all the same. */
  readonly canRun: boolean;
  getDevice(): DeviceFacts;
}

interface DeviceSupportOptions {
  readonly env: NodeJS.ProcessEnv;
  /** In development, what stands in for the web. */
  readonly standIn: string | null;
  readonly platform?: string;
  readonly arch?: string;
}

/**
 * Null where the application has no on-device models: everywhere but on macOS. In development the setting
 * QUIMBEL_TRIAL_MODELS brings them to every system; it names a JSON file that says, by model id, which file the
 * stand-in for the web serves in place of the real one: `{ "<id>": { "sizeBytes": 1, "sha256": "…" } }`.
 */
export function findDeviceSupport(options: DeviceSupportOptions): DeviceSupport | null {
  const { env, standIn, platform = process.platform, arch = process.arch } = options;
  const trial = standIn === null ? null : readTrialManifest(env["QUIMBEL_TRIAL_MODELS"]);
  if (!trial && platform !== "darwin") return null;
  const accelerators = platform === "darwin" && arch === "arm64" ? ["metal"] : [];
  return {
    manifest: trial ?? CATALOGUE_MANIFEST,
    canRun: trial !== null || arch === "arm64",
    getDevice: () => ({ totalMemoryBytes: os.totalmem(), accelerators }),
  };
}

function readTrialManifest(file: string | undefined): ModelManifest | null {
  if (!file) return null;
  try {
    const files = JSON.parse(readFileSync(file, "utf8")) as Record<string, Partial<ManifestFile> | undefined>;
    const models = CATALOGUE_MANIFEST.models.map((model) => ({
      ...model,
      files: model.files.map((original) => ({ ...original, ...files[model.id] })),
    }));
    return assertValidManifest({ ...CATALOGUE_MANIFEST, models });
  } catch (error) {
    console.error(`QUIMBEL_TRIAL_MODELS is ignored: ${messageOf(error)}`);
    return null;
  }
}
