/*
 * Reads the files that a plug-in folder has to bring, and turns most failures into messages that
 * name the file. The manifest is parsed, given digests in a copy unless its runtime is the live
 * one, and then validated. The caller gets both the object as the author wrote it and the manifest
 * that passed.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import { messageOf } from "../../../../shared/error-message";
import { contentRevision } from "../../../../shared/json/digest";
import { asPlainObject, type PlainObject } from "../../../../shared/json/values";
import { type PluginManifestV2, validatePluginManifestV2 } from "../../../../ui/records/plugin-api/manifest";
import { tellFindings } from "./findings";

/**
 * Reads the manifest that an author writes. It names files without their digests, which the build adds. For the check
 * they get some.
 */
export async function readSourceManifest(
  folder: string,
): Promise<{ readonly source: PlainObject; readonly manifest: PluginManifestV2 }> {
  const source = await readJson(path.join(folder, "manifest.json"));
  const result = validatePluginManifestV2(source["runtime"] === "live-sandboxed" ? source : withDigests(source));
  if (result.ok) return { source, manifest: result.manifest };
  const codes = result.issues.map(({ code }) => code).join(", ");
  throw tellFindings(`manifest.json is invalid: ${codes}`, result.issues);
}

function withDigests(source: PlainObject): PlainObject {
  const { entry, styles, assets, editorExtensionBuild } = source;
  // Lists of styles or assets are merged with the single paths by flat(). What is no string gets
  // no digest: entry "main.js" with styles ["a.css", 3] gives two names.
  const files = [entry, styles, assets, asPlainObject(editorExtensionBuild)["path"]].flat();
  const names = files.filter((file) => typeof file === "string");
  // Replaces any integrity that the author wrote, though only in this copy.
  return { ...source, integrity: Object.fromEntries(names.map((name) => [name, contentRevision("")])) };
}

export async function readJson(file: string): Promise<PlainObject> {
  // Reading stands outside the try, so that a missing file isn't reported as bad JSON.
  const text = await readFile(file, "utf8");
  try {
    return asPlainObject(JSON.parse(text));
  } catch (error) {
    throw new Error(`${path.basename(file)} is no valid JSON: ${messageOf(error)}`);
  }
}

/** A file that the plug-in can't do without. */
export async function readNamedFile(folder: string, name: string): Promise<Uint8Array> {
  try {
    return await readFile(path.join(folder, name));
  } catch (error) {
    throw new Error(`${name} belongs to the plug-in, and can't be read: ${messageOf(error)}`);
  }
}
