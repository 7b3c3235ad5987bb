/*
 * Builds the list of installable models once, when the module loads, and exports what
 * assertValidManifest returns for it. Both entries start from the same shared fields and add their
 * own size, memory figures and file. hasKnownDigest lets a caller ask, before a download, whether
 * a file has a digest to be checked against.
 */
import { assertValidManifest, type ManifestFile, type ManifestModel, type ModelManifest } from "./manifest";

/**
 * Stands where a file's digest isn't known. A release fills in the digests of the pinned files; until then nothing may
 * be downloaded, since no download could be verified.
 */
const UNKNOWN_DIGEST = "0".repeat(64);

export function hasKnownDigest({ sha256 }: Pick<ManifestFile, "sha256">): boolean {
  return sha256 !== UNKNOWN_DIGEST;
}

/**
 * Spread first into each entry, so a field that the entry sets itself wins. The spread is shallow:
 * both entries hold the same license, engines and capabilities objects.
 */
const SHARED = {
  family: "qwen3",
  quantization: "Q4_K_M",
  format: "gguf",
  maxContextTokens: 32_768,
  license: {
    spdx: "Apache-2.0",
    url: "https://www.apache.org/licenses/LICENSE-2.0",
    gated: false,
    requiresAcceptance: false,
  },
  engines: ["llama.cpp"],
  capabilities: { tools: false, vision: false, constrainedOutput: true },
} satisfies Partial<ManifestModel>;

/**
 * In each entry weightsBytes equals the file's sizeBytes, so the two change together. With the
 * linear layout memory grows by the token: 2048 tokens at 114_688 bytes take 234_881_024 bytes.
 */
const MANIFEST: ModelManifest = {
  schema: 1,
  version: "2026-10-28.1",
  models: [
    {
      ...SHARED,
      id: "qwen3-1.7b-q4km",
      label: "Qwen3 1.7B",
      tier: "compact",
      parametersB: 1.7,
      memory: {
        weightsBytes: 1_107_409_472,
        kvLayout: "linear",
        kvBytesPerToken: 114_688,
        fixedContextBytes: 330_000_000,
      },
      files: [
        {
          name: "Qwen3-1.7B-Q4_K_M.gguf",
          sha256: UNKNOWN_DIGEST,
          sizeBytes: 1_107_409_472,
          sources: [
            {
              url: "https://huggingface.co/unsloth/Qwen3-1.7B-GGUF/resolve/d7f544eead698dbd1f15126ef60b45a1e1933222/Qwen3-1.7B-Q4_K_M.gguf",
            },
          ],
        },
      ],
    },
    {
      ...SHARED,
      id: "qwen3-4b-instruct-2507-q4km",
      label: "Qwen3 4B Instruct 2507",
      tier: "standard",
      parametersB: 4,
      memory: { weightsBytes: 2_497_281_120, kvLayout: "linear", kvBytesPerToken: 147_456 },
      files: [
        {
          name: "Qwen3-4B-Instruct-2507-Q4_K_M.gguf",
          sha256: UNKNOWN_DIGEST,
          sizeBytes: 2_497_281_120,
          sources: [
            {
              url: "https://huggingface.co/unsloth/Qwen3-4B-Instruct-2507-GGUF/resolve/a06e946bb6b655725eafa393f4a9745d460374c9/Qwen3-4B-Instruct-2507-Q4_K_M.gguf",
            },
          ],
        },
      ],
    },
  ],
};

/** The models that can be installed. They change with the application alone. */
export const CATALOGUE_MANIFEST = assertValidManifest(MANIFEST);
