/*
 * Looks at the file's kind and size first and loads its bytes only if both are acceptable.
 */
import type { ImportSource } from "../../import/routines/routine";
import { SourceFileError } from "../../import/tables/read-file";
import { IMPORT_SOURCE_BYTE_LIMITS } from "../../import/tables/read-source";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";

/** Reads the file of the vault that a routine watches. */
export async function readVaultSource(
  data: Pick<VaultDataLayer, "statFile" | "readFile">,
  { kind, assetPath }: ImportSource,
  signal: AbortSignal,
): Promise<Uint8Array> {
  const maxBytes = IMPORT_SOURCE_BYTE_LIMITS[kind];
  const stat = assetPath === null ? null : await data.statFile(assetPath);
  if (assetPath === null || !stat) throw new SourceFileError("source-missing");
  // A folder at this path gets the same code as a file that is too large. A file of exactly
  // maxBytes still passes.
  if (stat.kind !== "file" || stat.size > maxBytes) throw new SourceFileError("source-size-limit");
  // The limit goes along again because the file may have grown since statFile.
  return data.readFile(assetPath, { maxBytes, signal });
}
