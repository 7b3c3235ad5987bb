/*
 * Lists a folder's entries within the package limits, sets aside directories and bystanders, and
 * turns what is left into a diagnostic. The message depends on whether a package seems to begin
 * one folder further down.
 */
import { fileNameOf } from "../../../shared/fs/paths";
import { LIVE_BUNDLE_FILE } from "../../records/plugin-api/constants";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import type { PluginInventoryDiagnostic } from "../contracts/inventory";
import { BYSTANDERS } from "./evaluate-package";
import type { PersonalPluginPackageSource } from "./package-source";

const BEGINNINGS: readonly string[] = ["manifest.json", LIVE_BUNDLE_FILE];

/** Says why a folder is no plug-in into which somebody has put files. Null for one that holds none. */
export async function explainStrayFolder(
  name: string,
  source: Pick<PersonalPluginPackageSource, "listPackageEntries">,
): Promise<PluginInventoryDiagnostic | null> {
  const { packageFiles: maxEntries, packageBytes: maxBytes } = PLUGIN_LIMITS;
  const { entries } = await source.listPackageEntries(name, { maxEntries, maxBytes });
  const files = entries.filter(({ kind, path }) => kind === "file" && !BYSTANDERS.test(fileNameOf(path)));
  if (files.length === 0) return null;
  // "clock/manifest.json" splits into two steps and gives "clock". A manifest at
  // "a/clock/manifest.json" has three steps and doesn't count, so the message then speaks of a
  // missing manifest.
  const inside = files
    .map(({ path }) => path.split("/"))
    .find((steps) => steps.length === 2 && BEGINNINGS.includes(steps[1]!))?.[0];
  const message =
    inside === undefined
      ? `The folder “${name}” is no plugin: it has no manifest.json.`
      : `The plugin in “${name}” lies one folder too deep. Move what is in “${inside}” into “${name}”.`;
  return { code: "package.no-manifest", message, details: { folder: name } };
}
