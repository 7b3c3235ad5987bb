/*
 * Tells which parts of an import are private: a vault table whose secrecy can't be determined
 * counts as secret, while one with `filePerRun` isn't checked and counts as not private.
 */
import { isWithheld } from "../../index/withheld";
import type { DataLayerInternals } from "../internals";
import type { ImportParts, PrivateImportParts } from "../operations/imports";

export async function findPrivateImportParts(
  data: DataLayerInternals,
  { source: { assetPath, filePerRun }, create: { templateId } }: ImportParts,
): Promise<PrivateImportParts> {
  const isInVault = assetPath !== null && !filePerRun;
  return {
    table: isInVault && (await data.isSecretFile(assetPath).catch(() => true)),
    template: templateId !== null && isWithheld(data.getFile(templateId) ?? {}),
  };
}
